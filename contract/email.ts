import Type, { type Static } from 'typebox';
import { Bytes, company, endpoint, Nothing } from './endpoint.ts';
import { Day, Id, Instant, Name, nullable, OperationId } from './shapes.ts';

// Mail is personal: an inbox belongs to one user, who alone reads and writes in it. A colleague sees the threads that were
// shared with him, and nothing else; so requests about threads are open to every member, and the service asks whose they are.

const Address = Type.String({ maxLength: 320 });

export const MailPerson = Type.Object({ email: Address, name: Name({ maxLength: 300 }) });
export type MailPerson = Static<typeof MailPerson>;

/** Those that every mailbox has. Others are named by their own id. */
export const mailFolderKinds = ['inbox', 'drafts', 'sent', 'archive', 'junk', 'trash'] as const;
export type MailFolderKind = (typeof mailFolderKinds)[number];

export const EmailThread = Type.Object({
  id: Id,
  inbox_id: Id,
  subject: Type.String(),
  participants: Type.Array(MailPerson),
  /** The address of the newest message's sender. */
  last_message_from: Type.String(),
  last_message_at: Instant,
  last_message_preview: Type.String(),
  unread_count: Type.Integer(),
  message_count: Type.Integer(),
  /** Names. */
  labels: Type.Array(Type.String()),
  has_attachments: Type.Boolean(),
  /** A file of it is a business document, such as an invoice or a contract. */
  has_document: Type.Boolean(),
  /** It brings an invitation to an event. */
  has_meeting: Type.Boolean(),
  /** With whom it is shared, or by whom, is told by its shares. */
  is_shared: Type.Boolean()
});
export type EmailThread = Static<typeof EmailThread>;

export const EmailThreadPage = Type.Object({
  threads: Type.Array(EmailThread),
  /** Null at the end. */
  next_cursor: nullable(Type.String())
});

export const EmailAttachment = Type.Object({
  attachment_id: Id,
  filename: Type.String(),
  mime_type: Type.String(),
  size: Type.Integer(),
  /** For pictures that the text shows by this id. */
  content_id: Type.String(),
  /** Such a picture isn't listed below the message. */
  is_inline: Type.Boolean(),
  saved_to_drive: Type.Boolean(),
  /** Where it was saved last, as far as the caller may see that folder. */
  saved_path: Type.String()
});
export type EmailAttachment = Static<typeof EmailAttachment>;

export const EmailMessage = Type.Object({
  id: Id,
  thread_id: Id,
  inbox_id: Id,
  from: Type.String(),
  from_name: Type.String(),
  /** The addresses that want the answer, divided by commas; none for the sender's own. */
  reply_to: Type.String(),
  to: Type.Array(MailPerson),
  cc: Type.Array(MailPerson),
  subject: Type.String(),
  sent_at: Instant,
  preview: Type.String(),
  is_read: Type.Boolean(),
  is_sent: Type.Boolean(),
  attachments: Type.Array(EmailAttachment)
});
export type EmailMessage = Static<typeof EmailMessage>;

const body = {
  body_html: Type.String(),
  body_text: Type.String(),
  /** Only the beginning of a long message is kept. */
  truncated: Type.Boolean(),
  body_size: Type.Integer()
};
export const EmailMessageBody = Type.Object(body);
export type EmailMessageBody = Static<typeof EmailMessageBody>;

const page = {
  limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 })),
  cursor: Type.Optional(Type.String({ maxLength: 200 })),
  /** A search through sender, recipients, subject, text and names of files. */
  q: Type.Optional(Type.String({ maxLength: 200 }))
};

/** The newest first. Without `inbox_id` those of all own inboxes. */
export const listEmailThreads = endpoint('GET', '/email/threads', {
  access: company('email-access'),
  query: Type.Object({
    ...page,
    inbox_id: Type.Optional(Id),
    /** One of `mailFolderKinds`, or the id of another folder of the inbox. Without it all but junk and trash. */
    folder: Type.Optional(Type.String({ maxLength: 300 })),
    /** The id of a label. */
    label: Type.Optional(Id)
  }),
  answer: EmailThreadPage
});

/** Those that colleagues have shared with the caller. */
export const listSharedEmailThreads = endpoint('GET', '/email/shared/threads', {
  access: company(),
  query: Type.Object(page),
  answer: Type.Object({ ...EmailThreadPage.properties, total: Type.Integer() })
});

/** The body of the newest message comes along, as that one is read first. */
export const getEmailThreadMessages = endpoint('GET', '/email/threads/:threadId/messages', {
  access: company(),
  answer: Type.Object({
    messages: Type.Array(EmailMessage),
    last_message_body: Type.Optional(Type.Object({ ...body, message_id: Id }))
  })
});

export const getEmailMessage = endpoint('GET', '/email/messages/:messageId', {
  access: company(),
  answer: EmailMessage
});

export const getEmailMessageBody = endpoint('GET', '/email/messages/:messageId/body', {
  access: company(),
  answer: EmailMessageBody
});

/**
 * A picture that the message shows from outside. The service fetches it, and tells its sender nothing of the reader.
 * 404 for what isn't shown there, or is no picture.
 */
export const getEmailPicture = endpoint('GET', '/email/messages/:messageId/picture', {
  access: company(),
  query: Type.Object({ address: Type.String({ maxLength: 8000 }) }),
  answer: Bytes
});

/** What is read here becomes read at the provider, too. */
export const setEmailThreadRead = endpoint('PUT', '/email/threads/:threadId/read', {
  access: company('email-access'),
  body: Type.Object({ read: Type.Boolean() }),
  answer: Nothing,
  audit: false
});

/** Moves all messages of the thread that lie in the inbox's other folders; those that were sent stay where they are. */
export const moveEmailThread = endpoint('PUT', '/email/threads/:threadId/folder', {
  access: company('email-access'),
  body: Type.Object({ folder: Type.Enum(['inbox', 'archive', 'junk', 'trash']) }),
  answer: Nothing,
  audit: false
});

const LabelNames = Type.Array(Type.String({ minLength: 1, maxLength: 100 }), { maxItems: 20 });

export const setEmailThreadLabels = endpoint('PUT', '/email/threads/:threadId/labels', {
  access: company('email-access'),
  /** Names; one that doesn't exist yet is made. `known` are those that the caller has seen: what came since stays. */
  body: Type.Object({ labels: LabelNames, known: Type.Optional(LabelNames) }),
  answer: Nothing,
  audit: false
});

/** Colours are names of the interface's tones, so that they hold in the dark, too. */
export const emailLabelColors = ['action', 'blue', 'green', 'orange', 'red', 'neutral'] as const;

export const EmailLabel = Type.Object({
  id: Id,
  name: Type.String({ minLength: 1, maxLength: 100 }),
  color: Type.Enum([...emailLabelColors])
});
export type EmailLabel = Static<typeof EmailLabel>;

/** Labels are the user's own and hold for all his inboxes. */
export const listEmailLabels = endpoint('GET', '/email/labels', {
  access: company('email-access'),
  answer: Type.Array(EmailLabel)
});

/** 409 NAME_TAKEN. Without a colour the one that is used least. */
export const createEmailLabel = endpoint('POST', '/email/labels', {
  access: company('email-access'),
  body: Type.Object({
    name: EmailLabel.properties.name,
    color: Type.Optional(EmailLabel.properties.color),
    operation_id: Type.Optional(OperationId)
  }),
  answer: EmailLabel
});

/** It goes from all threads; these stay. */
export const deleteEmailLabel = endpoint('DELETE', '/email/labels/:emailLabelId', {
  access: company('email-access'),
  answer: Nothing
});

// ---- Sharing with colleagues

export const EmailThreadShare = Type.Object({
  id: Id,
  user_id: Id,
  username: Type.String(),
  name: Type.String(),
  email: Type.String(),
  created_at: Instant
});
export type EmailThreadShare = Static<typeof EmailThreadShare>;

export const listEmailThreadShares = endpoint('GET', '/email/threads/:threadId/shares', {
  access: company('email-access'),
  answer: Type.Object({
    shares: Type.Array(EmailThreadShare),
    /** The colleagues who can still be given the thread. */
    members: Type.Array(
      Type.Object({ user_id: Id, username: Type.String(), name: Type.String(), email: Type.String() })
    )
  })
});

/** What somebody's mail is about isn't for those who read the company's audit log. */
const ofThread = { secretParams: ['threadId', 'emailShareId'] } as const;

/** The colleague is told. Messages that join the thread later are shared with it, others that name it aren't. */
export const shareEmailThread = endpoint('POST', '/email/threads/:threadId/shares', {
  ...ofThread,
  access: company('email-access'),
  body: Type.Object({ user_id: Id }),
  answer: EmailThreadShare
});

export const revokeEmailThreadShare = endpoint('DELETE', '/email/threads/:threadId/shares/:emailShareId', {
  ...ofThread,
  access: company('email-access'),
  answer: Nothing
});

// ---- Attachments

/** Types that could run script are sent for saving only. */
export const getEmailAttachmentContent = endpoint('GET', '/email/attachments/:emailAttachmentId/content', {
  access: company(),
  answer: Bytes
});

/** 409 NAME_TAKEN never comes: a taken name gets a number, as with uploads. */
export const saveEmailAttachment = endpoint('POST', '/email/attachments/:emailAttachmentId/save', {
  access: company(),
  /** The folder of the drive. */
  body: Type.Object({ parent_node_id: Id, message_id: Id, operation_id: Type.Optional(OperationId) }),
  answer: Type.Object({ node_id: Id, path: Type.String() })
});

/** The event that an invitation brings, in the reader's time; nothing where the file holds none. */
export const EmailInvitation = Type.Object({
  title: Type.String(),
  location: Type.String(),
  description: Type.String(),
  starts_at: Instant,
  ends_at: Instant,
  /** Of an event that lasts whole days: they are the same ones for everybody, wherever he is. */
  days: nullable(Type.Object({ first: Day, last: Day })),
  organizer: MailPerson,
  attendees: Type.Array(MailPerson),
  /** It is repeated; the calendar takes its next time. */
  repeats: Type.Boolean(),
  /** The sender has called it off. */
  is_cancelled: Type.Boolean(),
  /** The calendar's event, once it was added. */
  event_id: nullable(Id)
});
export type EmailInvitation = Static<typeof EmailInvitation>;

export const getEmailInvitation = endpoint('GET', '/email/attachments/:emailAttachmentId/invitation', {
  access: company(),
  answer: nullable(EmailInvitation)
});

/** Once: a repetition answers the event that is there. */
export const addEmailInvitation = endpoint('POST', '/email/attachments/:emailAttachmentId/invitation', {
  access: company(),
  answer: Type.Object({ event_id: Id })
});

/** What the system reads in a file: its kind and what a person would look for in it. */
export const getEmailAttachmentInsights = endpoint('GET', '/email/attachments/:emailAttachmentId/insights', {
  access: company(),
  answer: Type.Object({
    document_type: Type.String(),
    facts: Type.Array(Type.Object({ key: Type.String(), value: Type.String() }))
  })
});

/** With which message a file came into the drive; nothing where the caller may not read that. */
export const getNodeEmailContext = endpoint('GET', '/email/nodes/:nodeId/context', {
  access: company(),
  answer: Type.Object({
    email_context: nullable(Type.Object({ date: Instant, inbox_email: Type.String() }))
  })
});
