import { v7 as newId } from 'uuid';
import type { InvoiceDraftData, InvoiceForm } from '#contract/invoices.ts';
import { prepaidOf, splitPrepaid } from '#domain/advances.ts';
import type { StatedTotals } from '#domain/invoice-lines.ts';
import { shownStatus, type ExchangeStatus, type InvoiceStatus } from '#domain/invoice-status.ts';
import { invoiceTypeOf, type InvoiceType } from '#domain/invoice-types.ts';
import { toCents } from '#domain/money.ts';
import { foldText } from '#domain/search-text.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { notFound } from '../core/refusal.ts';

export type InvoiceRow = {
  id: string;
  company_id: string;
  sales_type: 'sales' | 'purchase';
  type: InvoiceType;
  is_foreign: number;
  status: InvoiceStatus;
  e_invoice_id: number | null;
  e_invoice_status: ExchangeStatus;
  invoice_number: string;
  invoice_date: string;
  promet_date: string;
  invoice_due_date: string;
  client_firm_name: string;
  /** Names with č, ć, š, ž and đ stand among the others. */
  client_sort_name: string;
  client_pib: string;
  client_mb: string;
  client_jmbg: string;
  client_country: string;
  total_amount: number;
  total_to_pay: number;
  prepaid: number;
  currency: string;
  storno_number: string;
  expense_category: string;
  created_by: string;
  created_at: string;
  search_text: string;
  /** The newest step of its history, and when that was. */
  last_step: number;
  changed_at: string;
  version: number;
};

/** The company on the other side of an invoice. */
type Party = Pick<
  InvoiceRow,
  'client_firm_name' | 'client_pib' | 'client_mb' | 'client_jmbg' | 'client_country'
>;

export function findInvoice(db: Database, companyId: string, id: string) {
  const row = db.one<InvoiceRow>('SELECT * FROM invoices WHERE id = :id AND company_id = :companyId', {
    id,
    companyId
  });
  if (!row) throw notFound('This invoice');
  return row;
}

export function readContents(db: Database, id: string) {
  const row = db.one<{ request_data: string }>(
    'SELECT request_data FROM invoice_contents WHERE invoice_id = :id',
    { id }
  );
  return JSON.parse(row!.request_data) as InvoiceDraftData;
}

type Taken = NonNullable<InvoiceForm['applied_advances']>;

/**
 * What stays of an invoice by its own word once that is taken off which was paid before, in cents. Of known advances the
 * net sum is known, too.
 */
export function amountsOfStated(stated: StatedTotals, known: Taken = []) {
  const paid = [...known, ...splitPrepaid(stated, known)];
  return {
    totalAmount: paid.reduce((rest, { price = 0 }) => rest - toCents(price), toCents(stated.total)),
    totalToPay: toCents(stated.payable)
  };
}

/** The columns that follow from what is written in an invoice. */
export function columnsOf(
  { invoice, stated }: InvoiceDraftData,
  amounts: { totalAmount: number; totalToPay: number },
  party = buyerOf(invoice)
) {
  const { invoice_number: number = '' } = invoice;
  return {
    type: invoiceTypeOf(invoice.type),
    is_foreign: Number(invoice.is_foreign ?? false),
    invoice_number: number,
    invoice_date: invoice.invoice_date,
    promet_date: invoice.promet_date ?? '',
    invoice_due_date: invoice.invoice_due_date ?? '',
    ...party,
    client_sort_name: foldText(party.client_firm_name),
    total_amount: amounts.totalAmount,
    total_to_pay: amounts.totalToPay,
    prepaid: toCents(prepaidOf(stated, invoice.applied_advances)),
    currency: invoice.currency,
    search_text: foldText(`${number} ${party.client_firm_name} ${party.client_pib}`)
  };
}

const buyerOf = (invoice: InvoiceForm): Party => ({
  client_firm_name: invoice.client_firm_name.trim(),
  client_pib: invoice.client_pib ?? '',
  client_mb: invoice.client_mb ?? '',
  client_jmbg: invoice.client_jmbg ?? '',
  client_country: invoice.client_country ?? ''
});

/** Whatever was signed before no longer says what the invoice says. */
export function writeContents(db: Database, id: string, data: InvoiceDraftData) {
  forgetSignedCopy(db, id);
  db.run('INSERT OR REPLACE INTO invoice_contents (invoice_id, request_data) VALUES (:id, :data)', {
    id,
    data: JSON.stringify(data)
  });
}

type AttachedFile = {
  name: string;
  type: string;
  size: number;
  hash: string;
  signed_version?: number;
  is_source?: 1;
};

/** A stored file that belongs to an invoice. Answers its id. */
export function attachFile(
  db: Database,
  { id: invoiceId, company_id }: { id: string; company_id: string },
  file: AttachedFile
) {
  const id = newId();
  db.insert('invoice_attachments', { id, invoice_id: invoiceId, company_id, ...file });
  return id;
}

/** The document that the invoice came as, past the exchange. */
export const findSource = (db: Database, id: string) =>
  db.one<{ type: string; hash: string }>(
    'SELECT type, hash FROM invoice_attachments WHERE invoice_id = :id AND is_source',
    { id }
  );

export function forgetSignedCopy(db: Database, id: string) {
  const signedCopies = 'FROM invoice_attachments WHERE invoice_id = :id AND signed_version IS NOT NULL';
  for (const { hash } of db.all<{ hash: string }>(`SELECT hash ${signedCopies}`, { id })) {
    emit(db, 'file.dropped', { hash });
  }
  db.run(`DELETE ${signedCopies}`, { id });
}

/** When and why an invoice came to another status, and who did it; nobody where the other side did. */
export type Cause = { at: string; userName?: string; reason?: string };

/** Puts a new invoice into the company's books. */
export function addInvoice(
  db: Database,
  cause: Cause,
  data: InvoiceDraftData,
  row: Pick<InvoiceRow, 'id' | 'company_id' | 'sales_type' | 'status'> & Partial<InvoiceRow>
) {
  db.insert('invoices', { ...row, created_by: cause.userName ?? '', created_at: cause.at });
  writeContents(db, row.id, data);
  recordStep(db, row.id, '', row.e_invoice_status || row.status, cause);
}

/** Brings an invoice to another status and keeps the step in its history. */
export function changeStatus(
  db: Database,
  invoice: Pick<InvoiceRow, 'id' | 'company_id' | 'version' | 'status' | 'e_invoice_status'>,
  changes: Partial<InvoiceRow>,
  cause: Cause
) {
  db.updateVersion('invoices', invoice.id, invoice.version, changes);
  const from = shownStatus(invoice);
  const to = shownStatus({ ...invoice, ...changes });
  recordStep(db, invoice.id, from, to, cause);
  if (from === to) return;
  emit(db, 'invoice.status-changed', { companyId: invoice.company_id, invoiceId: invoice.id, from, to });
}

function recordStep(
  db: Database,
  invoiceId: string,
  previous: string,
  next: string,
  { at, userName = '', reason = '' }: Cause
) {
  if (previous === next && !reason) return;
  db.insert('invoice_events', {
    invoice_id: invoiceId,
    previous_status: previous,
    new_status: next,
    event_at: at,
    created_at: at,
    user_name: userName,
    reason
  });
}

/** Says of a credit or debit note which invoices it corrects. */
export function linkCorrected(
  db: Database,
  noteId: string,
  corrected: Pick<InvoiceRow, 'id' | 'invoice_number'>[],
  at: string
) {
  for (const { id, invoice_number: number } of corrected) {
    db.insert('invoice_links', {
      invoice_id: noteId,
      link_type: 'corrects',
      target_kind: 'invoice',
      target_id: id,
      target_number: number,
      created_at: at
    });
  }
}
