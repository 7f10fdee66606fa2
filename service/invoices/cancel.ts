import { canStorno, canVoid } from '#domain/invoice-status.ts';
import type { Database } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';
import { findExchangeInvoice, move } from '../exchange/exchange.ts';
import { isTaken } from '../numbering/numbers.ts';
import { refuseUsedAdvance, releaseAdvances } from './advances.ts';
import { passOn } from './arrivals.ts';
import { changeStatus, type Cause, type InvoiceRow } from './store.ts';

/** Cancels an invoice at the exchange, and with it the copy of its buyer. Answers the buyer's news. */
export function stornoAtExchange(db: Database, invoice: InvoiceRow, stornoNumber: string, cause: Cause) {
  const held = invoice.e_invoice_id === null ? undefined : findExchangeInvoice(db, invoice.e_invoice_id);
  if (!canStorno(invoice) || !held) {
    throw new Refusal(409, 'STORNO_IMPOSSIBLE', 'The exchange holds no such invoice that could be cancelled');
  }
  if (isTaken(db, invoice.company_id, stornoNumber)) {
    throw new Refusal(409, 'NUMBER_TAKEN', `${stornoNumber} is already the number of a document`, {
      details: { field: 'storno_number' }
    });
  }
  cancel(db, invoice, { status: 'storno', e_invoice_status: 'Storno', storno_number: stornoNumber }, cause);
  return passOn(db, move(db, held, 'Storno', cause.at, cause.reason));
}

export function voidInBooks(db: Database, invoice: InvoiceRow, cause: Cause) {
  if (!canVoid(invoice)) {
    throw new Refusal(409, 'VOID_IMPOSSIBLE', 'Only what never went to the exchange can be declared void');
  }
  cancel(db, invoice, { status: 'void' }, cause);
}

function cancel(db: Database, invoice: InvoiceRow, changes: Partial<InvoiceRow>, cause: Cause) {
  refuseUsedAdvance(db, invoice.id);
  releaseAdvances(db, invoice.id, cause.at);
  changeStatus(db, invoice, changes, cause);
}
