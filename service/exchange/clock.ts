import { setTimeout as pause } from 'node:timers/promises';
import type { ExchangeStatus } from '#domain/invoice-status.ts';
import { emit } from '../core/events.ts';
import { defineJob, startJob } from '../core/jobs.ts';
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
  void service.deliver();
}

/**
 * Time at the exchange: invoices that were sent go on step by step. A job, since such survive the end of the service
 * and take up their work at its next start; it ends when nothing is left to wait for.
 */
defineJob(
  clockJob,
  async ({ service }) => {
    for (let step; !service.closed && (step = findNextStep(service.db));) {
      const wait = Date.parse(step.next_at) - Date.now();
      if (wait > 0) await pause(Math.min(wait, 500));
      else moveAndTell(service, step, step.next_status, step.next_at, reasonFor(step.next_status));
    }
  },
  { canStop: false }
);

const reasonFor = (status: ExchangeStatus) =>
  status === 'Rejected' ? 'Količina se ne slaže sa otpremnicom' : '';

/** Whoever has handed in an invoice starts the clock, once that is safe. */
export function startClock(service: Service) {
  const isRunning = service.db.one(
    `SELECT 1 FROM jobs WHERE type = :clockJob AND status IN ('queued', 'running')`,
    { clockJob }
  );
  if (!isRunning && findNextStep(service.db)) startJob(service, clockJob, {}, null);
}
