import Type, { type Static } from 'typebox';
import { MailPerson } from './email.ts';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Id, Instant, nullable, OperationId } from './shapes.ts';

/** What a message may carry, files of the drive included: more is refused by most servers. */
export const mailAttachmentLimits = { count: 50, bytes: 25 * 1024 ** 2 } as const;

export const DraftAttachment = Type.Object({
  attachment_id: Id,
  filename: Type.String(),
  size: Type.Integer(),
  content_type: Type.String()
});

/**
 * What became of the last attempt to send: "draft" before the first, "sending" while it runs, "refused" when nobody has
 * the message and it can be sent again, "unknown" when the server may have it: such a draft is never sent again.
 */
export const sendStates = ['draft', 'sending', 'refused', 'unknown'] as const;

const recipients = Type.Array(Type.String({ maxLength: 640 }), { maxItems: 500 });

const form = {
  inbox_id: Id,
  /** Addresses, with a name before them where there is one. */
  to: recipients,
  cc: recipients,
  bcc: recipients,
  subject: Type.String({ maxLength: 998 }),
  body_html: Type.String({ maxLength: 2_000_000 }),
  template_id: nullable(Id),
  signature_id: nullable(Id),
  drive_node_ids: Type.Array(Id, { maxItems: mailAttachmentLimits.count }),
  reply_message_id: Type.Optional(Id),
  forward_message_id: Type.Optional(Id)
};

export const EmailDraft = Type.Object({
  id: Id,
  inbox_id: Id,
  to: Type.Array(MailPerson),
  cc: Type.Array(MailPerson),
  bcc: Type.Array(MailPerson),
  subject: Type.String(),
  body_html: Type.String(),
  body_text: Type.String(),
  template_id: nullable(Id),
  signature_id: nullable(Id),
  drive_node_ids: Type.Array(Id),
  /** What the drive says of these files; one that the user may no longer see is missing here. */
  drive_nodes: Type.Array(
    Type.Object({ id: Id, name: Type.String(), size: Type.Integer(), mime_type: Type.String() })
  ),
  attachments: Type.Array(DraftAttachment),
  reply_message_id: nullable(Id),
  forward_message_id: nullable(Id),
  send_state: Type.Enum([...sendStates]),
  /** Why it was refused, in the server's words. */
  send_error: Type.String(),
  created_at: Instant,
  updated_at: Instant,
  version: Type.Integer()
});
export type EmailDraft = Static<typeof EmailDraft>;

/** `body_text` is only the beginning. */
export const ListedEmailDraft = Type.Omit(EmailDraft, ['body_html']);
export type ListedEmailDraft = Static<typeof ListedEmailDraft>;

export const listEmailDrafts = endpoint('GET', '/email/drafts', {
  access: company('email-access'),
  query: Type.Object({ inbox_id: Type.Optional(Id) }),
  answer: Type.Array(ListedEmailDraft)
});

export const getEmailDraft = endpoint('GET', '/email/drafts/:emailDraftId', {
  access: company('email-access'),
  answer: EmailDraft
});

/**
 * A forwarded message brings its files and pictures along, as attachments of the draft, and with `attach_original` itself as
 * well: for whoever can't write all of it into his own.
 */
export const createEmailDraft = endpoint('POST', '/email/drafts', {
  access: company('email-access'),
  body: Type.Object({
    ...form,
    attach_original: Type.Optional(Type.Boolean()),
    operation_id: Type.Optional(OperationId)
  }),
  answer: EmailDraft,
  audit: false
});

/**
 * 409 DRAFT_CHANGED with `draft`, the one that is stored now; 409 DRAFT_LOCKED while it is sent or its outcome unknown.
 * `attach_original` is for whoever has begun to write before he had the forwarded message.
 */
export const updateEmailDraft = endpoint('PUT', '/email/drafts/:emailDraftId', {
  access: company('email-access'),
  body: Type.Object({
    ...form,
    attach_original: Type.Optional(Type.Boolean()),
    version: Type.Integer(),
    operation_id: Type.Optional(OperationId)
  }),
  answer: EmailDraft,
  audit: false
});

/** With an unknown outcome, too: the user has looked and knows. */
export const deleteEmailDraft = endpoint('DELETE', '/email/drafts/:emailDraftId', {
  access: company('email-access'),
  query: Type.Object({ version: Type.Optional(Type.Integer()) }),
  answer: Nothing,
  audit: false
});

/** 413 ATTACHMENT_LIMIT. */
export const uploadDraftAttachment = endpoint('POST', '/email/drafts/:emailDraftId/attachments', {
  access: company('email-access'),
  files: 1,
  body: Type.Object({ version: Type.Integer(), operation_id: Type.Optional(OperationId) }),
  answer: EmailDraft,
  audit: false
});

export const deleteDraftAttachment = endpoint(
  'DELETE',
  '/email/drafts/:emailDraftId/attachments/:draftAttachmentId',
  {
    access: company('email-access'),
    query: Type.Object({ version: Type.Integer() }),
    answer: EmailDraft,
    audit: false
  }
);

/**
 * Sends the version that the user sees, once. The answer comes when the server has taken it or the outcome is known to be
 * unknown. 409 DRAFT_CHANGED; 422 NO_RECIPIENT, MAIL_REFUSED with the server's `reason`: nobody has it; 502 MAIL_BUSY,
 * MAIL_SERVER_UNREACHABLE: nobody has it, try again later; 409 DRAFT_SEND_OUTCOME_UNKNOWN with `draft`.
 */
export const sendEmailDraft = endpoint('POST', '/email/drafts/:emailDraftId/send', {
  access: company('email-access'),
  /** The audit log says that somebody has written, and not what about. */
  secretParams: ['emailDraftId'],
  body: Type.Object({ version: Type.Integer(), operation_id: OperationId }),
  answer: Type.Object({
    message_id: Id,
    thread_id: Id,
    /** Who did not get it, though others did; `can_retry` where the server was only busy. */
    refused: Type.Array(
      Type.Object({ email: Type.String(), reason: Type.String(), can_retry: Type.Boolean() })
    )
  })
});

// ---- Whom one writes to

export const EmailContact = Type.Object({
  name: Type.String(),
  email: Type.String(),
  /** Where he is known from. */
  source: Type.Enum(['correspondence', 'partner', 'colleague', 'google_contacts'])
});
export type EmailContact = Static<typeof EmailContact>;

/** Those whose name or address has a word that begins so; the ones written to most come first. */
export const searchEmailContacts = endpoint('GET', '/email/contacts', {
  access: company(),
  query: Type.Object({
    q: Type.String({ maxLength: 200 }),
    limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 50 }))
  }),
  answer: Type.Array(EmailContact)
});
