import { moveExchangeInvoice, orderExchangeBehaviour } from '#contract/exchange.ts';
import { handle } from '../core/handle.ts';
import { notFound } from '../core/refusal.ts';
import { moveAndTell } from './clock.ts';
import { findExchangeInvoice, orderBehaviour } from './exchange.ts';
import './tables.ts';

handle(orderExchangeBehaviour, ({ db, body }) => orderBehaviour(db, body));

handle(moveExchangeInvoice, ({ service, db, params, body, now }) => {
  const invoice = findExchangeInvoice(db, Number(params.eInvoiceId));
  if (!invoice) throw notFound('This invoice');
  moveAndTell(service, invoice, body.status, now, body.reason);
});
