/*
 * Lists a company's payable cases with their sums per currency, and reports whether the company is
 * ready to work with them. `listCases` builds one condition and uses it for the page, the sums and
 * the count, so that all three speak of the same cases. `readReadiness` counts the work that waits
 * and derives its checks from the cases, the partners and the last posting attempt. Amounts stay
 * in cents up to the answer, where `money` turns them into text.
 */
import type { ApCase, PayableState, PayablesReadiness } from '#contract/payables.ts';
import { fromCents, moneyText } from '#domain/money.ts';
import { parseDate } from '@internationalized/date';
import { Conditions } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { countExceptions } from './exceptions.ts';
import type { CaseRow } from './store.ts';
import { mineOnly, turnOf, type People } from './turns.ts';

type Listed = CaseRow & { exception_kind: ApCase['exception_kind'] };
/**
 * The subquery picks the first unresolved exception by line and then kind, the order in which the
 * case page lists them, and gives null where there is none.
 */
export const caseColumns = `ap_cases.*, (
  SELECT kind FROM ap_exceptions WHERE case_id = ap_cases.id AND resolved_at IS NULL ORDER BY line, kind LIMIT 1
) AS exception_kind`;

/**
 * The kind is shown in the two states that an exception stops. A case in `reversal` has an open
 * exception as well, but gets null here.
 */
export function toCase(db: Database, row: Listed, people: People): ApCase {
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
    ...turnOf(db, row, people)
  };
}

/** Nothing, where only the posting is still to be taken back. */
const owed = "iif(state = 'reversal', 0, amount)";
const money = (cents: number) => moneyText(fromCents(cents));

type Query = { state?: PayableState; mine?: boolean; q?: string; offset?: number; limit?: number };

export function listCases(db: Database, companyId: string, people: People, query: Query, now: string) {
  const { offset = 0, limit = 25 } = query;
  // `userId` is bound just for `mine`, where the condition of `mineOnly` may refer to it.
  const { sql: where, values } = new Conditions(query.mine ? { userId: people.userId ?? '' } : {})
    .add('company_id = ?', companyId)
    .add('state = ?', query.state)
    .add(mineOnly(people), query.mine)
    .addWords(query.q);
  const rows = db.all<Listed>(
    `SELECT ${caseColumns} FROM ap_cases WHERE ${where} ORDER BY place, id LIMIT :limit OFFSET :offset`,
    { ...values, limit, offset }
  );
  // One row per currency, over open cases only, while the page above includes closed ones. `soon`
  // is seven days ahead, counted in: on 2026-05-10 it is 2026-05-17. There is no lower bound, so
  // what is overdue counts as due soon too. Credit notes have negative amounts and lower both
  // sums.
  const sums = db.all<{ currency: string; open: number; due_soon: number; count: number }>(
    `SELECT currency, COUNT(*) AS count, SUM(${owed}) AS open,
       SUM(iif(due_date <> '' AND due_date <= :soon, ${owed}, 0)) AS due_soon
     FROM ap_cases WHERE ${where} AND is_open = 1 GROUP BY currency ORDER BY count DESC`,
    { ...values, soon: parseDate(dayOf(now)).add({ days: 7 }).toString() }
  );
  // The groups already hold the open cases, so at most the closed ones need a count of their own.
  const openCount = sums.reduce((sum, { count }) => sum + count, 0);
  // Whoever has a case to deal with has an open one.
  const total = query.mine
    ? openCount
    : openCount +
      db.one<{ count: number }>(
        `SELECT COUNT(*) AS count FROM ap_cases WHERE ${where} AND is_open = 0`,
        values
      )!.count;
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
  // `condition` becomes part of the SQL as it stands, so callers pass fixed text and bind their
  // values by name.
  const count = (condition: string, values = {}) =>
    db.one<{ count: number }>(
      `SELECT COUNT(*) AS count FROM ap_cases WHERE company_id = :companyId AND ${condition}`,
      {
        companyId,
        ...values
      }
    )!.count;
  // Closed cases are counted here too.
  const queue = count('1 = 1');
  const counts = {
    queue,
    exceptions: countExceptions(db, companyId),
    approvals: count("state = 'awaiting_approval'"),
    mine: count(mineOnly(people), { userId: people.userId ?? '' })
  };
  // Without a single case there is nothing to judge the setup by, so the checks stay null instead
  // of failing.
  if (!db.one('SELECT 1 FROM ap_cases WHERE company_id = :companyId', { companyId }))
    return { checks: null, counts };
  // Looks for one supplier of an open case who isn't among the company's partners; the first one
  // found is enough to fail the check.
  const stranger = db.one(
    `SELECT 1 FROM (SELECT DISTINCT supplier_pib FROM ap_cases WHERE company_id = :companyId AND is_open = 1)
     WHERE NOT EXISTS (SELECT 1 FROM partners WHERE company_id = :companyId AND pib = supplier_pib) LIMIT 1`,
    { companyId }
  );
  // Only the latest attempt counts. Without any attempt the check passes, and so it does after a
  // refusal such as `PERIOD_CLOSED`, since the system did answer.
  const last = db.one<{ attempt_error: string }>(
    `SELECT attempt_error FROM ap_postings CROSS JOIN ap_cases ON ap_cases.id = case_id
     WHERE company_id = :companyId AND attempted_at IS NOT NULL ORDER BY attempted_at DESC LIMIT 1`,
    { companyId }
  );
  return {
    checks: [
      { key: 'tax_number', is_ready: company.pib !== '' },
      { key: 'approver', is_ready: people.deciders.length > 0 },
      { key: 'suppliers', is_ready: !stranger },
      { key: 'accounting', is_ready: last?.attempt_error !== 'ACCOUNTING_UNAVAILABLE' }
    ],
    counts
  };
}
