import type { ApCase, PayableState, PayablesReadiness } from '#contract/payables.ts';
import { fromCents, moneyText } from '#domain/money.ts';
import { foldText } from '#domain/search-text.ts';
import { parseDate } from '@internationalized/date';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { membersOf } from '../notifications/receivers.ts';
import { countExceptions } from './exceptions.ts';
import type { CaseRow } from './store.ts';

/** Who may take the next steps of a company's cases, and who of them asks. */
export type People = { readers: Person[]; deciders: Person[]; userId?: string; mayDecide: boolean };
type Person = { id: string; name: string };

export function findPeople(
  db: Database,
  companyId: string,
  userId: string | undefined,
  mayDecide: boolean
): People {
  const named = (ids: string[]) =>
    ids.map((id) => ({ id, name: nameOf(db, id) })).sort((a, b) => (a.name < b.name ? -1 : 1));
  return {
    readers: named(membersOf(db, companyId, { mayDo: ['ap-cases-read'] })),
    deciders: named(membersOf(db, companyId, { mayDo: ['ap-approvals-decide'] })),
    userId,
    mayDecide
  };
}

const nameOf = (db: Database, id: string) =>
  db.one<{ name: string }>("SELECT trim(first_name || ' ' || last_name) AS name FROM users WHERE id = :id", {
    id
  })?.name ?? '';

const waitForReaders: PayableState[] = ['exception', 'ready', 'posting_failed'];

/** The one who has taken it; without one everybody who may, but only where that names somebody. */
function waitsFor(db: Database, row: CaseRow, { readers, deciders }: People): Person[] {
  if (row.state === 'awaiting_approval') return deciders;
  if (!waitForReaders.includes(row.state)) return [];
  if (row.assignee_id) return [{ id: row.assignee_id, name: nameOf(db, row.assignee_id) }];
  return readers.length === 1 ? readers : [];
}

/** The same as a condition, for lists. */
function mineOnly({ readers, userId = '', mayDecide }: People) {
  const isOnlyReader = readers.length === 1 && readers[0]!.id === userId;
  const taken = isOnlyReader ? 'coalesce(assignee_id, :userId)' : 'assignee_id';
  const own = `state IN ('exception', 'ready', 'posting_failed') AND ${taken} = :userId`;
  return mayDecide ? `(${own} OR state = 'awaiting_approval')` : `(${own})`;
}

type Listed = CaseRow & { exception_kind: ApCase['exception_kind'] };
export const caseColumns = `ap_cases.*, (
  SELECT kind FROM ap_exceptions WHERE case_id = ap_cases.id AND resolved_at IS NULL ORDER BY line, kind LIMIT 1
) AS exception_kind`;

export function toCase(db: Database, row: Listed, people: People): ApCase {
  const waiting = waitsFor(db, row, people);
  return {
    id: row.id,
    version: row.version,
    state: row.state,
    invoice_id: row.invoice_id,
    invoice_number: row.invoice_number,
    supplier_name: row.supplier_name,
    supplier_pib: row.supplier_pib,
    due_date: row.due_date,
    amount: money(row.amount),
    currency: row.currency,
    exception_kind: ['exception', 'posting_failed'].includes(row.state) ? row.exception_kind : null,
    waits_for: waiting.map(({ name }) => name),
    waits_for_me:
      waiting.some(({ id }) => id === people.userId) ||
      (row.state === 'awaiting_approval' && people.mayDecide)
  };
}

const money = (cents: number) => moneyText(fromCents(cents));

type Query = { state?: PayableState; mine?: boolean; q?: string; offset?: number; limit?: number };

export function listCases(db: Database, companyId: string, people: People, query: Query, now: string) {
  const { offset = 0, limit = 25 } = query;
  const conditions = ['company_id = :companyId'];
  const values: Record<string, string | undefined> = { companyId };
  if (query.state) {
    conditions.push('state = :state');
    values.state = query.state;
  }
  if (query.mine) {
    conditions.push(mineOnly(people));
    values.userId = people.userId;
  }
  for (const [place, word] of foldText(query.q ?? '')
    .split(/\s+/)
    .filter(Boolean)
    .entries()) {
    conditions.push(`instr(search_text, :word${place}) > 0`);
    values[`word${place}`] = word;
  }
  const where = conditions.join(' AND ');
  const rows = db.all<Listed>(
    `SELECT ${caseColumns} FROM ap_cases WHERE ${where} ORDER BY place, id LIMIT :limit OFFSET :offset`,
    { ...values, limit, offset }
  );
  const { total } = db.one<{ total: number }>(
    `SELECT COUNT(*) AS total FROM ap_cases WHERE ${where}`,
    values
  )!;
  const sums = db.all<{ currency: string; open: number; due_soon: number }>(
    `SELECT currency, SUM(amount) AS open, SUM(iif(due_date <= :soon, amount, 0)) AS due_soon
     FROM ap_cases WHERE ${where} AND is_open = 1 GROUP BY currency ORDER BY COUNT(*) DESC`,
    { ...values, soon: parseDate(dayOf(now)).add({ days: 7 }).toString() }
  );
  return {
    items: rows.map((row) => toCase(db, row, people)),
    next: offset + rows.length < total ? offset + rows.length : null,
    total,
    sums: sums.map(({ currency, open, due_soon: soon }) => ({
      currency,
      open: money(open),
      due_soon: money(soon)
    }))
  };
}

export function readReadiness(
  db: Database,
  company: { id: string; pib: string },
  people: People
): PayablesReadiness {
  const { id: companyId } = company;
  const count = (condition: string, values = {}) =>
    db.one<{ count: number }>(
      `SELECT COUNT(*) AS count FROM ap_cases WHERE company_id = :companyId AND ${condition}`,
      {
        companyId,
        ...values
      }
    )!.count;
  const queue = count('1 = 1');
  const counts = {
    queue,
    exceptions: countExceptions(db, companyId),
    approvals: count("state = 'awaiting_approval'"),
    mine: count(mineOnly(people), { userId: people.userId ?? '' })
  };
  if (!db.one('SELECT 1 FROM ap_cases WHERE company_id = :companyId', { companyId }))
    return { checks: null, counts };
  const strangers = count(
    `is_open = 1 AND supplier_pib NOT IN (SELECT pib FROM partners WHERE company_id = :companyId)`
  );
  const last = db.one<{ attempt_error: string }>(
    `SELECT attempt_error FROM ap_postings JOIN ap_cases ON ap_cases.id = case_id
     WHERE company_id = :companyId AND attempted_at IS NOT NULL ORDER BY attempted_at DESC LIMIT 1`,
    { companyId }
  );
  return {
    checks: [
      { key: 'tax_number', is_ready: company.pib !== '' },
      { key: 'approver', is_ready: people.deciders.length > 0 },
      { key: 'suppliers', is_ready: strangers === 0 },
      { key: 'accounting', is_ready: last?.attempt_error !== 'ACCOUNTING_UNAVAILABLE' }
    ],
    counts
  };
}
