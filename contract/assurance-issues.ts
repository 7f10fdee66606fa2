import Type, { type Static } from 'typebox';
import {
  changeOf,
  cursorQuery,
  entityTypes,
  managing,
  next_cursor,
  portfolio,
  reading
} from './asset-assurance.ts';
import { anyone, endpoint, Nothing } from './endpoint.ts';
import { Day, Id, Instant, Name, nullable, OperationId, RegionName } from './shapes.ts';

export const issueStatuses = ['open', 'in_review', 'resolved', 'waived', 'superseded'] as const;
export type IssueStatus = (typeof issueStatuses)[number];

/** "expired" and "expiring" come of a date, and are the deadlines; "manual_task" is what somebody has written down. */
export const issueTypes = [
  'missing_document',
  'missing_value',
  'conflicting_value',
  'expired',
  'expiring',
  'manual_task'
] as const;
export type IssueType = (typeof issueTypes)[number];

export const PortfolioIssue = Type.Object({
  id: Id,
  version: Type.Integer(),
  status: Type.Enum([...issueStatuses]),
  severity: Type.Enum(['critical', 'error', 'warning', 'info']),
  issue_type: Type.Enum([...issueTypes]),
  /** What is asked for, in the words of its requirement or of who made the task: "Polisa osiguranja". */
  subject: Type.String(),
  /** The catalogue's key of it, where it has one: the page then says it in the user's language. */
  subject_key: Type.String(),
  /** The value that it asks for, such as "lease.rent"; "" where a document alone is missing. */
  field_key: Type.String(),
  /** The property may not be let, sold or pledged without it. */
  is_blocking: Type.Boolean(),
  /** None: the whole portfolio. */
  entity_id: Type.String(),
  entity_name: Type.String(),
  entity_type: Type.Enum(['', ...entityTypes]),
  owner_id: Type.String(),
  owner_name: Type.String(),
  /** By when it is to be done. */
  due_at: nullable(Instant),
  /** "verified" where a person has confirmed the date behind it. */
  verification_status: Type.Enum(['', 'provisional', 'verified']),
  /** Empty for who may not see the file. */
  source_name: Type.String(),
  source_page_number: Type.Integer(),
  source_quote: Type.String(),
  source: nullable(
    Type.Object({
      document_record_id: Id,
      workspace_id: Id,
      parent_node_id: nullable(Id),
      content_version_id: Type.String(),
      bounding_boxes: Type.Array(Type.Unknown())
    })
  ),
  details: Type.Object({ description: Type.String() }),
  created_at: Instant,
  closed_at: nullable(Instant)
});
export type PortfolioIssue = Static<typeof PortfolioIssue>;

/** "open" are open and in review; the most urgent first. "completed": the last closed first. */
export const issueViews = ['open', 'deadlines', 'completed'] as const;

export const listIssues = endpoint('GET', `${portfolio}/issues`, {
  ...reading,
  query: Type.Object({
    view: Type.Enum([...issueViews]),
    /** Also those of what lies below it. */
    entity_id: Type.Optional(Id),
    ...cursorQuery
  }),
  answer: Type.Object({
    items: Type.Array(PortfolioIssue),
    next_cursor,
    /** A checklist asks for something in this portfolio. */
    has_requirements: Type.Boolean(),
    counts: Type.Object({
      open: Type.Integer(),
      deadlines: Type.Integer(),
      completed: Type.Integer()
    })
  })
});

/** A task of a person's own. */
export const createTask = endpoint('POST', `${portfolio}/issues`, {
  ...managing,
  body: Type.Object({
    summary: Type.String({ minLength: 1, maxLength: 200 }),
    description: Type.String({ maxLength: 4000 }),
    entity_id: Type.String({ maxLength: 64 }),
    due_at: Type.String({ maxLength: 40 }),
    owner_id: Type.Optional(Type.String({ maxLength: 64 })),
    operation_id: Type.Optional(OperationId)
  }),
  answer: Type.Object({ issue: PortfolioIssue })
});

/** Skips those that have no expected version, or another one by now. */
export const assignIssues = endpoint('POST', `${portfolio}/issues/assignment`, {
  ...managing,
  body: Type.Object({
    owner_id: Id,
    /** Empty: each keeps the date that it has. */
    due_at: Type.String({ maxLength: 40 }),
    selection: Type.Object({
      mode: Type.Enum(['page']),
      issue_ids: Type.Array(Id, { minItems: 1, maxItems: 1000 }),
      expected_versions: Type.Record(Type.String(), Type.Integer(), { maxProperties: 1000 })
    }),
    operation_id: Type.Optional(OperationId)
  }),
  answer: Type.Object({ succeeded_count: Type.Integer(), selected_count: Type.Integer() })
});

// ---- One issue

const issue = '/company/:companyId/asset-assurance/issues/:issueId';

export const IssueReminder = Type.Object({
  id: Id,
  version: Type.Integer(),
  remind_at: Instant,
  recipients: Type.Array(Type.Object({ id: Id, name: Type.String() }))
});
export type IssueReminder = Static<typeof IssueReminder>;

export const IssueEvidenceRequest = Type.Object({
  id: Id,
  recipient_email: Type.String(),
  recipient_name: Type.String(),
  created_at: Instant,
  /** "unconfirmed": the recipient's server never said whether it has the mail. */
  status: Type.Enum(['waiting', 'received', 'cancelled', 'unconfirmed']),
  received_at: nullable(Instant)
});
export type IssueEvidenceRequest = Static<typeof IssueEvidenceRequest>;

export const issueDeeds = [
  'created',
  'assigned',
  'commented',
  'resolved',
  'waived',
  'superseded',
  'reopened',
  'evidence_added',
  'evidence_requested',
  'evidence_received',
  'request_cancelled',
  'reminder_set',
  'reminder_cancelled'
] as const;

export const IssueEvent = Type.Object({
  id: Id,
  at: Instant,
  /** Nobody where the system did it. */
  user_name: Type.String(),
  action: Type.Enum([...issueDeeds]),
  comment: Type.String()
});
export type IssueEvent = Static<typeof IssueEvent>;

/** A file that was given as proof, and what became of it. */
export const IssueProof = Type.Object({
  document_record_id: Id,
  name: Type.String(),
  workspace_id: Id,
  parent_node_id: nullable(Id),
  at: Instant,
  from: Type.String(),
  /** "waiting": it came from outside, and a person decides by its link with the place. */
  state: Type.Enum([
    'reading',
    'accepted',
    'other_type',
    'other_place',
    'unreadable',
    'expired',
    'waiting',
    'rejected'
  ]),
  /** What speaks against one that waits; null for nothing. */
  doubt: nullable(Type.Enum(['other_type', 'other_place', 'unreadable', 'expired'])),
  /** The day on which it takes effect, while that lies ahead. */
  starts_on: nullable(Day),
  link: nullable(Type.Object({ id: Id, version: Type.Integer() }))
});
export type IssueProof = Static<typeof IssueProof>;

export const IssueDetail = Type.Object({
  issue: PortfolioIssue,
  reminders: Type.Array(IssueReminder),
  evidence_requests: Type.Array(IssueEvidenceRequest),
  proofs: Type.Array(IssueProof),
  events: Type.Array(IssueEvent)
});
export type IssueDetail = Static<typeof IssueDetail>;

export const getIssue = endpoint('GET', issue, { ...reading, answer: IssueDetail });

/** An empty owner or date is taken away. */
export const assignIssue = endpoint('POST', `${issue}/assignment`, {
  ...managing,
  body: Type.Object({
    owner_id: Type.String({ maxLength: 64 }),
    due_at: Type.String({ maxLength: 40 }),
    ...changeOf
  }),
  answer: IssueDetail
});

export const resolutionCodes = ['done', 'proof_elsewhere', 'agreed_later', 'not_applicable'] as const;

const ending = Type.Object({
  resolution_code: Type.Enum([...resolutionCodes]),
  comment: Type.String({ maxLength: 4000 }),
  ...changeOf
});
/** 409 ISSUE_CLOSED. It isn't raised again for the same reason. */
export const resolveIssue = endpoint('POST', `${issue}/resolution`, {
  ...managing,
  body: ending,
  answer: IssueDetail
});
export const waiveIssue = endpoint('POST', `${issue}/waiver`, {
  ...managing,
  body: ending,
  answer: IssueDetail
});

export const commentIssue = endpoint('POST', `${issue}/comments`, {
  ...managing,
  body: Type.Object({ comment: Type.String({ minLength: 1, maxLength: 4000 }), ...changeOf }),
  answer: IssueDetail
});

/** Compares it anew with what there is. */
export const recheckIssue = endpoint('POST', `${issue}/recheck`, {
  ...managing,
  body: Type.Object({ operation_id: Type.Optional(OperationId) }),
  answer: IssueDetail
});

const expected_issue_version = Type.Integer();

export const scheduleIssueReminder = endpoint('POST', `${issue}/reminders`, {
  ...managing,
  body: Type.Object({
    expected_issue_version,
    remind_at: Instant,
    recipient_user_ids: Type.Array(Id, { minItems: 1, maxItems: 50 }),
    operation_id: Type.Optional(OperationId)
  }),
  answer: IssueDetail
});

export const cancelIssueReminder = endpoint('POST', `${issue}/reminders/:reminderId/cancel`, {
  ...managing,
  body: Type.Object({
    expected_reminder_version: Type.Integer(),
    expected_issue_version,
    comment: Type.String({ maxLength: 4000 }),
    operation_id: Type.Optional(OperationId)
  }),
  answer: IssueDetail
});

export const evidenceTemplates = ['new_document', 'missing_document', 'confirmation'] as const;

/** Mails a link by which the recipient sends a file, without an account. 409 EMAIL_REFUSED. */
export const createEvidenceRequest = endpoint('POST', `${issue}/evidence-requests`, {
  ...managing,
  body: Type.Object({
    expected_issue_version,
    recipient_email: Type.String({ format: 'email', maxLength: 254 }),
    recipient_name: Name({ maxLength: 200 }),
    template_key: Type.Enum([...evidenceTemplates]),
    subject: Type.String({ minLength: 1, maxLength: 200 }),
    message: Type.String({ minLength: 1, maxLength: 4000 }),
    operation_id: Type.Optional(OperationId)
  }),
  answer: Type.Object({ upload_url: Type.String(), ...IssueDetail.properties })
});

/** The link no longer opens. */
export const cancelEvidenceRequest = endpoint('POST', `${issue}/evidence-requests/:requestId/cancel`, {
  ...managing,
  body: Type.Object({ operation_id: Type.Optional(OperationId) }),
  answer: IssueDetail
});

/** 52428800 bytes. */
export const largestEvidence = 50 * 1024 * 1024;

/** Files that one link brings. Whoever has it needs no account. */
export const mostEvidence = 20;

/** A form with one `file`. 413 FILE_TOO_LARGE. 409 ISSUE_CLOSED. */
export const uploadIssueEvidence = endpoint('POST', `${issue}/evidence`, {
  ...managing,
  files: 1,
  body: Type.Object({ expected_version: Type.Integer(), operation_id: Type.Optional(OperationId) }),
  answer: IssueDetail
});

// ---- For whoever was asked for a paper

const request = '/:region/asset-assurance/evidence-request-upload/:token';
const stranger = { access: anyone, secretParams: ['token'] } as const;

export const EvidenceUpload = Type.Object({
  region: RegionName,
  company_name: Type.String(),
  sender_name: Type.String(),
  subject: Type.String(),
  message: Type.String(),
  due_at: nullable(Instant),
  /** It has come already; a further one is taken too, while the link lives and isn't full. */
  received_file: Type.String(),
  is_full: Type.Boolean()
});
export type EvidenceUpload = Static<typeof EvidenceUpload>;

/** 404 where the link was withdrawn, has ended with its issue, or belongs to the other region. */
export const getEvidenceUpload = endpoint('GET', request, { ...stranger, answer: EvidenceUpload });

/** The file's bytes, with its name. 413 FILE_TOO_LARGE and 409 TOO_MANY_FILES before anything is stored. */
export const sendEvidence = endpoint('POST', `${request}/file`, {
  ...stranger,
  files: 1,
  body: Type.Object({}),
  answer: Nothing
});
