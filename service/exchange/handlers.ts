import {
  moveExchangeInvoice,
  orderExchangeBehaviour,
  startAutomaticSync,
  startExchangeSync
} from '#contract/exchange.ts';
import { handle } from '../core/handle.ts';
import { namedCompany } from '../core/named-company.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { moveAndTell } from './clock.ts';
import { findExchangeInvoice, orderBehaviour } from './exchange.ts';
import { automaticPeriod, startSync } from './sync.ts';
import './tables.ts';

handle(startExchangeSync, (call) => {
  const { from_date, to_date } = call.body;
  if (from_date > to_date) {
    throw new Refusal(422, 'PERIOD_INVALID', 'The period ends before it begins', {
      details: { field: 'to_date' }
    });
  }
  const company = namedCompany(call, call.body.company_id);
  return { job: { id: startSync(call.service, company.id, userOf(call), { from_date, to_date }) } };
});

handle(startAutomaticSync, (call) => {
  const company = namedCompany(call, call.body.company_id);
  const period = automaticPeriod(call.db, company.id, call.now);
  return { job: { id: startSync(call.service, company.id, userOf(call), period) } };
});

const userOf = ({ caller }: { caller: { kind: string; user?: { id: string } } }) => caller.user?.id;

handle(orderExchangeBehaviour, ({ db, body }) => orderBehaviour(db, body));

handle(moveExchangeInvoice, ({ service, db, params, body, now }) => {
  const invoice = findExchangeInvoice(db, Number(params.eInvoiceId));
  if (!invoice) throw notFound('This invoice');
  moveAndTell(service, invoice, body.status, now, body.reason);
});
