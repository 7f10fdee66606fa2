/*
 * Carries an approved draft to the accounting system and brings the answer back to the case.
 * approve keeps the draft as a waiting row in ap_postings, startPosting queues the job, and the
 * job sends the draft and ends in settle, in refuse or in another try. approve queues nothing
 * itself, so its caller has to go on to startPosting or straight to an outcome. The job leaves a
 * row that isn't waiting alone, so a run that comes after the outcome does nothing. The accounting
 * system is called outside a transaction, and what it answers is written inside one.
 */
import type { ApDraft, ExceptionKind } from '#contract/payables.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { defineJob, growingPauses, startJob } from '../core/jobs.ts';
import { Refusal } from '../core/refusal.ts';
import { AccountingUnavailable, findPosted, postDocument } from './accounting.ts';
import type { Finding } from './compare.ts';
import { noteOf, occurAgain, openExceptions, raise, resolve } from './matching.ts';
import './notices.ts';
import { changeCase, isWithdrawn, recordEvent, type CaseRow, type Cause } from './store.ts';

export type PostingRow = {
  case_id: string;
  operation_id: string;
  /**
   * JSON of the draft as it was approved. Each attempt takes its rows and currency from here, so
   * they stay the same from one try to the next.
   */
  draft: string;
  status: 'waiting' | 'accepted' | 'refused';
  document_number: string;
  /**
   * Differs from attempt_error after a withdrawal: INVOICE_WITHDRAWN is written here alone, while
   * a failed attempt writes its code to both.
   */
  last_error_code: string;
  approved_by: string;
  approver_id: string | null;
  approved_at: string;
  posted_at: string | null;
  attempts: number;
  attempted_at: string | null;
  attempt_error: string;
};

const job = 'PAYABLE_POSTING';
export const unavailable = 'ACCOUNTING_UNAVAILABLE';

export const findPosting = (db: Database, caseId: string) =>
  db.one<PostingRow>('SELECT * FROM ap_postings WHERE case_id = :caseId', { caseId });

/** The approval of a draft. The accounting system knows it by the operation of this wish. */
export function approve(db: Database, row: CaseRow, draft: ApDraft, operationId: string, cause: Cause) {
  // One row per case: a new approval replaces the old row together with its operation, attempts
  // and error codes.
  db.run('DELETE FROM ap_postings WHERE case_id = :id', { id: row.id });
  db.insert('ap_postings', {
    case_id: row.id,
    operation_id: operationId,
    draft: JSON.stringify(draft),
    status: 'waiting',
    approved_by: cause.userName ?? '',
    approver_id: cause.userId,
    approved_at: cause.at
  });
  const references = [
    { type: 'draft', id: draft.fingerprint },
    { type: 'operation', id: operationId }
  ];
  recordEvent(db, row.id, 'approved', cause, { references });
  emit(db, 'payable.approved', {
    companyId: row.company_id,
    caseId: row.id,
    invoiceId: row.invoice_id,
    userId: cause.userId
  });
  return changeCase(db, row, { state: 'posting' });
}

export const startPosting = (db: Database, { id, company_id: companyId }: CaseRow) =>
  startJob(db, job, { companyId }, { id });

/**
 * Turns { status, attempts } into 'status = :status, attempts = :attempts'. The keys go into the
 * SQL as they are, so they must be column names, and an empty object would leave SET with nothing
 * to set.
 */
const columns = (changes: Partial<PostingRow>) =>
  Object.keys(changes)
    .map((name) => `${name} = :${name}`)
    .join(', ');
const updatePosting = (db: Database, caseId: string, changes: Partial<PostingRow>) =>
  db.run(`UPDATE ap_postings SET ${columns(changes)} WHERE case_id = :id`, { ...changes, id: caseId });

defineJob<{ id: string }>(
  job,
  async ({ service }, { id }) => {
    const { db } = service;
    const row = db.one<CaseRow & { company_pib: string }>(
      `SELECT ap_cases.*, companies.pib AS company_pib FROM ap_cases JOIN companies ON companies.id = company_id
       WHERE ap_cases.id = :id`,
      { id }
    );
    const posting = findPosting(db, id);
    if (!row || posting?.status !== 'waiting') return;
    const { rows, currency } = JSON.parse(posting.draft) as ApDraft;
    const at = () => new Date().toISOString();
    const attempts = posting.attempts + 1;
    try {
      const { company_pib, supplier_pib, invoice_number } = row;
      // Withdrawn meanwhile, it is posted only if an earlier attempt has done so.
      const document = isWithdrawn(db, row)
        ? await findPosted(db, posting.operation_id)
        : await postDocument(db, posting.operation_id, {
            rows,
            currency,
            company_pib,
            supplier_pib,
            invoice_number
          });
      // The case may have changed during the await, so both outcomes read it anew with find:
      // changeCase needs the current version.
      db.transaction(() => {
        if (document) return settle(db, id, document.number, attempts, at());
        // findPosted knew no document for this operation, so the case can close with nothing to
        // take back.
        updatePosting(db, id, { status: 'refused', last_error_code: 'INVOICE_WITHDRAWN' });
        changeCase(db, find(db, id), { state: 'closed' });
      });
    } catch (error) {
      const isRefused = error instanceof Refusal;
      if (!isRefused && !(error instanceof AccountingUnavailable)) throw error;
      const code = isRefused ? error.code : unavailable;
      // A refusal is final at once, an unreachable system only when the attempts reach the number
      // of pauses. With five pauses, failures one to four go back to the queue and the fifth ends
      // in refuse.
      const isLast = isRefused || attempts >= growingPauses.length;
      // Committed before the error is thrown on below; thrown inside the transaction, it would
      // undo the new attempt count.
      db.transaction(() => {
        updatePosting(db, id, { attempts, attempted_at: at(), attempt_error: code, last_error_code: code });
        if (isLast) refuse(db, id, code, attempts, at());
        else if (posting.attempts === 0) recordEvent(db, id, 'posting_delayed', { at: at() }, { note: code });
      });
      // Anything else is tried again by the queue.
      if (!isLast) throw error;
    }
  },
  { canStop: false, retryAfter: growingPauses, title: 'accountsPayable.postingJob' }
);

const find = (db: Database, id: string) => db.one<CaseRow>('SELECT * FROM ap_cases WHERE id = :id', { id })!;

export function settle(db: Database, id: string, number: string, attempts: number, at: string) {
  // This comes first because askForReversal reads document_number back from the row.
  updatePosting(db, id, {
    status: 'accepted',
    document_number: number,
    posted_at: at,
    attempts,
    attempted_at: at,
    attempt_error: '',
    last_error_code: ''
  });
  for (const exception of openExceptions(db, id)) resolve(db, exception, { at });
  recordEvent(
    db,
    id,
    'posted',
    { at },
    { note: number, references: [{ type: 'accounting_document', id: number }] }
  );
  const row = changeCase(db, find(db, id), { state: 'posted' });
  // The invoice may have been withdrawn while its document was on the way. The case then passes
  // through posted into reversal, which counts as open again.
  if (isWithdrawn(db, row)) askForReversal(db, row, at);
}

/** Nobody owes what was withdrawn after its posting, and only the accounting system can take that back. */
export function askForReversal(db: Database, row: CaseRow, at: string) {
  raise(db, row, findingOf('posted_withdrawn', findPosting(db, row.id)!.document_number), { at });
  changeCase(db, row, { state: 'reversal' });
}

/** What concerns the whole invoice. */
const findingOf = (kind: ExceptionKind, actual: string): Finding => ({
  kind,
  line: null,
  item_name: '',
  expected: '',
  actual,
  difference: null
});

export function refuse(db: Database, id: string, code: string, attempts: number, at: string) {
  updatePosting(db, id, {
    status: 'refused',
    attempts,
    attempted_at: at,
    attempt_error: code,
    last_error_code: code
  });
  const known = openExceptions(db, id).find(({ kind }) => kind === 'posting_refused');
  // A repeated refusal is counted on the exception that is still open, so the case doesn't collect
  // one for each try.
  if (known) {
    occurAgain(db, known, code, at);
    recordEvent(db, id, 'posting_refused', { at }, noteOf('posting_refused', code, known.id));
  } else raise(db, { id }, findingOf('posting_refused', code), { at });
  const row = changeCase(db, find(db, id), { state: 'posting_failed' });
  const userId = findPosting(db, id)?.approver_id ?? undefined;
  emit(db, 'payable.refused', { companyId: row.company_id, caseId: id, userId });
}

/** The same wish again: what the system has already isn't posted twice. */
export function retryPosting(db: Database, row: CaseRow, cause: Cause) {
  // operation_id and draft stay as they were. The job would return at once for a row that isn't
  // waiting, and attempts at 0 allow the full run of pauses again.
  updatePosting(db, row.id, { status: 'waiting', attempts: 0 });
  recordEvent(db, row.id, 'posting_retried', cause);
  startPosting(db, changeCase(db, row, { state: 'posting' }));
}
