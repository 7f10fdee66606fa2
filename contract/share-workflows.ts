import Type, { type Static } from 'typebox';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Id, Instant, Name, nullable, OperationId, seen } from './shapes.ts';

// Rules that share documents by themselves, and whom they share them with. Their ids are whole numbers.

const NumberId = Type.Integer({ minimum: 1 });
const Ids = Type.Array(NumberId, { maxItems: 500 });

// ---- Recipients

export const ShareContact = Type.Object({
  id: NumberId,
  name: Type.String(),
  email: Type.String(),
  version: Type.Integer()
});
export type ShareContact = Static<typeof ShareContact>;

const contactForm = {
  name: Name({ pattern: '\\S', maxLength: 200 }),
  email: Type.String({ format: 'email', maxLength: 254 })
};

/** Only for those who may make rules, as are groups: to everybody else there are none. */
export const listShareContacts = endpoint('GET', '/share/contacts', {
  access: company(),
  query: Type.Object({
    search: Type.Optional(Type.String({ maxLength: 254 })),
    page: Type.Optional(Type.Integer({ minimum: 1, maximum: 10_000 })),
    limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 1000 }))
  }),
  answer: Type.Object({
    contacts: Type.Array(ShareContact),
    total: Type.Integer(),
    /** The caller may see and change them. */
    can_manage: Type.Boolean()
  })
});

/** 409 CONTACT_EXISTS for an address that one has already. */
export const createShareContact = endpoint('POST', '/share/contacts', {
  access: company(),
  body: Type.Object({ ...contactForm, operation_id: Type.Optional(OperationId) }),
  answer: Type.Object({ contact: ShareContact })
});

/**
 * 403 RULE_FORBIDDEN while rules share with him that the caller may not change; so with groups. After another address,
 * or other members, these rules act in the caller's name, so he must be able to share by hand what they share.
 */
export const updateShareContact = endpoint('PUT', '/share/contacts/:shareContactId', {
  access: company(),
  body: Type.Object({ ...contactForm, ...seen }),
  answer: Type.Object({ contact: ShareContact })
});

/** He leaves all groups and rules; a rule that has nobody else pauses, and its maker hears of it. */
export const deleteShareContact = endpoint('DELETE', '/share/contacts/:shareContactId', {
  access: company(),
  answer: Nothing
});

export const ShareGroup = Type.Object({
  id: NumberId,
  name: Type.String(),
  members: Type.Array(ShareContact),
  version: Type.Integer()
});
export type ShareGroup = Static<typeof ShareGroup>;

const groupForm = { name: Name({ pattern: '\\S', maxLength: 200 }), contact_ids: Ids };

export const listShareGroups = endpoint('GET', '/share/groups', {
  access: company(),
  answer: Type.Object({ groups: Type.Array(ShareGroup) })
});

export const createShareGroup = endpoint('POST', '/share/groups', {
  access: company(),
  body: Type.Object({ ...groupForm, operation_id: Type.Optional(OperationId) }),
  answer: Type.Object({ group: ShareGroup })
});

export const updateShareGroup = endpoint('PUT', '/share/groups/:shareGroupId', {
  access: company(),
  body: Type.Object({ ...groupForm, ...seen }),
  answer: Type.Object({ group: ShareGroup })
});

export const deleteShareGroup = endpoint('DELETE', '/share/groups/:shareGroupId', {
  access: company(),
  answer: Nothing
});

/** A Google account whose contacts can be chosen here. */
export const GoogleContactsAccount = Type.Object({
  id: Id,
  google_email: Type.String(),
  contact_count: Type.Integer(),
  last_synced_at: nullable(Instant)
});
export type GoogleContactsAccount = Static<typeof GoogleContactsAccount>;

/** The accounts that the user himself has connected. */
export const listGoogleContactsAccounts = endpoint('GET', '/share/google-contacts', {
  access: company(),
  answer: Type.Array(GoogleContactsAccount)
});

export const authorizeGoogleContacts = endpoint('GET', '/share/google-contacts/authorize', {
  access: company(),
  query: Type.Object({ state: Type.String({ maxLength: 500 }) }),
  answer: Type.Object({ url: Type.String() })
});

/** The first synchronisation begins at once. */
export const connectGoogleContacts = endpoint('POST', '/share/google-contacts/authorize', {
  access: company(),
  body: Type.Object({
    code: Type.String({ minLength: 1, maxLength: 2000 }),
    state: Type.String({ maxLength: 500 })
  }),
  answer: GoogleContactsAccount
});

export const syncGoogleContacts = endpoint('POST', '/share/google-contacts/:contactsAccountId/sync', {
  access: company(),
  answer: GoogleContactsAccount
});

export const disconnectGoogleContacts = endpoint('DELETE', '/share/google-contacts/:contactsAccountId', {
  access: company(),
  answer: Nothing
});

// ---- Rules

/** Changes of status on the e-invoice exchange, in the words of its own list. */
export const sefStatusTriggers = [
  'sef_sent',
  'sef_seen',
  'sef_approved',
  'sef_rejected',
  'sef_cancelled'
] as const;
export const invoiceTriggers = ['invoice_created', 'invoice_approved', ...sefStatusTriggers] as const;
export const shareTriggers = ['document_archived', 'file_uploaded', ...invoiceTriggers] as const;
export type ShareTriggerType = (typeof shareTriggers)[number];

export const isInvoiceTrigger = (trigger: string) => (invoiceTriggers as readonly string[]).includes(trigger);

/** An empty list stands for everything that the trigger can mean. */
export const ShareWorkflowScope = Type.Object({
  document_type_ids: Type.Array(Id, { maxItems: 1000 }),
  /** A folder means its own files, not those of folders inside. */
  folder_ids: Type.Array(Id, { maxItems: 1000 }),
  /** Codes of invoice types, and "foreign". */
  invoice_types: Type.Array(Type.String({ maxLength: 20 }), { maxItems: 20 }),
  invoice_direction: Type.Optional(Type.Enum(['purchase', 'sales', 'both']))
});
export type ShareWorkflowScope = Static<typeof ShareWorkflowScope>;

const plan = {
  trigger_types: Type.Array(Type.Enum([...shareTriggers]), { minItems: 1, maxItems: shareTriggers.length }),
  scope: ShareWorkflowScope,
  contact_ids: Ids,
  group_ids: Ids
};

const workflow = {
  name: Name({ pattern: '\\S', maxLength: 120 }),
  ...plan,
  allow_download: Type.Boolean(),
  watermark: Type.Boolean(),
  /** In days; null: the links have no end. */
  expires_in: nullable(Type.Integer({ minimum: 1, maximum: 3650 })),
  notify_internally: Type.Boolean(),
  is_active: Type.Boolean()
};

export const ShareWorkflow = Type.Object({
  ...workflow,
  id: NumberId,
  has_password: Type.Boolean(),
  created_by_name: Type.String(),
  /** Why the service has paused it: what it names is gone, or its maker may no longer do what it does. */
  paused_reason: Type.Enum([
    '',
    'TARGET_DELETED',
    'TARGET_TRASHED',
    'NO_RECIPIENT',
    'RIGHTS_LOST',
    'MAKER_LEFT'
  ]),
  last_run_at: nullable(Instant),
  /** Those that its scope names, as they are called now; without a name those that the caller may not see. */
  folders: Type.Array(Type.Object({ id: Id, name: Type.String() })),
  /** The caller may change it. */
  can_manage: Type.Boolean(),
  version: Type.Integer()
});
export type ShareWorkflow = Static<typeof ShareWorkflow>;

const Saved = Type.Object({ workflow: ShareWorkflow });

/** To whoever may not manage a rule it shows neither scope nor recipients. */
export const listShareWorkflows = endpoint('GET', '/share/workflows', {
  access: company(),
  query: Type.Object({
    /** Those that act on files of this folder. */
    folder_id: Type.Optional(Id)
  }),
  answer: Type.Object({ workflows: Type.Array(ShareWorkflow) })
});

const secrets = {
  password: Type.Optional(Type.String({ minLength: 4, maxLength: 200 })),
  clear_password: Type.Optional(Type.Boolean())
};

/**
 * "settings-access" makes rules; for a folder, so does whoever may share it. 403 RULE_FORBIDDEN; 422 RECIPIENT_REQUIRED,
 * DIRECTION_REQUIRED, DIRECTION_INVALID, TARGET_NOT_FOUND, FOLDER_NOT_OWN with the `field`.
 */
export const createShareWorkflow = endpoint('POST', '/share/workflows', {
  access: company(),
  body: Type.Object({ ...workflow, ...secrets, operation_id: Type.Optional(OperationId) }),
  answer: Saved
});

export const updateShareWorkflow = endpoint('PUT', '/share/workflows/:shareWorkflowId', {
  access: company(),
  body: Type.Object({ ...workflow, ...secrets, ...seen }),
  answer: Saved
});

export const toggleShareWorkflow = endpoint('PATCH', '/share/workflows/:shareWorkflowId', {
  access: company(),
  body: Type.Object({ is_active: Type.Boolean() }),
  answer: Saved
});

export const deleteShareWorkflow = endpoint('DELETE', '/share/workflows/:shareWorkflowId', {
  access: company(),
  answer: Nothing
});

/**
 * What a rule has shared with one recipient, or why it couldn't. "ambiguous": his server never said whether it has it;
 * "known": another rule has sent him the same.
 */
export const ShareWorkflowLog = Type.Object({
  id: Id,
  workflow_name: Type.String(),
  created_at: Instant,
  /** Nothing where the caller may not see the file. */
  item_name: Type.String(),
  item_count: Type.Integer(),
  recipient: Type.String(),
  status: Type.Enum(['waiting', 'sent', 'failed', 'ambiguous', 'known']),
  reason: Type.Enum(['', 'refused', 'later', 'unknown', 'withdrawn', 'not_drawn']),
  /**
   * Of what didn't arrive, or may not have: the link that he should have got, for who may send it again, and the address
   * that he has now.
   */
  link: nullable(Type.Object({ id: Id, url: Type.String(), email: Type.String() }))
});
export type ShareWorkflowLog = Static<typeof ShareWorkflowLog>;

export const listShareWorkflowLogs = endpoint('GET', '/share/workflows/logs', {
  access: company(),
  query: Type.Object({
    workflow_id: Type.Optional(NumberId),
    page: Type.Optional(Type.Integer({ minimum: 1, maximum: 10_000 })),
    limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 }))
  }),
  answer: Type.Object({ logs: Type.Array(ShareWorkflowLog), total: Type.Integer() })
});

/** Counts people, not entries: a contact can also be in two groups. */
export const previewShareWorkflow = endpoint('POST', '/share/workflows/preview', {
  access: company(),
  body: Type.Object({ ...plan, workflow_id: Type.Optional(NumberId) }),
  answer: Type.Object({
    recipient_count: Type.Integer(),
    /** Active rules that share some of the same with some of the same people. */
    overlaps: Type.Array(Type.Object({ id: NumberId, name: Type.String() }))
  }),
  audit: false
});

// ---- What acts on a list, folder or mailbox where the user works

export const automationEngines = ['share', 'smart_inbox', 'email', 'accountant_delivery'] as const;

const Preset = Type.Object({
  trigger_types: Type.Optional(Type.Array(Type.String())),
  scope: Type.Optional(ShareWorkflowScope),
  actions: Type.Optional(
    Type.Array(Type.Object({ type: Type.String(), config: Type.Record(Type.String(), Type.Unknown()) }))
  ),
  apply_to: Type.Optional(Type.String()),
  inbox_ids: Type.Optional(Type.Array(Id))
});

export const ContextAutomation = Type.Object({
  id: Type.String(),
  engine: Type.Enum([...automationEngines]),
  /** For engine "share". */
  workflow_id: nullable(NumberId),
  title: Type.String(),
  is_active: Type.Boolean(),
  status: Type.Enum(['on', 'paused']),
  /** It was paused by the service. */
  needs_attention: Type.Boolean(),
  can_manage: Type.Boolean(),
  scope: nullable(ShareWorkflowScope),
  /** Names; none for whoever may not manage it. */
  recipients: Type.Array(Type.String()),
  /** It acts on more than this context. */
  is_broader: Type.Boolean()
});
export type ContextAutomation = Static<typeof ContextAutomation>;

export const AutomationRecipe = Type.Object({
  id: Type.String(),
  engine: Type.Enum([...automationEngines]),
  title_key: Type.String(),
  description_key: Type.String(),
  available: Type.Boolean(),
  can_manage: Type.Boolean(),
  /** It also takes what is there already. */
  includes_existing: Type.Boolean(),
  preset: Preset
});
export type AutomationRecipe = Static<typeof AutomationRecipe>;

export const automationContexts = [
  'sef_invoices',
  'sales_invoices',
  'invoice_type',
  'despatch',
  'receipt',
  'fiscal_receipts',
  'email_inbox',
  'archive_document_type',
  'drive_folder'
] as const;
export type AutomationContextType = (typeof automationContexts)[number];

export const listContextAutomations = endpoint('GET', '/features/automations/context', {
  access: company(),
  query: Type.Object({
    context_type: Type.Enum([...automationContexts]),
    context_id: Type.Optional(Type.String({ maxLength: 100 })),
    invoice_direction: Type.Optional(Type.Enum(['purchase', 'sales', 'both']))
  }),
  answer: Type.Object({
    automations: Type.Array(ContextAutomation),
    recipes: Type.Array(AutomationRecipe)
  })
});
