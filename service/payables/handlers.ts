/*
 * Answers the payables endpoints of the contract by handing each call to the functions that do the
 * work. Each handler takes the company from the call and, where needed, derives from it the people
 * who can act and the cause that is written to the timeline. Submitting and confirming check the
 * version that the client has seen before they change anything, and then answer with the case as
 * `readCase` finds it afterwards. The imports without names are there for what their loading sets
 * up, such as the notices that register themselves.
 */
import {
  confirmPayableDraft,
  getPayableCase,
  getPayableEvidence,
  getPayableException,
  getPayablesReadiness,
  listPayableApprovals,
  listPayableCases,
  listPayableExceptions,
  orderAccountingBehaviour,
  previewPayableDraft,
  previewPayableMatch,
  remedyPayableException,
  submitPayableApproval,
  type ApCaseDetail,
  type PostingOutcome
} from '#contract/payables.ts';
import { holdsAny, nameOf, userIdOf } from '../core/access.ts';
import { emit } from '../core/events.ts';
import { handle, type Call } from '../core/handle.ts';
import { readContents, type InvoiceRow } from '../invoices/store.ts';
import { orderBehaviour } from './accounting.ts';
import { compareInvoice } from './compare.ts';
import { draftPosting } from './draft.ts';
import { listEvents, writeManifest } from './evidence.ts';
import { exceptionsOf, listExceptions, readException, remedy } from './exceptions.ts';
import { caseColumns, listCases, readReadiness, toCase } from './list.ts';
import { matchCase } from './matching.ts';
import './notices.ts';
import { approve, findPosting, startPosting } from './posting.ts';
import { blocked, changeCase, findCase, isWithdrawn, recordEvent, type CaseRow } from './store.ts';
import './tables.ts';
import { findPeople } from './turns.ts';
import './withdrawal.ts';

/**
 * Takes its shape from one endpoint, but asks for no more than these four members, so the helpers
 * below accept the calls of the others too.
 */
type CompanyCall = Pick<Call<typeof getPayableCase>, 'db' | 'company' | 'caller' | 'now'>;

/**
 * Tells `findPeople` who is asking and whether that caller holds the right to decide approvals.
 */
const peopleOf = ({ db, company, caller }: CompanyCall) =>
  findPeople(db, company.id, userIdOf(caller), holdsAny(company.permissions, ['ap-approvals-decide']));
const causeOf = ({ caller, now }: CompanyCall) => ({
  at: now,
  userId: userIdOf(caller),
  userName: nameOf(caller)
});

handle(getPayablesReadiness, (call) => readReadiness(call.db, call.company, peopleOf(call)));
handle(listPayableCases, (call) => listCases(call.db, call.company.id, peopleOf(call), call.query, call.now));
// `state` comes after the spread, so a state in the query can't widen this list beyond what awaits
// approval.
handle(listPayableApprovals, (call) =>
  listCases(call.db, call.company.id, peopleOf(call), { ...call.query, state: 'awaiting_approval' }, call.now)
);

handle(getPayableCase, (call) => readCase(call, call.params.caseId));

handle(previewPayableMatch, (call) => {
  const row = findCase(call.db, call.company.id, call.params.caseId);
  // Later on the comparison is only shown: what was submitted doesn't go back by itself.
  if (['matching', 'exception', 'ready'].includes(row.state)) matchCase(call.db, row, causeOf(call));
  // Read anew, because the match may have changed the state of the row loaded above.
  return readCase(call, row.id);
});

handle(submitPayableApproval, (call) => {
  const { db, company, body } = call;
  const row = findCase(db, company.id, call.params.caseId);
  refuseStale(row, body.version);
  // The state alone isn't enough: a withdrawal is asked for separately and refuses even a case
  // that is still ready.
  if (row.state !== 'ready' || isWithdrawn(db, row)) throw blocked('This invoice is not ready for approval');
  const cause = causeOf(call);
  changeCase(db, row, { state: 'awaiting_approval' });
  recordEvent(db, row.id, 'submitted', cause);
  emit(db, 'payable.submitted', { companyId: company.id, caseId: row.id, userId: cause.userId });
  return readCase(call, row.id);
});

handle(previewPayableDraft, ({ db, company, params }) =>
  draftPosting(db, findCase(db, company.id, params.caseId))
);

handle(confirmPayableDraft, (call) => {
  const { db, company, body } = call;
  const row = findCase(db, company.id, call.params.caseId);
  refuseStale(row, body.version);
  // The draft is worked out anew and compared with the fingerprint that the client sends back. If
  // an amount or account has changed since the preview, the fingerprints differ and nothing is
  // approved. A case that wasn't submitted fails on `has_confirmable_allocation`.
  const draft = draftPosting(db, row);
  if (!draft.has_confirmable_allocation || draft.fingerprint !== body.fingerprint) {
    throw blocked('This draft can not be confirmed');
  }
  // The approval comes first, since its result is what the posting starts from. The answer doesn't
  // wait for the accounting system: it normally shows the case as `posting`.
  startPosting(db, approve(db, row, draft, body.operation_id, causeOf(call)));
  return readCase(call, row.id);
});

handle(listPayableExceptions, (call) => listExceptions(call.db, call.company.id, peopleOf(call), call.query));
handle(getPayableException, (call) =>
  readException(call.db, call.company.id, call.params.exceptionId, peopleOf(call))
);
handle(remedyPayableException, (call) => {
  const { db, company, params, body } = call;
  remedy(db, company.id, params.exceptionId, body.kind, { ...causeOf(call), people: peopleOf(call) });
  // Read after the remedy, so that the answer carries the new `resolved_at` and the remedies that
  // are left.
  return readException(db, company.id, params.exceptionId, peopleOf(call));
});

handle(getPayableEvidence, ({ db, company, params }) =>
  writeManifest(db, findCase(db, company.id, params.caseId))
);
handle(orderAccountingBehaviour, ({ db, body }) => orderBehaviour(db, body));

/**
 * Any other number is refused, not just a lower one: the client has to have seen exactly this
 * version.
 */
function refuseStale(row: CaseRow, seen: number) {
  if (row.version !== seen) throw blocked('The case has changed since it was seen');
}

function readCase(call: CompanyCall, id: string): ApCaseDetail {
  const { db, company } = call;
  const row = findCase(db, company.id, id);
  // `toCase` needs the kind of the first open exception, which `findCase` doesn't promise in its
  // type, so the row is read once more with `caseColumns`.
  const listed = db.one<Parameters<typeof toCase>[1]>(`SELECT ${caseColumns} FROM ap_cases WHERE id = :id`, {
    id
  })!;
  const people = peopleOf(call);
  // The comparison is made for each read, but its findings are dropped: the page shows the stored
  // exceptions, which also know what was accepted.
  const { findings: _findings, ...match } = compareInvoice(db, row);
  const { invoice } = readContents(db, row.invoice_id);
  const { expense_category: category } = db.one<InvoiceRow>(
    'SELECT expense_category FROM invoices WHERE id = :id',
    {
      id: row.invoice_id
    }
  )!;
  return {
    ...toCase(db, listed, people),
    supply_date: invoice.promet_date ?? '',
    contract_number: invoice.broj_ugovora ?? '',
    expense_category: category,
    match,
    exceptions: exceptionsOf(db, row, people),
    posting: readPosting(call, row),
    timeline: listEvents(db, id).map((event) => ({
      id: String(event.id),
      at: event.at,
      kind: event.kind,
      user_name: event.user_name,
      exception_kind: event.exception_kind,
      note: event.note
    })),
    approvers: people.deciders.map(({ name }) => name)
  };
}

/**
 * Null until there is a posting for the case. The amount is taken from the draft stored with the
 * posting, not from a new one, so it stays what was approved even if the invoice would be drafted
 * differently today.
 */
function readPosting({ db }: CompanyCall, row: CaseRow): PostingOutcome | null {
  const posting = findPosting(db, row.id);
  if (!posting) return null;
  return {
    status: posting.status,
    operation_id: posting.operation_id,
    document_number: posting.document_number,
    amount: (JSON.parse(posting.draft) as { debit: string }).debit,
    currency: row.currency,
    approved_by: posting.approved_by,
    approved_at: posting.approved_at,
    attempts: posting.attempts,
    posted_at: posting.posted_at,
    latest_attempt: posting.attempted_at
      ? { at: posting.attempted_at, error_code: posting.attempt_error }
      : null,
    command: { last_error_code: posting.last_error_code }
  };
}
