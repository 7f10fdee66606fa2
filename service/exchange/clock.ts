import { setImmediate as nextTurn } from 'node:timers/promises';
import type { ExchangeStatus } from '#domain/invoice-status.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { again, defineJob, growingPauses, startJob } from '../core/jobs.ts';
import type { Service } from '../core/service.ts';
import { findNextStep, move, type ExchangeInvoice, type Move } from './exchange.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /** An invoice has a new status at the exchange. */
    'exchange.moved': Move;
  }
}

const clockJob = 'EXCHANGE_CLOCK';

/** Moves an invoice on; the companies that it concerns hear of it within the same change. */
export function moveAndTell(
  service: Service,
  invoice: ExchangeInvoice,
  status: ExchangeStatus,
  at: string,
  reason?: string
) {
  service.db.transaction(() =>
    emit(service.db, 'exchange.moved', move(service.db, invoice, status, at, reason))
  );
}

/** Time at the exchange: invoices that were sent go on step by step, each when it is due. */
defineJob(
  clockJob,
  async ({ service }) => {
    const now = new Date().toISOString();
    let step;
    while ((step = findNextStep(service.db)) && step.next_at <= now) {
      moveAndTell(service, step, step.next_status, step.next_at, reasonFor(step.next_status));
      await nextTurn();
    }
    if (step) return again(step.next_at);
  },
  { canStop: false, atOnce: 1, retryAfter: growingPauses, title: 'notifications.jobs.invoiceStatus' }
);

const reasonFor = (status: ExchangeStatus) =>
  status === 'Rejected' ? 'Količina se ne slaže sa otpremnicom' : '';

/** Whoever has handed in an invoice starts the clock. */
export function startClock(db: Database) {
  const next = findNextStep(db);
  if (next) startJob(db, clockJob, {}, null, { at: next.next_at, unlessWaiting: true });
}
