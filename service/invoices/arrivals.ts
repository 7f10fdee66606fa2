import { v7 as newId } from 'uuid';
import { computeTotals } from '#domain/invoice-lines.ts';
import type { ExchangeStatus } from '#domain/invoice-status.ts';
import type { Database } from '../core/database.ts';
import { during, emit } from '../core/events.ts';
import { startClock } from '../exchange/clock.ts';
import { readDocument, type ExchangeInvoice, type Move } from '../exchange/exchange.ts';
import { applyAdvance, openAdvance, releaseAdvances } from './advances.ts';
import type { InvoiceNews } from './events.ts';
import { expenseCategoryOf } from './expense-category.ts';
import { addInvoice, changeStatus, columnsOf, linkCorrected, type InvoiceRow } from './store.ts';

during('invoice.issued', startClock);
during('exchange.moved', (db, move) => {
  for (const { name, data } of passOn(db, move)) emit(db, name, data);
});

/**
 * Brings news of the exchange into the books of both companies, where they are kept here: the seller learns what has
 * become of his invoice, the buyer gets it. Answers what the companies' people should hear.
 */
export function passOn(db: Database, move: Move): InvoiceNews[] {
  const news: InvoiceNews[] = [];
  const sold = db.one<InvoiceRow>(
    `SELECT * FROM invoices WHERE (id = :requestId OR e_invoice_id = :id) AND sales_type = 'sales'`,
    { requestId: move.request_id, id: move.id }
  );
  if (sold) news.push(...followExchange(db, sold, move));

  if (move.status === 'Sent') {
    for (const company of localCompanies(db, move.buyer_pib)) {
      const invoiceId = receive(db, company.id, move);
      if (invoiceId) news.push({ name: 'invoice.received', data: { companyId: company.id, invoiceId } });
    }
    return news;
  }
  const received = db.all<InvoiceRow>(
    `SELECT * FROM invoices WHERE e_invoice_id = :id AND sales_type = 'purchase'`,
    { id: move.id }
  );
  return [...news, ...received.flatMap((invoice) => followExchange(db, invoice, move))];
}

/**
 * The record takes over the exchange's word, and its id where the answer with that had been lost.
 * Answers what is news to the company's people.
 */
export function followExchange(
  db: Database,
  invoice: InvoiceRow,
  { id, status, reason, changed_at: at }: Pick<Move, 'id' | 'status' | 'reason' | 'changed_at'>
): InvoiceNews[] {
  if (invoice.e_invoice_status === status && invoice.e_invoice_id === id) return [];
  const isCancelled = status === 'Storno';
  if (isCancelled) releaseAdvances(db, invoice.id, at);
  changeStatus(
    db,
    invoice,
    {
      ...(isCancelled && invoice.sales_type === 'sales' ? { status: 'storno' } : {}),
      e_invoice_id: id,
      e_invoice_status: status
    },
    { at, reason }
  );
  const name = newsOf[invoice.sales_type][status];
  return name ? [{ name, data: { companyId: invoice.company_id, invoiceId: invoice.id } }] : [];
}

const newsOf: Record<InvoiceRow['sales_type'], Partial<Record<ExchangeStatus, InvoiceNews['name']>>> = {
  sales: { Approved: 'invoice.approved', Rejected: 'invoice.rejected' },
  purchase: { Storno: 'invoice.cancelled' }
};

const localCompanies = (db: Database, pib: string) =>
  db.all<{ id: string }>(`SELECT id FROM companies WHERE pib = :pib AND region = 'rs'`, { pib });

/** Puts another company's invoice into the books of its buyer. Answers nothing when it is there already. */
export function receive(
  db: Database,
  companyId: string,
  { id: eInvoiceId, status, changed_at: at }: Pick<ExchangeInvoice, 'id' | 'status' | 'changed_at'>
) {
  const find = (id: number) =>
    db.one<Pick<InvoiceRow, 'id' | 'invoice_number'>>(
      `SELECT id, invoice_number FROM invoices
       WHERE e_invoice_id = :id AND company_id = :companyId AND sales_type = 'purchase'`,
      { id, companyId }
    );
  if (find(eInvoiceId)) return;
  const { seller, items, stated, advances, corrects, ...document } = readDocument(db, eInvoiceId);
  const data = { invoice: { ...document.invoice, seller }, items, stated };
  const columns = columnsOf(data, document, {
    client_firm_name: seller.name,
    client_pib: seller.pib,
    client_mb: seller.mb,
    client_jmbg: '',
    client_country: seller.country
  });
  const id = newId({ msecs: Date.parse(at) });
  addInvoice(db, { at }, data, {
    id,
    company_id: companyId,
    sales_type: 'purchase',
    ...columns,
    expense_category: expenseCategoryOf(items),
    status: 'received',
    e_invoice_id: eInvoiceId,
    e_invoice_status: status === 'Sent' ? 'New' : status
  });

  if (columns.type === '386') openAdvance(db, id, stated ?? computeTotals(items));
  for (const { eInvoiceId: advanceId, amount } of advances) {
    const advance = find(advanceId);
    if (advance && status !== 'Storno') applyAdvance(db, id, advance.id, amount, at);
  }
  const corrected = corrects.flatMap((correctedId) => find(correctedId) ?? []);
  linkCorrected(db, id, corrected, at);
  return id;
}
