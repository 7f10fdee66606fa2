import type { ActionGroup, ActionItem, ChangeItem, ControlCenterData } from '#contract/home.ts';
import { nextAction, type StatusFacts } from '#domain/invoice-status.ts';
import type { CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { dayLength } from '../core/days.ts';
import { money } from '../invoices/records.ts';
import type { InvoiceRow } from '../invoices/store.ts';
import { findDespatchChanges } from './despatches.ts';
import { othersThan, sumOf } from './waiting.ts';

type Company = Pick<CompanyAccess, 'id' | 'region'>;

/** All invoices of a company that stand alike: what the domain says of one of them holds for all. */
type Standing = StatusFacts & { is_abroad: number; count: number; this_month: number };

/** Serbian companies have lists of their own for what they do with companies abroad. */
const isAbroadSql = "(:region <> 'eu' AND iif(sales_type = 'sales', is_foreign, currency <> 'RSD'))";

/** `this_month` counts what the lists show that open from the home. */
export const readStandings = (db: Database, { id: companyId, region }: Company, today: string) =>
  db.all<Standing>(
    `SELECT sales_type, type, status, e_invoice_status, ${isAbroadSql} AS is_abroad, SUM(count) AS count,
       SUM(iif(invoice_date >= :month AND NOT ${isAbroadSql}, count, 0)) AS this_month
     FROM invoice_days WHERE company_id = :companyId
     GROUP BY sales_type, type, status, e_invoice_status, is_abroad`,
    { companyId, region, month: `${today.slice(0, 7)}-01` }
  );

const deeds = ['storno', 'send', 'decide'] as const;
/** Of each deed, so that many new purchase invoices don't hide the one that was rejected. */
const shownOfDeed = 5;

export function findWaiting(db: Database, company: Company, standings: Standing[]): ActionGroup {
  const found = deeds.map((deed) => {
    const meant = standings.filter((standing) => nextAction(standing) === deed);
    const rows = newestOf(db, company, meant);
    return {
      count: sumOf(meant, 'count'),
      items: rows.map((row) => toActionItem(row, deed)),
      others: othersThan(rows.map(listOf), meant, listOf).map((others) => ({ ...others, next_action: deed }))
    };
  });
  return {
    key: 'invoices',
    label: 'Fakture',
    count: sumOf(found, 'count'),
    items: found.flatMap(({ items }) => items),
    others: found.flatMap(({ others }) => others)
  };
}

const listOf = ({ sales_type: side, is_abroad: isAbroad }: Pick<Standing, 'sales_type' | 'is_abroad'>) =>
  `${side === 'sales' ? 'sales' : 'purchases'}${isAbroad ? '_abroad' : ''}` as const;

/** Of each standing alone, since an index leads to its newest invoices. */
const newestOf = (db: Database, { id: companyId, region }: Company, standings: Standing[]) =>
  standings
    .filter((one, place) => standings.findIndex((other) => standsAlike(one, other)) === place)
    .flatMap(({ sales_type: salesType, type, status, e_invoice_status: exchange }) =>
      db.all<InvoiceRow & { is_abroad: number }>(
        `SELECT *, ${isAbroadSql} AS is_abroad FROM invoices INDEXED BY invoices_by_standing
         WHERE company_id = :companyId AND sales_type = :salesType AND type = :type AND status = :status
           AND e_invoice_status = :exchange
         ORDER BY invoice_date DESC, id DESC LIMIT :limit`,
        { companyId, region, salesType, type, status, exchange, limit: shownOfDeed }
      )
    )
    .sort((a, b) => b.invoice_date.localeCompare(a.invoice_date) || b.id.localeCompare(a.id))
    .slice(0, shownOfDeed);

/** But for where the other company is. */
const standsAlike = (one: StatusFacts, other: StatusFacts) =>
  one.sales_type === other.sales_type &&
  one.type === other.type &&
  one.status === other.status &&
  one.e_invoice_status === other.e_invoice_status;

const toActionItem = (row: InvoiceRow, deed: ActionItem['next_action']): ActionItem => ({
  id: row.id,
  document_id: row.id,
  kind: 'invoice',
  direction: row.sales_type,
  number: row.invoice_number,
  partner_name: row.client_firm_name,
  next_action: deed,
  date: row.invoice_date,
  amount: money(row.total_to_pay),
  currency: row.currency
});

/** Drafts, and what the company has cancelled itself, weren't issued. */
export const countInvoices = (standings: Standing[]): ControlCenterData['statistics'] => [
  { key: 'issued', count: sumOf(inBooks(standings, ['sent', 'not_sef']), 'this_month') },
  { key: 'received', count: sumOf(inBooks(standings, ['received']), 'this_month') }
];

const inBooks = (standings: Standing[], statuses: Standing['status'][]) =>
  standings.filter(({ status }) => statuses.includes(status));

const recentDays = 30;
const shownChanges = 8;

/** The last step of each document that has changed of late, newest first. */
export function findChanges(db: Database, companyId: string, now: string): ChangeItem[] {
  const since = new Date(Date.parse(now) - recentDays * dayLength).toISOString();
  return [
    ...findInvoiceChanges(db, companyId, since),
    ...findDespatchChanges(db, companyId, since, shownChanges)
  ]
    .sort((a, b) => b.changed_at.localeCompare(a.changed_at))
    .slice(0, shownChanges);
}

const findInvoiceChanges = (db: Database, companyId: string, since: string) =>
  db.all<ChangeItem>(
    `SELECT invoices.id, 'invoice' AS kind, sales_type AS direction, invoice_number AS number,
       client_firm_name AS partner_name, new_status AS status, event_at AS changed_at, user_name
     FROM invoices INDEXED BY invoices_by_change JOIN invoice_events AS step ON step.id = last_step
     WHERE company_id = :companyId AND invoices.changed_at >= :since
     ORDER BY invoices.changed_at DESC, last_step DESC LIMIT :limit`,
    { companyId, since, limit: shownChanges }
  );
