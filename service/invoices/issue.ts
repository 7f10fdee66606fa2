import { InvoiceForm } from '#contract/invoices.ts';
import { isCorrectionNote, isProforma, numberingTypeOf } from '#domain/invoice-types.ts';
import type { InvoiceTotals } from '#domain/invoice-lines.ts';
import { toCents, type Amount } from '#domain/money.ts';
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
  returnAdvances,
  wantedAdvances,
  type Deduction
} from './advances.ts';
import { refuseIncomplete, type PreparedInvoice } from './prepare.ts';
import { findSeller } from './seller.ts';
import {
  addInvoice,
  changeStatus,
  columnsOf,
  linkCorrected,
  writeContents,
  type Cause,
  type InvoiceRow
} from './store.ts';

/** An invoice on its way into its company's books. */
export type Entry = {
  id: string;
  company: Pick<CompanyAccess, 'id' | 'region'>;
  prepared: PreparedInvoice;
  by: Cause;
  /** What lies in the books already and becomes the invoice. */
  draft?: InvoiceRow;
  exchange?: Awaited<ReturnType<typeof reachExchange>>;
};

/** Whether an invoice leaves the company's books: only for a buyer at home who is at the exchange himself. */
export function goesToExchange(db: Database, { region }: Entry['company'], form: InvoiceForm) {
  const staysHome = region !== 'rs' || form.is_foreign || form.type === 'f380' || isProforma(form.type);
  if (staysHome || form.client_type === 'individual') return false;
  return findParticipant(db, form.client_pib ?? '', form.client_jbkjs) !== undefined;
}

/** Issues an invoice: number, exchange, books and advances, all or nothing. */
export function issueInvoice(db: Database, entry: Entry) {
  const { id, company, prepared, by, draft } = entry;
  refuseIncomplete(prepared);
  const deductions = findDeductions(db, company.id, prepared);
  const data = complete(db, company.id, prepared, deductions);
  const corrected = findCorrected(db, company.id, prepared);
  const amounts = amountsOf(prepared.totals, data.invoice.applied_advances);

  const standing = goesToExchange(db, company, data.invoice)
    ? send(db, entry, { ...documentOf(data, deductions, corrected), ...amounts })
    : { status: 'not_sef' as const };
  const record = { ...columnsOf(data, amounts), ...standing };
  if (draft) {
    changeStatus(db, draft, record, by);
    writeContents(db, id, data);
  } else addInvoice(db, by, data, { id, company_id: company.id, sales_type: 'sales', ...record });

  if (prepared.type === '386') openAdvance(db, id, prepared.totals);
  for (const { advance, cents } of deductions) applyAdvance(db, id, advance.id, cents, by.at);
  linkCorrected(db, id, corrected, by.at);
  if (prepared.type === '381') returnAdvances(db, id, prepared.totals, corrected, by.at);
  linkAdvices(db, id, data.invoice.despatch_advices, by.at);
  if (prepared.isForeign) keepForeignBuyer(db, company.id, data.invoice);
}

/** The form with its number, and with what the invoice keeps as it is today. */
function complete(
  db: Database,
  companyId: string,
  { type, isForeign, invoice, items }: PreparedInvoice,
  deductions: Deduction[]
) {
  const number = takeNextNumber(db, companyId, numberingTypeOf(type, isForeign), invoice.invoice_date);
  const seller = findSeller(db, companyId, invoice.bank_account_id);
  const applied = deductions.map((deduction) => describeDeduction(db, deduction));
  return { invoice: { ...invoice, invoice_number: number, applied_advances: applied, seller }, items };
}

/** The buyer gets what stands on the invoice, not what the seller's form had noted beside it. */
function documentOf(
  { invoice, items }: ReturnType<typeof complete>,
  deductions: Deduction[],
  corrected: Corrected[]
) {
  const isPrinted = ([name]: [string, unknown]) => name in InvoiceForm.properties;
  return {
    invoice: Object.fromEntries(Object.entries(invoice).filter(isPrinted)) as InvoiceForm,
    items,
    seller: invoice.seller,
    advances: deductions.flatMap(({ advance: { e_invoice_id: id }, cents }) =>
      id ? [{ eInvoiceId: id, amount: cents }] : []
    ),
    corrects: corrected.flatMap(({ e_invoice_id: id }) => id ?? [])
  };
}

function send(db: Database, { id, by, exchange }: Entry, document: ExchangeDocument) {
  const eInvoiceId = submit(db, id, document, by.at, exchange);
  return {
    status: 'sent',
    e_invoice_id: eInvoiceId,
    // Without an id the exchange owes an answer, and its next news brings it.
    e_invoice_status: eInvoiceId ? 'New' : 'Sending'
  } as const;
}

/** What stays of an invoice once its advances are taken off, in cents. */
const amountsOf = (totals: InvoiceTotals, advances: readonly { total: Amount; price?: Amount }[]) => ({
  totalAmount: advances.reduce((rest, { price = 0 }) => rest - toCents(price), toCents(totals.total)),
  totalToPay: advances.reduce((rest, { total }) => rest - toCents(total), toCents(totals.total_to_pay))
});

/** Keeps an invoice for somebody else to approve. It has no number yet and takes nothing of advances. */
export function storeDraft(db: Database, { id, company, prepared, by }: Entry) {
  const data = { invoice: { ...prepared.invoice, invoice_number: '' }, items: prepared.items };
  const columns = columnsOf(data, amountsOf(prepared.totals, wantedAdvances(prepared)));
  addInvoice(db, by, data, { id, company_id: company.id, sales_type: 'sales', status: 'draft', ...columns });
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
  const amounts = amountsOf(totals, wantedAdvances(prepared));
  db.updateVersion('invoices', row.id, version, columnsOf(data, amounts));
  writeContents(db, row.id, data);
}

type Corrected = { id: string; invoice_number: string; e_invoice_id: number | null };

/** The company's own invoices that a credit or debit note names. Numbers typed by hand stay texts. */
function findCorrected(db: Database, companyId: string, { type, invoice }: PreparedInvoice): Corrected[] {
  if (!isCorrectionNote(type)) return [];
  return [...new Set(invoice.source_invoices?.map(({ id }) => id))].flatMap((id) => {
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

function linkAdvices(db: Database, invoiceId: string, advices: InvoiceForm['despatch_advices'], at: string) {
  for (const advice of new Map(advices?.map((advice) => [advice.id, advice])).values()) {
    db.insert('invoice_links', {
      invoice_id: invoiceId,
      link_type: 'despatch_advice',
      target_kind: advice.doc_kind,
      target_id: advice.id,
      target_number: advice.number ?? '',
      created_at: at
    });
  }
}
