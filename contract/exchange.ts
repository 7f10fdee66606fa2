import Type, { type Static } from 'typebox';
import { exchangeStatuses } from '#domain/invoice-status.ts';
import { company, endpoint, Nothing, operator } from './endpoint.ts';
import { Day, Id } from './shapes.ts';

const StartedJob = Type.Object({ job: Type.Object({ id: Id }) });

/** Fetches invoices and statuses of a period from the e-invoice exchange. The job's result is a `SyncResult`. */
export const startExchangeSync = endpoint('POST', '/job/sef/sync', {
  access: company.invoices(),
  body: Type.Object({ company_id: Id, from_date: Day, to_date: Day }),
  answer: StartedJob
});

/** The same for everything since the last time. */
export const startAutomaticSync = endpoint('POST', '/job/sef/auto-sync', {
  access: company.invoices(),
  body: Type.Object({ company_id: Id }),
  answer: StartedJob
});

export const exchangeSyncJob = 'SEF_INVOICE_SYNC';

export const SyncResult = Type.Object({
  purchase_synced: Type.Integer(),
  sales_synced: Type.Integer(),
  purchase_changes: Type.Integer(),
  sales_changes: Type.Integer(),
  dispatch_advice_changes: Type.Integer(),
  /** Some of them are other companies'. */
  has_received_advice: Type.Optional(Type.Boolean())
});
export type SyncResult = Static<typeof SyncResult>;

/**
 * The local service comes with an exchange of its own. Its operator can have it misbehave towards the next
 * invoices that are sent: refuse them, be slow, be out of reach, or take one in and lose the answer.
 */
export const ExchangeBehaviour = Type.Object({
  kind: Type.Enum(['refuse', 'slow', 'unavailable', 'lose-answer']),
  times: Type.Optional(Type.Integer({ minimum: 1, maximum: 1000 })),
  /** In the exchange's own words. */
  reason: Type.Optional(Type.String({ maxLength: 500 })),
  milliseconds: Type.Optional(Type.Integer({ minimum: 1, maximum: 60_000 }))
});
export type ExchangeBehaviour = Static<typeof ExchangeBehaviour>;

export const orderExchangeBehaviour = endpoint('POST', '/exchange/behaviour', {
  access: operator,
  body: ExchangeBehaviour,
  answer: Nothing
});

/** Moves an invoice on at once, as its buyer or the exchange would in time. */
export const moveExchangeInvoice = endpoint('PUT', '/exchange/invoices/:eInvoiceId/status', {
  access: operator,
  body: Type.Object({
    status: Type.Enum(exchangeStatuses.filter((status) => status !== '')),
    reason: Type.Optional(Type.String({ maxLength: 500 }))
  }),
  answer: Nothing
});
