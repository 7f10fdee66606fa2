import Type, { type Static } from 'typebox';
import { company, endpoint, Nothing, operator } from './endpoint.ts';
import { Day, Id, Instant, Money, nullable, OperationId } from './shapes.ts';

/**
 * The way of a received invoice into the accounts. "closed": rejected, or cancelled by its supplier; "reversal": so, too,
 * but it was posted before, which somebody has to take back in the accounting system.
 */
export const payableStates = [
  'matching',
  'exception',
  'ready',
  'awaiting_approval',
  'posting',
  'posting_failed',
  'posted',
  'reversal',
  'closed'
] as const;
export type PayableState = (typeof payableStates)[number];
const State = Type.Enum([...payableStates]);

export const exceptionKinds = [
  'price_differs',
  'quantity_differs',
  'billed_before',
  'receipt_missing',
  'posting_refused',
  'posted_withdrawn'
] as const;
export type ExceptionKind = (typeof exceptionKinds)[number];
const Kind = Type.Enum([...exceptionKinds]);

/** What can be done about an exception. "claim" takes it over; the others settle it, or look again. */
export const remediationKinds = [
  'claim',
  'accept_difference',
  'recheck',
  'retry_posting',
  'confirm_reversal'
] as const;
export type RemediationKind = (typeof remediationKinds)[number];
const Remediation = Type.Enum([...remediationKinds]);

/** Exact and never computed with in the page. */
const Decimal = Type.String({ pattern: '^-?\\d+(\\.\\d+)?$' });
const OptionalDay = Type.Union([Day, Type.Literal('')]);
const Fingerprint = Type.String({ maxLength: 64 });

const Turn = {
  /** Who has to act now; several where any of them can. Empty where nobody has to, or nobody has taken it. */
  waits_for: Type.Array(Type.String()),
  waits_for_me: Type.Boolean()
};

export const ApCase = Type.Object({
  id: Id,
  version: Type.Integer(),
  state: State,
  invoice_id: Id,
  invoice_number: Type.String(),
  supplier_name: Type.String(),
  supplier_pib: Type.String(),
  due_date: OptionalDay,
  amount: Money,
  currency: Type.String(),
  /** What holds it up, where something does. */
  exception_kind: nullable(Kind),
  ...Turn
});
export type ApCase = Static<typeof ApCase>;

export const ApException = Type.Object({
  id: Id,
  case_id: Id,
  kind: Kind,
  is_open: Type.Boolean(),
  invoice_number: Type.String(),
  supplier_name: Type.String(),
  due_date: OptionalDay,
  /** The line of the invoice, from 0; null where it concerns the whole. */
  line: nullable(Type.Integer()),
  item_name: Type.String(),
  /** What was to be, and what is: prices or quantities, else a number or code. */
  expected: Type.String(),
  actual: Type.String(),
  /** What it costs. */
  difference: nullable(Money),
  currency: Type.String(),
  /** Who has taken the invoice to which it belongs. */
  assignee_id: nullable(Id),
  assignee_name: Type.String(),
  ...Turn,
  opened_at: Instant,
  resolved_at: nullable(Instant),
  remediations: Type.Array(Remediation)
});
export type ApException = Static<typeof ApException>;

export const ApExceptionDetail = Type.Object({
  ...ApException.properties,
  /** When it was found, the newest first. */
  occurrences: Type.Array(Type.Object({ at: Instant, actual: Type.String() })),
  /** Older ones are no longer kept. */
  occurrences_incomplete: Type.Boolean()
});
export type ApExceptionDetail = Static<typeof ApExceptionDetail>;

/** A line of the invoice beside what it must match. Null: there is nothing to compare it with. */
export const MatchLine = Type.Object({
  name: Type.String(),
  unit: Type.String(),
  sent: nullable(Decimal),
  received: nullable(Decimal),
  invoiced: Decimal,
  /** What the supplier charged last time, without tax and less its discount. */
  earlier_price: nullable(Decimal),
  /** The invoice on which it did. */
  earlier_invoice: Type.String(),
  price: Decimal,
  total: Money
});
export type MatchLine = Static<typeof MatchLine>;

export const ApMatch = Type.Object({
  lines: Type.Array(MatchLine),
  deliveries: Type.Array(Type.String()),
  /** Other invoices for the same deliveries, by their numbers. */
  billed_on: Type.Array(Type.String())
});
export type ApMatch = Static<typeof ApMatch>;

export const timelineKinds = [
  'received',
  'matched',
  'exception_found',
  'exception_claimed',
  'exception_resolved',
  'submitted',
  'approved',
  'posting_delayed',
  'posting_refused',
  'posting_retried',
  'posted',
  'closed',
  'reversal_needed'
] as const;
export type TimelineKind = (typeof timelineKinds)[number];

export const ApEvent = Type.Object({
  id: Id,
  at: Instant,
  kind: Type.Enum([...timelineKinds]),
  /** Empty for what happened by itself. */
  user_name: Type.String(),
  exception_kind: nullable(Kind),
  /** A number, code or reason that belongs to it. */
  note: Type.String()
});
export type ApEvent = Static<typeof ApEvent>;

export const PostingOutcome = Type.Object({
  status: Type.Enum(['waiting', 'accepted', 'refused']),
  operation_id: OperationId,
  document_number: Type.String(),
  amount: Money,
  currency: Type.String(),
  approved_by: Type.String(),
  approved_at: Instant,
  attempts: Type.Integer(),
  posted_at: nullable(Instant),
  latest_attempt: nullable(Type.Object({ at: Instant, error_code: Type.String() })),
  command: Type.Object({ last_error_code: Type.String() })
});
export type PostingOutcome = Static<typeof PostingOutcome>;

export const ApCaseDetail = Type.Object({
  ...ApCase.properties,
  supply_date: OptionalDay,
  contract_number: Type.String(),
  expense_category: Type.String(),
  match: ApMatch,
  exceptions: Type.Array(ApException),
  posting: nullable(PostingOutcome),
  /** The oldest first. */
  timeline: Type.Array(ApEvent),
  /** Who can confirm its draft. */
  approvers: Type.Array(Type.String())
});
export type ApCaseDetail = Static<typeof ApCaseDetail>;

export const blockingReasons = [
  'not_submitted',
  'open_exceptions',
  'amounts_differ',
  'invoice_withdrawn',
  'already_confirmed'
] as const;
export type BlockingReason = (typeof blockingReasons)[number];

export const DraftRow = Type.Object({
  account: Type.String(),
  /** As the official chart of accounts calls it. */
  name: Type.String(),
  debit: Money,
  credit: Money
});
export type DraftRow = Static<typeof DraftRow>;

export const ApDraft = Type.Object({
  rows: Type.Array(DraftRow),
  debit: Money,
  credit: Money,
  currency: Type.String(),
  /** Of exactly this draft: who confirms it names it. */
  fingerprint: Fingerprint,
  blocking_reasons: Type.Array(Type.Enum([...blockingReasons])),
  has_confirmable_allocation: Type.Boolean()
});
export type ApDraft = Static<typeof ApDraft>;

const Part = {
  offset: Type.Optional(Type.Integer({ minimum: 0, maximum: 1_000_000 })),
  limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 }))
};

const CaseList = Type.Object({
  items: Type.Array(ApCase),
  /** The offset of the next part; null at the end. */
  next: nullable(Type.Integer()),
  total: Type.Integer(),
  /** What is still to be posted, in each currency; `due_soon` of it within seven days or late already. */
  sums: Type.Array(Type.Object({ currency: Type.String(), open: Money, due_soon: Money }))
});

const readers = company.invoices('ap-cases-read');
const deciders = company.invoices('ap-approvals-decide');

export const readinessChecks = ['tax_number', 'approver', 'suppliers', 'accounting'] as const;
export type ReadinessCheck = (typeof readinessChecks)[number];

/** How ready the company is; no checks as long as there is no case. The counts are what waits in each list. */
export const getPayablesReadiness = endpoint('GET', '/company/:companyId/ap/readiness', {
  access: company.invoices('ap-cases-read', 'ap-approvals-decide'),
  answer: Type.Object({
    checks: nullable(
      Type.Array(Type.Object({ key: Type.Enum([...readinessChecks]), is_ready: Type.Boolean() }))
    ),
    counts: Type.Object({
      queue: Type.Integer(),
      exceptions: Type.Integer(),
      approvals: Type.Integer(),
      mine: Type.Integer()
    })
  })
});
export type PayablesReadiness = Static<(typeof getPayablesReadiness)['answer']>;

export const listPayableCases = endpoint('GET', '/company/:companyId/ap/cases', {
  access: readers,
  query: Type.Object({
    state: Type.Optional(State),
    /** Only what waits for the caller. */
    mine: Type.Optional(Type.Boolean()),
    /** Words of the number or the supplier. */
    q: Type.Optional(Type.String({ maxLength: 200 })),
    ...Part
  }),
  answer: CaseList
});

export const listPayableApprovals = endpoint('GET', '/company/:companyId/ap/approvals', {
  access: deciders,
  query: Type.Object(Part),
  answer: CaseList
});

/** Refused with AP_CASE_NOT_FOUND, also below. */
export const getPayableCase = endpoint('GET', '/company/:companyId/ap/cases/:caseId', {
  access: company.invoices('ap-cases-read', 'ap-approvals-decide'),
  answer: ApCaseDetail
});

const Seen = { version: Type.Integer(), operation_id: OperationId };

/** Compares the invoice again, and keeps what it finds: once the goods are there, the case moves on. */
export const previewPayableMatch = endpoint('POST', '/company/:companyId/ap/cases/:caseId/preview-match', {
  access: readers,
  answer: ApCaseDetail
});

/** Refused with AP_OPERATION_BLOCKED where the case isn't ready, or has changed since it was seen. */
export const submitPayableApproval = endpoint(
  'POST',
  '/company/:companyId/ap/cases/:caseId/submit-approval',
  { access: readers, body: Type.Object(Seen), answer: ApCaseDetail }
);

export const previewPayableDraft = endpoint('GET', '/company/:companyId/ap/cases/:caseId/preview-draft', {
  access: company.invoices('ap-cases-read', 'ap-approvals-decide'),
  answer: ApDraft
});

/** This is the approval: the draft goes to the accounting system as it was seen. */
export const confirmPayableDraft = endpoint('POST', '/company/:companyId/ap/cases/:caseId/confirm-draft', {
  access: deciders,
  body: Type.Object({ ...Seen, fingerprint: Fingerprint }),
  answer: ApCaseDetail
});

export const listPayableExceptions = endpoint('GET', '/company/:companyId/ap/exceptions', {
  access: readers,
  query: Type.Object(Part),
  answer: Type.Object({
    items: Type.Array(ApException),
    next: nullable(Type.Integer()),
    total: Type.Integer()
  })
});

/** Refused with AP_EXCEPTION_NOT_FOUND. */
export const getPayableException = endpoint('GET', '/company/:companyId/ap/exceptions/:exceptionId', {
  access: readers,
  answer: ApExceptionDetail
});

/** Refused with AP_OPERATION_BLOCKED where this can't be done, or not any more. */
export const remedyPayableException = endpoint(
  'POST',
  '/company/:companyId/ap/exceptions/:exceptionId/remediations',
  {
    access: readers,
    body: Type.Object({ kind: Remediation, operation_id: OperationId }),
    answer: ApExceptionDetail
  }
);

const Reference = Type.Object({ type: Type.String(), id: Type.String() });

/**
 * What happened to a case, so that nobody has to believe it: each fingerprint is the SHA-256 of the named part as JSON
 * with sorted keys and without blanks, itself left out. Each checkpoint names the one before it.
 */
export const ApEvidenceManifest = Type.Object({
  format: Type.String(),
  how_to_check: Type.String(),
  case_id: Id,
  invoice_number: Type.String(),
  supplier: Type.String(),
  state: State,
  opened_at: Instant,
  completeness: Type.Object({ complete: Type.Boolean(), missing: Type.Array(Type.String()) }),
  /** The invoice as it arrived. */
  case_input: Type.Unknown(),
  case_input_fingerprint: Fingerprint,
  checkpoints: Type.Array(
    Type.Object({
      kind: Type.Enum([...timelineKinds]),
      at: Instant,
      user: Type.String(),
      note: Type.String(),
      references: Type.Array(Reference),
      previous: Fingerprint,
      fingerprint: Fingerprint
    })
  ),
  manifest_fingerprint: Fingerprint
});
export type ApEvidenceManifest = Static<typeof ApEvidenceManifest>;

/** Refused with AP_EVIDENCE_NOT_FOUND, and AP_EVIDENCE_TOO_LARGE for what no browser should hold. */
export const getPayableEvidence = endpoint('GET', '/company/:companyId/ap/cases/:caseId/evidence', {
  access: readers,
  answer: ApEvidenceManifest
});

/**
 * The local service comes with an accounting system of its own. Its operator can have it misbehave towards the next
 * documents: refuse them, be slow, be out of reach, or take one in and lose the answer.
 */
export const AccountingBehaviour = Type.Object({
  kind: Type.Enum(['refuse', 'slow', 'unavailable', 'lose-answer']),
  times: Type.Optional(Type.Integer({ minimum: 1, maximum: 1000 })),
  /** Its error code. */
  code: Type.Optional(Type.String({ maxLength: 60 })),
  milliseconds: Type.Optional(Type.Integer({ minimum: 1, maximum: 60_000 }))
});
export type AccountingBehaviour = Static<typeof AccountingBehaviour>;

export const orderAccountingBehaviour = endpoint('POST', '/accounting/behaviour', {
  access: operator,
  body: AccountingBehaviour,
  answer: Nothing
});
