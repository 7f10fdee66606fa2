import Type, { type Static, type TSchema } from 'typebox';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Id, Instant, Money, Name, nullable, OperationId, PageNumber } from './shapes.ts';

// How a company's documents reach its accountant. Answers carry what they say in `data`.

const dataOf = <Schema extends TSchema>(schema: Schema) => Type.Object({ data: schema });
const Emails = Type.Array(Type.String({ format: 'email', maxLength: 254 }), { maxItems: 50 });

export const deliverySourceKinds = ['email', 'business_documents', 'drive_folder', 'manual'] as const;
export type DeliverySourceKind = (typeof deliverySourceKinds)[number];

export const deliveryDocTypes = [
  'purchase_invoice',
  'sales_invoice',
  'fiscal_receipt',
  'despatch_advice',
  'receipt_advice',
  'drive_file'
] as const;
export type DeliveryDocType = (typeof deliveryDocTypes)[number];

export const DeliverySchedule = Type.Object({
  type: Type.Enum(['instant', 'daily', 'weekly', 'monthly']),
  /** 0 is Sunday. */
  weekdays: Type.Array(Type.Integer({ minimum: 0, maximum: 6 }), { maxItems: 7 }),
  /** In a shorter month the last day. */
  day_of_month: Type.Integer({ minimum: 1, maximum: 31 }),
  hour: Type.Integer({ minimum: 0, maximum: 23 })
});
export type DeliverySchedule = Static<typeof DeliverySchedule>;

const destination = {
  require_review: Type.Boolean(),
  send_to_linked: Type.Boolean(),
  extra_emails: Emails,
  schedule: DeliverySchedule
};

const rule = {
  name: Name({ pattern: '\\S', maxLength: 120 }),
  source_kind: Type.Enum([...deliverySourceKinds]),
  doc_types: Type.Array(Type.Enum([...deliveryDocTypes]), { minItems: 1, maxItems: deliveryDocTypes.length }),
  folder_id: nullable(Id),
  is_enabled: Type.Boolean(),
  /** Of the defaults that it was made from; 0 where there were none. */
  preferences_version: Type.Integer({ minimum: 0 }),
  ...destination
};

export const AccountantDeliveryRule = Type.Object({
  ...rule,
  id: Id,
  version: Type.Integer(),
  /**
   * Why it rests though nobody has switched it off: where it takes from is gone, its maker may no longer do what it does,
   * somebody has changed which mail it takes, and hasn't switched it on again, or the accountant has left or changed his
   * address, to which somebody agrees by switching it on.
   */
  paused_reason: Type.Enum([
    '',
    'FOLDER_TRASHED',
    'FOLDER_DELETED',
    'INBOX_DELETED',
    'RIGHTS_LOST',
    'MAKER_LEFT',
    'BEING_CHANGED',
    'NO_RECIPIENT',
    'ADDRESS_CHANGED'
  ]),
  /** Of a rule for a folder, if the caller may see it. */
  folder_name: Type.String(),
  /** Where its documents go now. */
  recipients: Type.Array(Type.String())
});
export type AccountantDeliveryRule = Static<typeof AccountantDeliveryRule>;

export const reviewStatuses = ['needs_review', 'ready', 'excluded', 'failed', 'sent'] as const;
export type AccountantReviewStatus = (typeof reviewStatuses)[number];

export const getDeliveryOverview = endpoint('GET', '/company/:companyId/accountant-delivery/overview', {
  access: company('settings-access'),
  answer: dataOf(
    Type.Object({
      rules: Type.Array(AccountantDeliveryRule),
      counts: Type.Record(Type.Enum([...reviewStatuses]), Type.Integer())
    })
  )
});

/** What new rules begin with. */
export const AccountantDeliveryDefaults = Type.Object({
  ...destination,
  /** The common setup was completed. */
  configured: Type.Boolean(),
  version: Type.Integer()
});
export type AccountantDeliveryDefaults = Static<typeof AccountantDeliveryDefaults>;

export const getDeliveryDefaults = endpoint('GET', '/company/:companyId/accountant-delivery/defaults', {
  access: company('settings-access'),
  answer: dataOf(AccountantDeliveryDefaults)
});

/**
 * With `apply_to_rules` the rules that exist take them over, too, and act in the caller's name. `kept_rules` are those for
 * which he can't answer, such as rules for colleagues' mail: they stay as they were. 422 RECIPIENT_REQUIRED.
 */
export const saveDeliveryDefaults = endpoint('PUT', '/company/:companyId/accountant-delivery/defaults', {
  access: company('settings-access'),
  body: Type.Object({
    ...destination,
    apply_to_rules: Type.Optional(Type.Boolean()),
    version: Type.Optional(Type.Integer())
  }),
  answer: dataOf(
    Type.Object({ ...AccountantDeliveryDefaults.properties, kept_rules: Type.Array(Type.String()) })
  )
});

/** The accountant firm's own address, else those of its administrators. */
export const listLinkedEmails = endpoint('GET', '/company/:companyId/accountant-delivery/linked-emails', {
  access: company(),
  answer: dataOf(
    Type.Object({
      linked: Type.Array(Type.String()),
      firm_name: Type.String()
    })
  )
});

/**
 * Without an id it is created. 422 RECIPIENT_REQUIRED, FOLDER_REQUIRED, FOLDER_NOT_OWN, WEEKDAY_REQUIRED;
 * 409 VERSION_CONFLICT.
 */
export const saveDeliveryRule = endpoint('POST', '/company/:companyId/accountant-delivery/rules', {
  access: company('settings-access'),
  body: Type.Object({
    ...rule,
    id: Type.Optional(Id),
    version: Type.Optional(Type.Integer()),
    operation_id: Type.Optional(OperationId)
  }),
  answer: dataOf(AccountantDeliveryRule)
});

/**
 * What waits from it isn't sent while it rests. Whoever switches it on answers for it. 409 INBOX_REQUIRED for a rule
 * that takes no mail of his.
 */
export const switchDeliveryRule = endpoint(
  'PATCH',
  '/company/:companyId/accountant-delivery/rules/:deliveryRuleId',
  {
    access: company('settings-access'),
    body: Type.Object({ is_enabled: Type.Boolean() }),
    answer: dataOf(AccountantDeliveryRule)
  }
);

export const deleteDeliveryRule = endpoint(
  'DELETE',
  '/company/:companyId/accountant-delivery/rules/:deliveryRuleId',
  { access: company('settings-access'), answer: Nothing }
);

// ---- Rules that take attachments of mail

const AttachmentPattern = Type.Object({
  filename_contains: Type.String({ minLength: 2, maxLength: 200 }),
  extension: Type.String({ pattern: '\\S', maxLength: 20 })
});

const source = {
  name: Name({ maxLength: 120 }),
  inbox_id: Id,
  example_message_id: Id,
  sender: Type.String({ pattern: '\\S', maxLength: 320 }),
  subject_contains: Type.String({ minLength: 2, maxLength: 300 }),
  attachment_patterns: Type.Array(AttachmentPattern, { minItems: 1, maxItems: 50 }),
  delivery_rule_id: Id,
  require_review: Type.Boolean()
};

export const AccountantDeliverySource = Type.Object({ ...source, id: Id, is_active: Type.Boolean() });
export type AccountantDeliverySource = Static<typeof AccountantDeliverySource>;

export const listDeliverySources = endpoint('GET', '/company/:companyId/accountant-delivery/sources', {
  access: company('settings-access'),
  answer: dataOf(Type.Object({ sources: Type.Array(AccountantDeliverySource) }))
});

export const EmailSourcePreview = Type.Object({
  source_id: Id,
  example_matches: Type.Boolean(),
  attachment_count: Type.Integer(),
  /** What it would have taken of the newest mail, and why something similar stays out. */
  entries: Type.Array(
    Type.Object({
      message_id: Id,
      subject: Type.String(),
      filename: Type.String(),
      matches: Type.Boolean(),
      reason: Type.Enum(['', 'sender', 'subject', 'attachment', 'forged'])
    })
  )
});
export type EmailSourcePreview = Static<typeof EmailSourcePreview>;

/** It takes nothing before its rule is switched on. Its maker's own inboxes only. */
export const saveDeliverySource = endpoint('POST', '/company/:companyId/accountant-delivery/sources', {
  access: company('settings-access'),
  body: Type.Object(source),
  answer: dataOf(EmailSourcePreview)
});

export const SourceMailMessage = Type.Object({
  id: Id,
  from: Type.String(),
  subject: Type.String(),
  date: Instant,
  attachments: Type.Array(Type.Object({ attachment_id: Id, filename: Type.String() }))
});
export type SourceMailMessage = Static<typeof SourceMailMessage>;

export const searchSourceMessages = endpoint('GET', '/company/:companyId/accountant-delivery/messages', {
  access: company('settings-access'),
  query: Type.Object({
    inbox_id: Id,
    search: Type.Optional(Type.String({ maxLength: 200 })),
    example_id: Type.Optional(Type.String({ maxLength: 64 })),
    page: Type.Optional(PageNumber),
    attachments_only: Type.Optional(Type.Boolean())
  }),
  answer: dataOf(
    Type.Object({
      messages: Type.Array(SourceMailMessage),
      has_more: Type.Boolean(),
      selected_message: nullable(SourceMailMessage)
    })
  )
});

// ---- The queue

export const AccountantReviewItem = Type.Object({
  id: Id,
  rule_id: Id,
  /** Nothing where the caller may not see the file: he can only keep it here. */
  name: Type.String(),
  doc_type: Type.Enum([...deliveryDocTypes]),
  doc_id: Id,
  status: Type.Enum([...reviewStatuses]),
  recipients: Type.Array(Type.String()),
  /** The rule's recipients are others now. */
  recipients_changed: Type.Boolean(),
  /** Of a file: what it contains has changed since somebody looked it through. */
  changed_since_review: Type.Boolean(),
  /** Of a file: what it contains now. Whoever approves it says what he has seen. */
  revision: Type.String(),
  reason: Type.String(),
  created_at: Instant,
  /** When its rule sends next. */
  due_at: nullable(Instant)
});
export type AccountantReviewItem = Static<typeof AccountantReviewItem>;

/** Without a status all that wasn't sent yet. */
export const listDeliveryItems = endpoint('GET', '/company/:companyId/accountant-delivery/items', {
  access: company('settings-access'),
  query: Type.Object({
    status: Type.Optional(Type.Enum([...reviewStatuses])),
    page: Type.Optional(PageNumber),
    per_page: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 }))
  }),
  answer: dataOf(Type.Object({ items: Type.Array(AccountantReviewItem), total: Type.Integer() }))
});

/**
 * 409 DESTINATION_CHANGED, ITEM_CHANGED, FILE_CHANGED; 403 FILE_HIDDEN but for "exclude" where the caller may not open the
 * file. "include" takes an excluded one back, "retry" a failed one.
 */
export const actOnDeliveryItem = endpoint(
  'POST',
  '/company/:companyId/accountant-delivery/items/:deliveryItemId',
  {
    access: company('settings-access'),
    body: Type.Object({
      action: Type.Enum(['approve', 'update_recipients', 'exclude', 'include', 'retry']),
      recipients: Type.Optional(Emails),
      revision: Type.Optional(Type.String({ maxLength: 128 })),
      rule_version: Type.Optional(Type.Integer())
    }),
    answer: dataOf(AccountantReviewItem)
  }
);

/** Only what is ready. Sent again with the same operation, nothing is sent twice. */
export const sendDeliveryItems = endpoint('POST', '/company/:companyId/accountant-delivery/send', {
  access: company('settings-access'),
  body: Type.Object({
    ids: Type.Array(Id, { minItems: 1, maxItems: 500 }),
    /** As the caller sees them, by item. */
    recipients: Type.Record(Type.String(), Emails, { maxProperties: 500 }),
    operation_id: OperationId
  }),
  /** Others were deleted or changed meanwhile, and say so themselves. */
  answer: dataOf(Type.Object({ queued: Type.Integer() }))
});

/** Adds a file to a rule that takes them by hand. */
export const addDeliveryDocument = endpoint('POST', '/company/:companyId/accountant-delivery/documents', {
  access: company('settings-access'),
  files: 1,
  body: Type.Object({ rule_id: Id, operation_id: Type.Optional(OperationId) }),
  answer: dataOf(AccountantReviewItem)
});

// ---- What was delivered

export const DeliveryHistoryRecord = Type.Object({
  id: Id,
  created_at: Instant,
  rule_name: Type.String(),
  recipients: Type.Array(Type.String()),
  document_count: Type.Integer(),
  /** "ambiguous": the recipient's server never said whether it has the mail; a person decides what happens now. */
  status: Type.Enum(['waiting', 'sent', 'failed', 'ambiguous']),
  reason: Type.String(),
  /** Also where nobody knows whether it arrived. */
  sent_at: nullable(Instant),
  next_attempt_at: nullable(Instant)
});
export type DeliveryHistoryRecord = Static<typeof DeliveryHistoryRecord>;

export const listDeliveries = endpoint('GET', '/company/:companyId/accountant-delivery/history', {
  access: company('settings-access'),
  query: Type.Object({ page: Type.Optional(PageNumber) }),
  answer: dataOf(Type.Object({ deliveries: Type.Array(DeliveryHistoryRecord), total: Type.Integer() }))
});

export const listDeliveryDocuments = endpoint(
  'GET',
  '/company/:companyId/accountant-delivery/history/:deliveryId/documents',
  {
    access: company('settings-access'),
    answer: dataOf(
      Type.Object({
        documents: Type.Array(
          Type.Object({
            /** Nothing where the caller may not see the file. */
            name: Type.String(),
            doc_type: Type.Enum([...deliveryDocTypes]),
            doc_id: Id,
            /** Of invoices and receipts that are still there. */
            amount: nullable(Money),
            currency: Type.String()
          })
        )
      })
    )
  }
);

/**
 * For an ambiguous one: the person has asked, and it is sent again or left at that. 409 ITEM_CHANGED where a colleague
 * was quicker, also if he has sent it again and nobody knows anew: `sent_at` says which sending is meant.
 */
export const settleDelivery = endpoint(
  'POST',
  '/company/:companyId/accountant-delivery/history/:deliveryId/settle',
  {
    access: company('settings-access'),
    body: Type.Object({
      arrived: Type.Boolean(),
      sent_at: Type.Optional(nullable(Instant)),
      operation_id: OperationId
    }),
    answer: dataOf(DeliveryHistoryRecord)
  }
);
