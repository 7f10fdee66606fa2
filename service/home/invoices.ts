import type { ActionGroup, ActionItem, ChangeItem, ControlCenterData } from '#contract/home.ts';
import { daysOverdue, isCancelled, nextAction, type StatusFacts } from '#domain/invoice-status.ts';
import { isProforma } from '#domain/invoice-types.ts';
import type { Database } from '../core/database.ts';
import { dayLength } from '../core/days.ts';
import { money } from '../invoices/records.ts';
import type { InvoiceRow } from '../invoices/store.ts';

/** All invoices of a company that stand alike: what the domain says of one of them holds for all. */
type Standing = StatusFacts & { count: number; this_month: number; past_due: number };

export const readStandings = (db: Database, companyId: string, today: string) =>
  db.all<Standing>(
    `SELECT sales_type, type, status, e_invoice_status, COUNT(*) AS count,
       SUM(invoice_date >= :month) AS this_month,
       SUM(invoice_due_date <> '' AND invoice_due_date < :today AND paid_at IS NULL) AS past_due
     FROM invoices WHERE company_id = :companyId GROUP BY sales_type, type, status, e_invoice_status`,
    { companyId, today, month: `${today.slice(0, 7)}-01` }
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

function newestOf(db: Database, companyId: string, [first, ...others]: Standing[]) {
  if (!first) return [];
  const stands = ({ type, status, e_invoice_status: exchange }: Standing) => `${type} ${status} ${exchange}`;
  return db.all<InvoiceRow>(
    `SELECT * FROM invoices
     WHERE company_id = :companyId AND sales_type = :salesType
       AND type || ' ' || status || ' ' || e_invoice_status IN (SELECT value FROM json_each(:standings))
     ORDER BY invoice_date DESC, id DESC LIMIT :limit`,
    {
      companyId,
      // A deed belongs to one side: nobody sends or cancels what he has received.
      salesType: first.sales_type,
      standings: JSON.stringify([first, ...others].map(stands)),
      limit: shownOfDeed
    }
  );
}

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

export function countInvoices(standings: Standing[], today: string): ControlCenterData['statistics'] {
  const canBeLate = (standing: Standing) =>
    daysOverdue({ ...standing, invoice_due_date: '2000-01-01', paid_at: null }, today) > 0;
  const isIssued = (standing: Standing) =>
    standing.status !== 'draft' && !isProforma(standing.type) && !isCancelled(standing);
  const late = standings.filter(canBeLate);
  const valid = standings.filter(isIssued);
  return [
    { key: 'late_sales', count: sumOf(side(late, 'sales'), 'past_due') },
    { key: 'late_purchases', count: sumOf(side(late, 'purchase'), 'past_due') },
    { key: 'issued', count: sumOf(side(valid, 'sales'), 'this_month') },
    { key: 'received', count: sumOf(side(valid, 'purchase'), 'this_month') }
  ];
}

const side = (standings: Standing[], salesType: Standing['sales_type']) =>
  standings.filter((standing) => standing.sales_type === salesType);

const sumOf = <Field extends string>(counted: Record<Field, number>[], field: Field) =>
  counted.reduce((sum, entry) => sum + entry[field], 0);

const recentDays = 30;
const shownChanges = 8;

/**
 * The last step of each invoice that has changed of late, newest first. The join goes from the steps to their
 * invoices: there are few recent steps, and a company may have very many invoices.
 */
export function findChanges(db: Database, companyId: string, now: string): ChangeItem[] {
  return db.all<ChangeItem>(
    `SELECT invoices.id, 'invoice' AS kind, sales_type AS direction, invoice_number AS number,
       client_firm_name AS partner_name, new_status AS status, event_at AS changed_at, user_name
     FROM invoice_events AS step CROSS JOIN invoices ON invoices.id = invoice_id
     WHERE company_id = :companyId AND event_at >= :since
       AND NOT EXISTS (SELECT 1 FROM invoice_events WHERE invoice_id = step.invoice_id AND id > step.id)
     ORDER BY event_at DESC, step.id DESC LIMIT :limit`,
    {
      companyId,
      since: new Date(Date.parse(now) - recentDays * dayLength).toISOString(),
      limit: shownChanges
    }
  );
}
