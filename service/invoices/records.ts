import type {
  AdvanceSummary,
  DocumentLifecycle,
  Invoice,
  InvoiceDetail,
  InvoiceLink,
  StatusEvent
} from '#contract/invoices.ts';
import {
  isInvoiceCancelled,
  nextAction,
  type ExchangeStatus,
  type InvoiceStatus
} from '#domain/invoice-status.ts';
import { fromCents, moneyText } from '#domain/money.ts';
import type { Database } from '../core/database.ts';
import { sellerOf } from './seller.ts';
import { findInvoice, readContents, type InvoiceRow } from './store.ts';

export const money = (cents: number) => moneyText(fromCents(cents));

/** A relation with the invoices at both its ends. */
type LinkRow = {
  link_type: 'advance_applied' | 'corrects' | 'despatch_advice';
  invoice_id: string;
  target_kind: 'invoice' | 'DESPATCH' | 'RECEIPT';
  target_id: string;
  target_number: string;
  amount: number | null;
  from_number: string;
  from_date: string;
  from_currency: string;
  from_exchange: ExchangeStatus;
  from_status: InvoiceStatus;
  from_type: string;
  from_total: number;
  to_number: string | null;
  to_date: string | null;
};

type AdvanceRow = { invoice_id: string; amount: number; used: number };

/**
 * The invoices with all that their rows tell beside their own columns, read at once for all of them. Ids of dispatch
 * advices are the form's word: what they name here may be a stranger's invoice, so they lead to none.
 */
export function toInvoices(db: Database, rows: InvoiceRow[]): Invoice[] {
  const ids = JSON.stringify(rows.map(({ id }) => id));
  const links = db.all<LinkRow>(
    `SELECT link_type, invoice_id, target_kind, target_id, target_number, amount,
       origin.invoice_number AS from_number, origin.invoice_date AS from_date, origin.currency AS from_currency,
       origin.e_invoice_status AS from_exchange, origin.status AS from_status, origin.type AS from_type,
       origin.total_to_pay AS from_total, target.invoice_number AS to_number, target.invoice_date AS to_date
     FROM (SELECT id FROM invoice_links WHERE invoice_id IN (SELECT value FROM json_each(:ids))
           UNION SELECT id FROM invoice_links
           WHERE target_kind = 'invoice' AND target_id IN (SELECT value FROM json_each(:ids))) AS found
     JOIN invoice_links ON invoice_links.id = found.id
     JOIN invoices AS origin ON origin.id = invoice_links.invoice_id
     LEFT JOIN invoices AS target ON target_kind = 'invoice' AND target.id = target_id
     WHERE released_at IS NULL ORDER BY invoice_links.id`,
    { ids }
  );
  const advances = db.all<AdvanceRow>(
    'SELECT invoice_id, amount, used FROM advances WHERE invoice_id IN (SELECT value FROM json_each(:ids))',
    { ids }
  );
  const refusals = readRefusals(db, rows);
  return rows.map((row) => {
    const own = links.filter(
      (link) => link.invoice_id === row.id || (link.target_kind === 'invoice' && link.target_id === row.id)
    );
    const advance = advances.find(({ invoice_id: id }) => id === row.id);
    return {
      ...columnsToShow(row),
      avans_summary: summarise(row, own, advance),
      links: own.map((link) => toLink(row, link)),
      lifecycle: lifecycleOf(row, refusals.get(row.id))
    };
  });
}

export function readInvoice(db: Database, companyId: string, id: string): InvoiceDetail {
  const row = findInvoice(db, companyId, id);
  const [invoice] = toInvoices(db, [row]);
  const events = readHistory(db, id);
  const { invoice: form, ...rest } = readContents(db, id);
  const contents = { invoice: { ...form, seller: sellerOf(db, row, form) }, ...rest };
  return {
    ...invoice!,
    company_id: companyId,
    lifecycle: { ...invoice!.lifecycle, events },
    status_history: events,
    request_data: Buffer.from(JSON.stringify(contents), 'utf8').toString('base64')
  };
}

export const readHistory = (db: Database, id: string) =>
  db.all<StatusEvent>(
    `SELECT previous_status, new_status, event_at, created_at, user_name, reason
     FROM invoice_events WHERE invoice_id = :id ORDER BY event_at, id`,
    { id }
  );

function columnsToShow(row: InvoiceRow) {
  const {
    company_id: _company,
    client_jmbg: _jmbg,
    client_sort_name: _name,
    search_text: _text,
    last_step: _step,
    changed_at: _changedAt,
    prepaid: _prepaid,
    ...shown
  } = row;
  return {
    ...shown,
    is_foreign: Boolean(row.is_foreign),
    e_invoice_id: String(row.e_invoice_id ?? ''),
    total_amount: money(row.total_amount),
    total_to_pay: money(row.total_to_pay)
  };
}

export const isPending = (exchangeStatus: string) => exchangeStatus === 'New' || exchangeStatus === 'Sending';

function summarise(row: InvoiceRow, links: LinkRow[], advance?: AdvanceRow): AdvanceSummary | null {
  const uses = links.filter(({ link_type: type }) => type === 'advance_applied');
  if (!advance && uses.length === 0) return null;
  const taken = uses.reduce((sum, { amount }) => sum + (amount ?? 0), 0);
  return {
    is_advance: Boolean(advance),
    references: uses.map((link) => ({
      ...(advance
        ? { id: link.invoice_id, invoice_number: link.from_number, invoice_date: link.from_date }
        : { id: link.target_id, invoice_number: link.to_number ?? '', invoice_date: link.to_date ?? '' }),
      amount: money(link.amount ?? 0),
      currency: row.currency,
      pending: row.sales_type === 'sales' && isPending(link.from_exchange)
    })),
    applied_count: advance ? 0 : uses.length,
    applied_amount: money(advance ? advance.amount : taken),
    used_on_count: advance ? uses.length : 0,
    remaining_amount: money(advance ? advance.amount - advance.used : 0),
    currency: row.currency
  };
}

function toLink(row: InvoiceRow, link: LinkRow): InvoiceLink {
  const isOwn = link.invoice_id === row.id;
  if (link.link_type === 'corrects' && !isOwn) return toNote(link);
  return {
    link_type: link.link_type,
    doc_kind: isOwn ? link.target_kind : 'invoice',
    id: isOwn ? link.target_id : link.invoice_id,
    number: isOwn ? (link.to_number ?? link.target_number) : link.from_number,
    amount: link.amount === null ? null : money(link.amount),
    currency: link.from_currency
  };
}

/** What corrects an invoice, as that sees it. */
const toNote = (link: LinkRow): InvoiceLink => ({
  link_type: 'corrected_by',
  doc_kind: 'invoice',
  id: link.invoice_id,
  number: link.from_number,
  amount: money(link.from_type === '381' ? -link.from_total : link.from_total),
  currency: link.from_currency,
  is_valid:
    link.from_exchange !== 'Rejected' &&
    !isInvoiceCancelled({ status: link.from_status, e_invoice_status: link.from_exchange })
});

/** Why the buyer has rejected, for those of the rows that he has. */
function readRefusals(db: Database, rows: InvoiceRow[]) {
  const rejected = rows.filter((row) => row.e_invoice_status === 'Rejected').map(({ id }) => id);
  if (rejected.length === 0) return new Map<string, string>();
  const events = db.all<{ invoice_id: string; reason: string }>(
    `SELECT invoice_id, reason FROM invoice_events
     WHERE invoice_id IN (SELECT value FROM json_each(:ids)) AND new_status = 'Rejected' ORDER BY id`,
    { ids: JSON.stringify(rejected) }
  );
  return new Map(events.map(({ invoice_id: id, reason }) => [id, reason]));
}

function lifecycleOf(row: InvoiceRow, refusal = ''): DocumentLifecycle {
  const action = nextAction(row);
  const isLost = row.status === 'sent' && row.e_invoice_id === null;
  return {
    status_group: groupOf(row, action),
    next_action: action,
    blocking_reason: refusal,
    warnings: isLost ? ['Sistem e-faktura još nije potvrdio prijem fakture'] : [],
    events: []
  };
}

function groupOf(row: InvoiceRow, action: string): DocumentLifecycle['status_group'] {
  if (isInvoiceCancelled(row)) return 'cancelled';
  if (row.status === 'draft') return 'draft';
  if (action) return 'needs_action';
  return isPending(row.e_invoice_status) || ['Sent', 'Seen'].includes(row.e_invoice_status)
    ? 'in_progress'
    : 'done';
}
