import { InvoiceForm } from '#contract/invoices.ts';
import { isCorrectionNote, isProforma, numberingTypeOf } from '#domain/invoice-types.ts';
import { toCents } from '#domain/money.ts';
import type { CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';
import { submit, type ExchangeDocument, type reachExchange } from '../exchange/exchange.ts';
import { takeNextNumber } from '../numbering/numbers.ts';
import { keepForeignBuyer } from '../partners/partners.ts';
import { findParticipant } from '../reference/participants.ts';
import {
  applyAdvance,
  describeDeduction,
  findDeductions,
  openAdvance,
  sumOf,
  type Deduction
} from './advances.ts';
import { refuseIncomplete, type PreparedInvoice } from './prepare.ts';
import { findSeller } from './seller.ts';
import { buyerOf, columnsOf, recordStep, writeContents, type InvoiceRow } from './store.ts';

type Company = Pick<CompanyAccess, 'id' | 'region'>;
export type Author = { name: string; at: string };

/** Whether an invoice leaves the company's books: only for a buyer at home who is at the exchange himself. */
export function goesToExchange(db: Database, { region }: Company, form: InvoiceForm) {
  const staysHome = region !== 'rs' || form.is_foreign || form.type === 'f380' || isProforma(form.type);
  if (staysHome || form.client_type === 'individual') return false;
  return findParticipant(db, form.client_pib ?? '', form.client_jbkjs) !== undefined;
}

/**
 * Issues an invoice: number, books, advances and exchange, all or nothing. `isDraft` says that the invoice
 * already lies in the books as one.
 */
export function issueInvoice(
  db: Database,
  company: Company,
  id: string,
  prepared: PreparedInvoice,
  author: Author,
  {
    isDraft = false,
    exchange
  }: { isDraft?: boolean; exchange?: Awaited<ReturnType<typeof reachExchange>> } = {}
) {
  refuseIncomplete(prepared);
  const { type, isForeign, totals } = prepared;
  const deductions = findDeductions(db, company.id, prepared);
  const applied = deductions.map(describeDeduction);
  const form = {
    ...prepared.invoice,
    invoice_number: takeNextNumber(
      db,
      company.id,
      numberingTypeOf(type, isForeign),
      prepared.invoice.invoice_date
    ),
    applied_advances: applied
  };
  const data = { invoice: form, items: prepared.items };
  const amounts = {
    totalAmount: applied.reduce((rest, { price }) => rest - toCents(price), toCents(totals.total)),
    totalToPay: toCents(totals.total_to_pay) - sumOf(deductions)
  };
  const corrected = findCorrected(db, company.id, prepared);

  const isSent = goesToExchange(db, company, form);
  const eInvoiceId = isSent
    ? submit(
        db,
        id,
        {
          invoice: withoutNotes(form),
          items: data.items,
          ...amounts,
          seller: findSeller(db, company.id, form.bank_account_id),
          advances: exchangeIdsOf(deductions),
          corrects: corrected.flatMap(({ e_invoice_id: id }) => id ?? [])
        },
        author.at,
        exchange
      )
    : undefined;

  const record = {
    ...columnsOf(data, buyerOf(data), amounts),
    status: isSent ? 'sent' : 'not_sef',
    e_invoice_id: eInvoiceId,
    // Without an id the exchange owes an answer, and its next news brings it.
    e_invoice_status: !isSent ? '' : eInvoiceId ? 'New' : 'Sending'
  };
  if (isDraft) rewriteRow(db, id, record);
  else insertOwn(db, company.id, id, record, author);
  writeContents(db, id, data);
  recordStep(db, id, isDraft ? 'draft' : '', record.e_invoice_status || record.status, {
    at: author.at,
    userName: author.name
  });

  if (type === '386') openAdvance(db, id, totals);
  for (const { advance, cents } of deductions) applyAdvance(db, id, advance.id, cents, author.at);
  linkDocuments(db, id, form, corrected, author.at);
  if (isForeign) keepForeignBuyer(db, company.id, form);
}

/** Keeps an invoice for somebody else to approve. It has no number yet and takes nothing of advances. */
export function storeDraft(
  db: Database,
  company: Company,
  id: string,
  { invoice, items, totals }: PreparedInvoice,
  author: Author
) {
  const data = { invoice: { ...invoice, invoice_number: '' }, items };
  const amounts = { totalAmount: toCents(totals.total), totalToPay: toCents(totals.total_to_pay) };
  insertOwn(db, company.id, id, { ...columnsOf(data, buyerOf(data), amounts), status: 'draft' }, author);
  writeContents(db, id, data);
  recordStep(db, id, '', 'draft', { at: author.at, userName: author.name });
}

/** Changes what stands in a draft, or in a proforma, which keeps its number. */
export function rewriteInvoice(db: Database, row: InvoiceRow, prepared: PreparedInvoice, version: number) {
  const { invoice, items, totals } = prepared;
  if (row.status !== 'draft') {
    refuseIncomplete(prepared);
    if (prepared.type !== row.type || prepared.isForeign !== Boolean(row.is_foreign)) {
      throw new Refusal(422, 'INVOICE_TYPE_FIXED', 'A numbered document can not become one of another kind');
    }
  }
  const data = { invoice: { ...invoice, invoice_number: row.invoice_number }, items };
  const amounts = { totalAmount: toCents(totals.total), totalToPay: toCents(totals.total_to_pay) };
  db.updateVersion('invoices', row.id, version, columnsOf(data, buyerOf(data), amounts));
  writeContents(db, row.id, data);
}

function rewriteRow(db: Database, id: string, record: Parameters<Database['update']>[2]) {
  db.update('invoices', id, record);
  db.run('UPDATE invoices SET version = version + 1 WHERE id = :id', { id });
}

function insertOwn(
  db: Database,
  companyId: string,
  id: string,
  record: Parameters<Database['insert']>[1],
  author: Author
) {
  db.insert('invoices', {
    id,
    company_id: companyId,
    sales_type: 'sales',
    ...record,
    created_by: author.name,
    created_at: author.at
  });
}

/** The buyer gets what stands on the invoice, not what the seller's form had noted beside it. */
const withoutNotes = (form: InvoiceForm) =>
  Object.fromEntries(Object.entries(form).filter(([name]) => name in InvoiceForm.properties)) as InvoiceForm;

const exchangeIdsOf = (deductions: Deduction[]): ExchangeDocument['advances'] =>
  deductions.flatMap(({ advance, cents }) =>
    advance.e_invoice_id ? [{ eInvoiceId: advance.e_invoice_id, amount: cents }] : []
  );

type Corrected = { id: string; invoice_number: string; e_invoice_id: number | null };

/** The company's own invoices that a credit or debit note names. Numbers typed by hand stay texts. */
function findCorrected(db: Database, companyId: string, { type, invoice }: PreparedInvoice): Corrected[] {
  if (!isCorrectionNote(type)) return [];
  return (invoice.source_invoices ?? []).flatMap(({ id }) => {
    if (!id) return [];
    const source = db.one<Corrected>(
      `SELECT id, invoice_number, e_invoice_id FROM invoices
       WHERE id = :id AND company_id = :companyId AND sales_type = 'sales'`,
      { id, companyId }
    );
    if (!source) throw new Refusal(422, 'SOURCE_INVOICE_UNKNOWN', 'The corrected invoice does not exist');
    return [source];
  });
}

function linkDocuments(db: Database, id: string, form: InvoiceForm, corrected: Corrected[], at: string) {
  const links = [
    ...corrected.map((source) => ({
      link_type: 'corrects',
      target_kind: 'invoice',
      target_id: source.id,
      target_number: source.invoice_number
    })),
    ...(form.despatch_advices ?? []).map((advice) => ({
      link_type: 'despatch_advice',
      target_kind: advice.doc_kind,
      target_id: advice.id,
      target_number: advice.number ?? ''
    }))
  ];
  for (const link of links) db.insert('invoice_links', { invoice_id: id, ...link, created_at: at });
}
