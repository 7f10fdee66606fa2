import { computeTotals } from '#domain/invoice-lines.ts';
import type { ExchangeStatus } from '#domain/invoice-status.ts';
import type { Database } from '../core/database.ts';
import type { ExchangeDocument } from '../exchange/exchange.ts';
import { openAdvance } from './advances.ts';
import { buyerOf, columnsOf, recordStep, writeContents } from './store.ts';

type Origin = { eInvoiceId?: number; status: ExchangeStatus; changed_at: string };

/** Puts an invoice into the company's books that it has issued with another program. */
export function takeOver(
  db: Database,
  companyId: string,
  id: string,
  {
    invoice,
    items,
    totalAmount,
    totalToPay
  }: Pick<ExchangeDocument, 'invoice' | 'items' | 'totalAmount' | 'totalToPay'>,
  { eInvoiceId, status, changed_at: at }: Origin
) {
  const data = { invoice, items };
  const columns = columnsOf(data, buyerOf(data), { totalAmount, totalToPay });
  db.insert('invoices', {
    id,
    company_id: companyId,
    sales_type: 'sales',
    ...columns,
    status: status === 'Storno' ? 'storno' : eInvoiceId ? 'sent' : 'not_sef',
    e_invoice_id: eInvoiceId,
    e_invoice_status: status,
    created_at: at
  });
  writeContents(db, id, data);
  recordStep(db, id, '', status || 'not_sef', { at });
  if (columns.type === '386') openAdvance(db, id, computeTotals(items));
}
