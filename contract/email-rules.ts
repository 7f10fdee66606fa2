import Type, { type Static } from 'typebox';
import { documentKinds } from './drive-search.ts';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Id, Instant, nullable, OperationId, seen } from './shapes.ts';

// ---- Rules that act on mail

export const emailRuleFields = [
  'from',
  'to',
  'subject',
  'body',
  'attachment_name',
  'has_attachment',
  'document_type'
] as const;
export type EmailRuleField = (typeof emailRuleFields)[number];

export const emailRuleOperators = [
  'contains',
  'not_contains',
  'equals',
  'starts_with',
  'ends_with',
  'matches_regex'
] as const;
export type EmailRuleOperator = (typeof emailRuleOperators)[number];

/** Yes or no, and kinds of documents, can only be equal. */
export const operatorsOf = (field: EmailRuleField): readonly EmailRuleOperator[] =>
  field === 'has_attachment' || field === 'document_type' ? ['equals'] : emailRuleOperators;

export const longestPattern = 512;
export const longestRuleValue = 2000;
export const mostConditions = 20;
export const mostActions = 10;

export const EmailRuleCondition = Type.Object({
  field: Type.Enum([...emailRuleFields]),
  operator: Type.Enum([...emailRuleOperators]),
  /** "true" or "false" for `has_attachment`, one of `documentKinds` for `document_type`. */
  value: Type.String({ maxLength: longestRuleValue })
});
export type EmailRuleCondition = Static<typeof EmailRuleCondition>;

export const emailRuleActionTypes = [
  'save_to_drive',
  'archive_document',
  'forward_to',
  'apply_label',
  'notify'
] as const;
export type EmailRuleActionType = (typeof emailRuleActionTypes)[number];

/** Which of the fields an action needs, its type says; see `isValidAction`. */
export const EmailRuleAction = Type.Object({
  type: Type.Enum([...emailRuleActionTypes]),
  config: Type.Object({
    folder_id: Type.Optional(nullable(Id)),
    folder_path: Type.Optional(nullable(Type.String({ maxLength: 2000 }))),
    group_id: Type.Optional(nullable(Id)),
    group_name: Type.Optional(nullable(Type.String({ maxLength: 300 }))),
    subgroup_id: Type.Optional(nullable(Id)),
    subgroup_name: Type.Optional(nullable(Type.String({ maxLength: 300 }))),
    email: Type.Optional(Type.String({ maxLength: 320 })),
    label: Type.Optional(Type.String({ maxLength: 200 })),
    user_ids: Type.Optional(Type.Array(Id, { maxItems: 100 })),
    message: Type.Optional(Type.String({ maxLength: 500 }))
  })
});
export type EmailRuleAction = Static<typeof EmailRuleAction>;

/** Beyond what the contract says of each field: what makes an action one that can be done. */
export function isValidAction({ type, config }: EmailRuleAction) {
  switch (type) {
    case 'save_to_drive':
      return Boolean(config.folder_id);
    case 'archive_document':
      return Boolean(config.group_id && config.subgroup_id);
    case 'forward_to':
      return /^[^\s@]+@[^\s@]+\.[^\s@]+$/.test(config.email?.trim() ?? '');
    case 'apply_label': {
      const { length } = config.label?.trim() ?? '';
      return length >= 1 && length <= 100;
    }
    case 'notify':
      return (config.message ?? '').length <= 500 && (config.user_ids ?? []).length <= 100;
    default:
      return false;
  }
}

/** A pattern that doesn't compile, or a condition without a value, would never hold. */
export function isValidCondition({ field, operator, value }: EmailRuleCondition) {
  if (field === 'has_attachment') return value === 'true' || value === 'false';
  if (!value.trim()) return false;
  if (operator !== 'matches_regex') return true;
  try {
    return value.length <= longestPattern && Boolean(new RegExp(value, 'iu'));
  } catch {
    return false;
  }
}

const ruleForm = {
  name: Type.String({ pattern: '\\S', maxLength: 200 }),
  description: Type.String({ maxLength: 2000 }),
  conditions: Type.Array(EmailRuleCondition, { minItems: 1, maxItems: mostConditions }),
  condition_logic: Type.Enum(['all', 'any']),
  actions: Type.Array(EmailRuleAction, { minItems: 1, maxItems: mostActions }),
  apply_to: Type.Enum(['incoming', 'outgoing', 'all']),
  /** None means every inbox of the company, which needs the right to everything. */
  inbox_ids: Type.Array(Id, { maxItems: 200 }),
  /** The lowest number comes first. */
  priority: Type.Integer({ minimum: 1, maximum: 1000 }),
  is_active: Type.Boolean()
};
export const EmailRuleForm = Type.Object(ruleForm);
export type EmailRuleForm = Static<typeof EmailRuleForm>;

export const EmailAutomationRule = Type.Object({
  ...ruleForm,
  id: Id,
  created_by_name: Type.String(),
  /**
   * Why the service has switched it off: its last inbox is gone, or belongs to somebody else whose mail it would send on, or
   * its maker may no longer do what it does.
   */
  paused_reason: Type.Enum([
    '',
    'INBOX_DELETED',
    'INBOX_GIVEN',
    'RIGHTS_LOST',
    'TARGET_DELETED',
    'TARGET_TRASHED',
    'PATTERN_TOO_SLOW'
  ]),
  matches: Type.Integer(),
  last_run_at: nullable(Instant),
  version: Type.Integer()
});
export type EmailAutomationRule = Static<typeof EmailAutomationRule>;

export const listEmailRules = endpoint('GET', '/email/rules', {
  access: company('email-access'),
  answer: Type.Object({
    rules: Type.Array(EmailAutomationRule),
    /** Where the caller may set rules: these inboxes, and with the right to everything all of the company. */
    manageable_inbox_ids: Type.Array(Id),
    may_manage_company: Type.Boolean()
  })
});

/** 403 RULE_SCOPE; 422 PATTERN_INVALID with `condition`, ACTION_INVALID with `action`, TARGET_NOT_FOUND. */
export const createEmailRule = endpoint('POST', '/email/rules', {
  access: company('email-access'),
  body: Type.Object({ ...ruleForm, operation_id: Type.Optional(OperationId) }),
  answer: EmailAutomationRule
});

export const updateEmailRule = endpoint('PUT', '/email/rules/:emailRuleId', {
  access: company('email-access'),
  body: Type.Object({ ...ruleForm, ...seen }),
  answer: EmailAutomationRule
});

export const toggleEmailRule = endpoint('PUT', '/email/rules/:emailRuleId/active', {
  access: company('email-access'),
  body: Type.Object({ is_active: Type.Boolean(), version: Type.Integer() }),
  answer: EmailAutomationRule
});

export const deleteEmailRule = endpoint('DELETE', '/email/rules/:emailRuleId', {
  access: company('email-access'),
  answer: Nothing
});

/** What the rule would have caught among the newest messages of its inboxes. Nothing is done to them. */
export const testEmailRule = endpoint('POST', '/email/rules/test', {
  access: company('email-access'),
  body: Type.Pick(EmailRuleForm, ['conditions', 'condition_logic', 'apply_to', 'inbox_ids']),
  answer: Type.Object({
    match_count: Type.Integer(),
    tested_count: Type.Integer(),
    /** The newest of them. */
    examples: Type.Array(Type.Object({ from: Type.String(), subject: Type.String(), sent_at: Instant }))
  }),
  audit: false
});

/** A rule that would have caught this thread, built from its sender, subject and files. */
export const suggestEmailRule = endpoint('GET', '/email/threads/:threadId/rule-suggestion', {
  access: company('email-access'),
  answer: Type.Object({
    suggestion: Type.Object({
      ...Type.Omit(EmailRuleForm, ['is_active', 'conditions', 'actions']).properties,
      conditions: Type.Array(EmailRuleCondition),
      actions: Type.Array(EmailRuleAction),
      source: Type.String(),
      rationale: Type.String(),
      warning: Type.String(),
      confidence: Type.Number()
    })
  })
});

// ---- Documents that came by mail, on their way into the drive

export const smartInboxStatuses = ['pending', 'approved', 'rejected', 'auto_filed'] as const;
export type SmartInboxStatus = (typeof smartInboxStatuses)[number];

export const SmartInboxItem = Type.Object({
  id: Id,
  status: Type.Enum([...smartInboxStatuses]),
  name: Type.String(),
  mime_type: Type.String(),
  size: Type.Integer(),
  sender_name: Type.String(),
  sender_email: Type.String(),
  thread_id: Id,
  attachment_id: Id,
  received_at: Instant,
  ai_doc_type: Type.Enum([...documentKinds]),
  /** From 0 to 1: how surely the kind was recognised. */
  confidence: Type.Number(),
  suggested_folder_id: nullable(Id),
  suggested_path: Type.String(),
  /** Where it was filed, as long as it is there. */
  node_id: nullable(Id),
  filed_path: Type.String()
});
export type SmartInboxItem = Static<typeof SmartInboxItem>;

/** Documents of the caller's own inboxes, the newest first, with the numbers of all. */
export const listSmartInboxItems = endpoint('GET', '/email/smart-inbox/items', {
  access: company('email-access'),
  query: Type.Object({
    status: Type.Optional(Type.Enum([...smartInboxStatuses])),
    cursor: Type.Optional(Type.String({ maxLength: 200 })),
    limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 }))
  }),
  answer: Type.Object({
    items: Type.Array(SmartInboxItem),
    next_cursor: nullable(Type.String()),
    counts: Type.Record(Type.Enum([...smartInboxStatuses]), Type.Integer())
  })
});

/** What became of several at once: each by itself, and the others go on when one fails. */
const Outcome = Type.Object({
  items: Type.Array(SmartInboxItem),
  failed: Type.Array(Type.Object({ id: Id, code: Type.String() }))
});

/** Files them into `folder_id`, else each into the folder that is suggested for it. Repeated, nothing is filed twice. */
export const approveSmartInboxItems = endpoint('POST', '/email/smart-inbox/items/approve', {
  access: company('email-access'),
  body: Type.Object({
    ids: Type.Array(Id, { minItems: 1, maxItems: 200 }),
    folder_id: Type.Optional(Id),
    operation_id: Type.Optional(OperationId)
  }),
  answer: Outcome
});

export const rejectSmartInboxItems = endpoint('POST', '/email/smart-inbox/items/reject', {
  access: company('email-access'),
  body: Type.Object({
    ids: Type.Array(Id, { minItems: 1, maxItems: 200 }),
    operation_id: Type.Optional(OperationId)
  }),
  answer: Outcome
});

export const smartInboxMatchTypes = ['vendor', 'sender', 'subject', 'file_name', 'document_type'] as const;

const filingForm = {
  name: Type.String({ pattern: '\\S', maxLength: 200 }),
  match_type: Type.Enum([...smartInboxMatchTypes]),
  match_value: Type.String({ pattern: '\\S', maxLength: 500 }),
  auto_file: Type.Boolean(),
  priority: Type.Integer({ minimum: 1, maximum: 1000 }),
  is_active: Type.Boolean(),
  /** Needed when it files by itself. */
  target_folder_id: nullable(Id)
};

/** Says into which folder the documents of a kind or a sender belong. The user's own, for his own inboxes. */
export const SmartInboxRule = Type.Object({
  ...filingForm,
  id: Id,
  /** Empty once the folder is gone or closed to him. */
  target_folder_path: Type.String(),
  match_count: Type.Integer(),
  version: Type.Integer()
});
export type SmartInboxRule = Static<typeof SmartInboxRule>;

export const listSmartInboxRules = endpoint('GET', '/email/smart-inbox/rules', {
  access: company('email-access'),
  answer: Type.Array(SmartInboxRule)
});

export const createSmartInboxRule = endpoint('POST', '/email/smart-inbox/rules', {
  access: company('email-access'),
  body: Type.Object({ ...filingForm, operation_id: Type.Optional(OperationId) }),
  answer: SmartInboxRule
});

export const updateSmartInboxRule = endpoint('PUT', '/email/smart-inbox/rules/:smartInboxRuleId', {
  access: company('email-access'),
  body: Type.Object({ ...filingForm, ...seen }),
  answer: SmartInboxRule
});

export const deleteSmartInboxRule = endpoint('DELETE', '/email/smart-inbox/rules/:smartInboxRuleId', {
  access: company('email-access'),
  answer: Nothing
});
