import { v7 as newId } from 'uuid';
import { computeTotals } from '#domain/invoice-lines.ts';
import type { Database } from '../core/database.ts';
import type { ExchangeDocument, ExchangeInvoice } from '../exchange/exchange.ts';
import { openAdvance } from './advances.ts';
import { addInvoice, columnsOf } from './store.ts';

type Written = Pick<
  ExchangeDocument,
  'invoice' | 'items' | 'stated' | 'seller' | 'totalAmount' | 'totalToPay'
>;

/** Puts an invoice into the company's books that it has issued with another program. Answers its id. */
export function takeOver(
  db: Database,
  companyId: string,
  { invoice, items, stated, seller, ...amounts }: Written,
  at: string,
  held?: ExchangeInvoice
) {
  const id = newId();
  const data = { invoice: { ...invoice, seller }, items, stated };
  const columns = columnsOf(data, amounts);
  addInvoice(db, { at }, data, {
    id,
    company_id: companyId,
    sales_type: 'sales',
    ...columns,
    status: !held ? 'not_sef' : held.status === 'Storno' ? 'storno' : 'sent',
    e_invoice_id: held?.id,
    e_invoice_status: held?.status ?? ''
  });
  if (columns.type === '386') openAdvance(db, id, stated ?? computeTotals(items));
  return id;
}
