import { setTimeout as pause } from 'node:timers/promises';
import type { ExchangeStatus } from '#domain/invoice-status.ts';
import { after, emit } from '../core/events.ts';
import { defineJob, startJob } from '../core/jobs.ts';
import type { Service } from '../core/service.ts';
import { passOn } from '../invoices/arrivals.ts';
import '../invoices/events.ts';
import { findNextStep, move, type ExchangeInvoice } from './exchange.ts';

const clockJob = 'EXCHANGE_CLOCK';

/** Moves an invoice on and tells the companies, in one change. */
export function moveAndTell(
  service: Service,
  invoice: ExchangeInvoice,
  status: ExchangeStatus,
  at: string,
  reason?: string
) {
  service.db.transaction(() => {
    for (const { name, data } of passOn(service.db, move(service.db, invoice, status, at, reason))) {
      emit(service.db, name, data);
    }
  });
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

function startClock(service: Service) {
  const isRunning = service.db.one(
    `SELECT 1 FROM jobs WHERE type = :clockJob AND status IN ('queued', 'running')`,
    { clockJob }
  );
  if (!isRunning && findNextStep(service.db)) startJob(service, clockJob, {}, null);
}

after('invoice.issued', startClock);
