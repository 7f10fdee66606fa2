import {
  moveExchangeInvoice,
  orderExchangeBehaviour,
  startAutomaticSync,
  startExchangeSync
} from '#contract/exchange.ts';
import { userIdOf } from '../core/access.ts';
import { handle } from '../core/handle.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { moveAndTell } from './clock.ts';
import { findExchangeInvoice, orderBehaviour } from './exchange.ts';
import { automaticPeriod, startSync } from './sync.ts';
import './tables.ts';

handle(startExchangeSync, ({ service, company, caller, body: { from_date, to_date } }) => {
  if (from_date > to_date) {
    throw new Refusal(422, 'PERIOD_INVALID', 'The period ends before it begins', {
      details: { field: 'to_date' }
    });
  }
  return { job: { id: startSync(service, company.id, userIdOf(caller), { from_date, to_date }) } };
});

handle(startAutomaticSync, ({ service, db, company, caller, now }) => {
  const period = automaticPeriod(db, company.id, now);
  return { job: { id: startSync(service, company.id, userIdOf(caller), period) } };
});

handle(orderExchangeBehaviour, ({ db, body }) => orderBehaviour(db, body));

handle(moveExchangeInvoice, ({ service, db, params, body, now }) => {
  const invoice = findExchangeInvoice(db, Number(params.eInvoiceId));
  if (!invoice) throw notFound('This invoice');
  moveAndTell(service, invoice, body.status, now, body.reason);
});
