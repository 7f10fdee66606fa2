import type { ActionGroup, ActionItem, ChangeItem, ControlCenterData } from '#contract/home.ts';
import { nextAction, type StatusFacts } from '#domain/invoice-status.ts';
import type { CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { dayLength } from '../core/days.ts';
import { money } from '../invoices/records.ts';
import type { InvoiceRow } from '../invoices/store.ts';
import { findDespatchChanges } from './despatches.ts';

type Company = Pick<CompanyAccess, 'id' | 'region'>;

/** All invoices of a company that stand alike: what the domain says of one of them holds for all. */
type Standing = StatusFacts & { count: number; this_month: number };

/** `this_month` counts what the lists show that open from the home: those of companies abroad have lists of their own. */
export const readStandings = (db: Database, { id: companyId, region }: Company, today: string) =>
  db.all<Standing>(
    `SELECT sales_type, type, status, e_invoice_status, SUM(count) AS count,
       SUM(iif(invoice_date >= :month AND (:region = 'eu' OR
         iif(sales_type = 'sales', NOT is_foreign, currency = 'RSD')), count, 0)) AS this_month
     FROM invoice_days WHERE company_id = :companyId GROUP BY sales_type, type, status, e_invoice_status`,
    { companyId, region, month: `${today.slice(0, 7)}-01` }
  );

const deeds: ActionItem['next_action'][] = ['storno', 'send', 'decide'];
/** Of each deed, so that many new purchase invoices don't hide the one that was rejected. */
const shownOfDeed = 5;

export function findWaiting(db: Database, companyId: string, standings: Standing[]): ActionGroup {
  const found = deeds.map((deed) => {
    const meant = standings.filter((standing) => nextAction(standing) === deed);
    return {
      count: sumOf(meant, 'count'),
      items: newestOf(db, companyId, meant).map((row) => toActionItem(row, deed))
    };
  });
  return {
    key: 'invoices',
    label: 'Fakture',
    count: sumOf(found, 'count'),
    items: found.flatMap(({ items }) => items)
  };
}

/** Of each standing alone, since an index leads to its newest invoices. */
const newestOf = (db: Database, companyId: string, standings: Standing[]) =>
  standings
    .flatMap(({ sales_type: salesType, type, status, e_invoice_status: exchange }) =>
      db.all<InvoiceRow>(
        `SELECT * FROM invoices INDEXED BY invoices_by_standing
         WHERE company_id = :companyId AND sales_type = :salesType AND type = :type AND status = :status
           AND e_invoice_status = :exchange
         ORDER BY invoice_date DESC, id DESC LIMIT :limit`,
        { companyId, salesType, type, status, exchange, limit: shownOfDeed }
      )
    )
    .sort((a, b) => b.invoice_date.localeCompare(a.invoice_date) || b.id.localeCompare(a.id))
    .slice(0, shownOfDeed);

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

const sumOf = <Field extends string>(counted: Record<Field, number>[], field: Field) =>
  counted.reduce((sum, entry) => sum + entry[field], 0);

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
