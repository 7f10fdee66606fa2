import { v7 as newId } from 'uuid';
import { computeTotals } from '#domain/invoice-lines.ts';
import type { ExchangeStatus } from '#domain/invoice-status.ts';
import type { Database } from '../core/database.ts';
import { readDocument, type ExchangeDocument, type Move } from '../exchange/exchange.ts';
import { applyAdvance, openAdvance, releaseAdvances } from './advances.ts';
import type { InvoiceNews } from './events.ts';
import { expenseCategoryOf } from './expense-category.ts';
import { changeStatus, columnsOf, recordStep, writeContents, type InvoiceRow } from './store.ts';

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
      const invoiceId = receive(db, company.id, move.id, readDocument(db, move.id), move.changed_at);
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
  eInvoiceId: number,
  document: ExchangeDocument,
  at: string,
  status: ExchangeStatus = 'New'
) {
  const find = (id: number) =>
    db.one<{ id: string; invoice_number: string }>(
      `SELECT id, invoice_number FROM invoices
       WHERE e_invoice_id = :id AND company_id = :companyId AND sales_type = 'purchase'`,
      { id, companyId }
    );
  if (find(eInvoiceId)) return;
  const { seller, items, totalAmount, totalToPay } = document;
  const data = { invoice: { ...document.invoice, seller }, items };
  const supplier = {
    client_firm_name: seller.name,
    client_pib: seller.pib,
    client_mb: seller.mb,
    client_jmbg: '',
    client_country: seller.country
  };
  const id = newId({ msecs: Date.parse(at) });
  const columns = columnsOf(data, supplier, { totalAmount, totalToPay });
  db.insert('invoices', {
    id,
    company_id: companyId,
    sales_type: 'purchase',
    ...columns,
    expense_category: expenseCategoryOf(items),
    status: 'received',
    e_invoice_id: eInvoiceId,
    e_invoice_status: status,
    created_at: at
  });
  writeContents(db, id, data);
  recordStep(db, id, '', status, { at });

  if (columns.type === '386') openAdvance(db, id, computeTotals(items));
  for (const { eInvoiceId: advanceId, amount } of document.advances) {
    const advance = find(advanceId);
    if (advance && status !== 'Storno') applyAdvance(db, id, advance.id, amount, at);
  }
  for (const correctedId of document.corrects) {
    const corrected = find(correctedId);
    if (!corrected) continue;
    db.insert('invoice_links', {
      invoice_id: id,
      link_type: 'corrects',
      target_kind: 'invoice',
      target_id: corrected.id,
      target_number: corrected.invoice_number,
      created_at: at
    });
  }
  return id;
}
