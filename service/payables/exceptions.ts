/*
 * Lists, shows and settles the exceptions that hold up a company's payable cases. Reads and
 * remedies load their row through the shared `select`, which joins an exception to its case and is
 * bound to one company; `toException` then shapes it for the contract, with the remedies that are
 * possible at that moment. `remedy` asks `remediationsOf` again before it acts, so what a page
 * offered earlier is refused once the case has moved on. The effects themselves are left to the
 * matching, the posting and the case store.
 */
import type { ApException, ApExceptionDetail, ExceptionKind, RemediationKind } from '#contract/payables.ts';
import { fromCents, moneyText } from '#domain/money.ts';
import { personSql } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';
import {
  keptOccurrences,
  matchCase,
  noteOf,
  openExceptions,
  resolve,
  type ExceptionRow,
  type Occurrence
} from './matching.ts';
import { retryPosting } from './posting.ts';
import {
  blocked,
  changeCase,
  findCase,
  isWithdrawn,
  recordEvent,
  type CaseRow,
  type Cause
} from './store.ts';
import { turnOf, type People } from './turns.ts';

type Listed = ExceptionRow &
  Pick<CaseRow, 'invoice_number' | 'supplier_name' | 'due_date' | 'currency' | 'state' | 'assignee_id'> & {
    assignee_name: string;
  };

/**
 * Ends inside its WHERE, so whoever uses it adds `AND ...` and must bind `companyId`. The LEFT
 * JOIN keeps exceptions whose case has no assignee.
 */
const select = `
  SELECT exceptions.*, invoice_number, supplier_name, due_date, currency, state, assignee_id,
    ${personSql()} AS assignee_name
  FROM ap_exceptions AS exceptions CROSS JOIN ap_cases AS cases ON cases.id = case_id
  LEFT JOIN users ON users.id = assignee_id
  WHERE company_id = :companyId`;

export function listExceptions(
  db: Database,
  companyId: string,
  people: People,
  { offset = 0, limit = 25 }: { offset?: number; limit?: number }
) {
  // These conditions must stay the same as in `countExceptions`, or `total` and `next` no longer
  // fit the rows.
  const open = `${select} AND resolved_at IS NULL AND state <> 'closed'`;
  const rows = db.all<Listed>(`${open} ORDER BY place, exceptions.id LIMIT :limit OFFSET :offset`, {
    companyId,
    limit,
    offset
  });
  const total = countExceptions(db, companyId);
  // With an offset of 25, 25 rows and a total of 60, `next` is 50; the page from there brings 10
  // rows, reaches 60 and answers null.
  return {
    items: rows.map((row) => toException(db, row, people)),
    next: offset + rows.length < total ? offset + rows.length : null,
    total
  };
}

export const countExceptions = (db: Database, companyId: string) =>
  db.one<{ count: number }>(
    `SELECT COUNT(*) AS count FROM ap_exceptions CROSS JOIN ap_cases ON ap_cases.id = case_id
     WHERE company_id = :companyId AND resolved_at IS NULL AND state <> 'closed'`,
    { companyId }
  )!.count;

export const exceptionsOf = (db: Database, row: CaseRow, people: People) =>
  db
    .all<Listed>(`${select} AND case_id = :caseId AND resolved_at IS NULL ORDER BY line, kind`, {
      companyId: row.company_id,
      caseId: row.id
    })
    .map((exception) => toException(db, exception, people));

/**
 * The id of another company's exception ends in the same 404 as an unknown one.
 */
function findException(db: Database, companyId: string, id: string) {
  const row = db.one<Listed>(`${select} AND exceptions.id = :id`, { companyId, id });
  if (!row) throw new Refusal(404, 'AP_EXCEPTION_NOT_FOUND', "This exception doesn't exist");
  return row;
}

export function readException(
  db: Database,
  companyId: string,
  id: string,
  people: People
): ApExceptionDetail {
  const row = findException(db, companyId, id);
  // Up to one entry more than `keptOccurrences` is stored: 21 entries show 20 and are marked
  // incomplete, 20 are shown whole.
  const occurrences = JSON.parse(row.occurrences) as Occurrence[];
  return {
    ...toException(db, row, people),
    occurrences: occurrences.slice(0, keptOccurrences),
    occurrences_incomplete: occurrences.length > keptOccurrences
  };
}

const toException = (db: Database, row: Listed, people: People): ApException => ({
  id: row.id,
  case_id: row.case_id,
  kind: row.kind,
  is_open: row.resolved_at === null && row.state !== 'closed',
  invoice_number: row.invoice_number,
  supplier_name: row.supplier_name,
  due_date: row.due_date,
  line: row.line,
  item_name: row.item_name,
  expected: row.expected,
  actual: row.actual,
  difference: row.difference === null ? null : moneyText(fromCents(row.difference)),
  currency: row.currency,
  assignee_id: row.assignee_id,
  assignee_name: row.assignee_name,
  opened_at: row.opened_at,
  resolved_at: row.resolved_at,
  ...turnOf(db, row, people),
  remediations: remediationsOf(db, row, people)
});

/**
 * Nothing can be done once the exception is resolved, or while its case is closed or being posted.
 * Claiming is offered to a known user for whom the case doesn't wait already, so it disappears
 * after one's own claim.
 */
function remediationsOf(db: Database, row: Listed, people: People): RemediationKind[] {
  if (row.resolved_at !== null || row.state === 'closed' || row.state === 'posting') return [];
  const isFree = people.userId !== undefined && !turnOf(db, row, people).waits_for_me;
  const claim: RemediationKind[] = isFree ? ['claim'] : [];
  return [...claim, ...(ownRemediations[row.kind] ?? ['accept_difference', 'recheck'])];
}

const ownRemediations: Partial<Record<ExceptionKind, RemediationKind[]>> = {
  posting_refused: ['retry_posting'],
  posted_withdrawn: ['confirm_reversal']
};

export function remedy(
  db: Database,
  companyId: string,
  id: string,
  kind: RemediationKind,
  { people, ...cause }: Cause & { people: People }
) {
  const exception = findException(db, companyId, id);
  const row = findCase(db, companyId, exception.case_id);
  // Asked before any write, so a second `accept_difference` on the same exception changes nothing
  // and is refused.
  if (!remediationsOf(db, exception, people).includes(kind)) throw blocked('This can not be done any more');
  if (kind === 'claim') {
    recordEvent(db, row.id, 'exception_claimed', cause, noteOf(exception.kind, exception.item_name, id));
    changeCase(db, row, { assignee_id: cause.userId });
  } else if (kind === 'retry_posting') {
    // `remediationsOf` doesn't look at a withdrawal, so it is asked here.
    if (isWithdrawn(db, row)) throw blocked('The invoice was withdrawn');
    retryPosting(db, row, cause);
  } else if (kind === 'recheck') {
    matchCase(db, row, cause);
  } else if (kind === 'confirm_reversal') {
    resolve(db, exception, cause);
    changeCase(db, row, { state: 'closed' });
  } else {
    resolve(db, exception, cause, true);
    // The case becomes ready with its last open exception: of two, accepting the first ends here
    // and leaves the state as it is.
    if (openExceptions(db, row.id).length > 0) return;
    recordEvent(db, row.id, 'matched', cause);
    changeCase(db, row, { state: 'ready' });
  }
}
