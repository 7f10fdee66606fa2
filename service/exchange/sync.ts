import { setTimeout as pause } from 'node:timers/promises';
import { v7 as newId } from 'uuid';
import { exchangeSyncJob, type SyncResult } from '#contract/exchange.ts';
import type { Database } from '../core/database.ts';
import { beginningOf, dayLength, dayOf } from '../core/days.ts';
import { emit } from '../core/events.ts';
import { defineJob, startJob } from '../core/jobs.ts';
import type { Service } from '../core/service.ts';
import { followExchange, receive } from '../invoices/arrivals.ts';
import type { InvoiceRow } from '../invoices/store.ts';
import { takeOver } from '../invoices/take-over.ts';
import { readDocument, type ExchangeInvoice } from './exchange.ts';

type Period = {
  from_date: string;
  to_date: string;
  /** Begins where the last such period has ended, so that together they leave nothing out. */
  is_automatic?: true;
};
type Counter = keyof SyncResult;

const counters: Counter[] = [
  'purchase_synced',
  'sales_synced',
  'purchase_changes',
  'sales_changes',
  'dispatch_advice_changes'
];

/** Starts fetching a company's invoices; one that runs for the same period already is answered instead. */
export function startSync(service: Service, companyId: string, userId: string | undefined, period: Period) {
  const running = service.db.one<{ id: string }>(
    `SELECT id FROM jobs WHERE type = :type AND company_id = :companyId AND input = :input
       AND status IN ('queued', 'running')`,
    { type: exchangeSyncJob, companyId, input: JSON.stringify(period) }
  );
  return running?.id ?? startJob(service, exchangeSyncJob, { companyId, userId }, period);
}

/** Everything since the last time, whatever people have fetched by hand in between; half a year at the first time. */
export function automaticPeriod(db: Database, companyId: string, now: string): Period {
  const last = db.one<{ to_date: string }>(
    `SELECT input ->> '$.to_date' AS to_date FROM jobs
     WHERE type = :type AND company_id = :companyId AND status = 'completed' AND input ->> '$.is_automatic'
     ORDER BY finished_at DESC LIMIT 1`,
    { type: exchangeSyncJob, companyId }
  );
  const halfYearAgo = dayOf(new Date(Date.parse(now) - 183 * dayLength).toISOString());
  return { from_date: last?.to_date ?? halfYearAgo, to_date: dayOf(now), is_automatic: true };
}

defineJob<Period>(exchangeSyncJob, async (job, period) => {
  const { service } = job;
  const companyId = job.companyId!;
  const listed = listInvoices(service.db, companyId, period);

  for (const [index, invoice] of listed.entries()) {
    // Other calls get their turn, as they would while an outside exchange answers.
    if (index % 20 === 0) {
      await pause(100);
      if (job.stopped) break;
      job.progress((index / listed.length) * 100);
    }
    service.db.transaction(() => {
      const counter = bringIn(service.db, companyId, invoice);
      if (counter) job.count(counter);
    });
  }
  void service.deliver();
  const counted = new Map(job.counters.map(({ key, value }) => [key, value]));
  return Object.fromEntries(counters.map((key) => [key, counted.get(key) ?? 0])) as SyncResult;
});

type Listed = ExchangeInvoice & { is_sold: number };

/** What the exchange holds of a company's invoices that were written, or have changed, in a period. */
function listInvoices(db: Database, companyId: string, period: Period) {
  const { pib } = db.one<{ pib: string }>('SELECT pib FROM companies WHERE id = :companyId', { companyId })!;
  const now = new Date().toISOString();
  return db.all<Listed>(
    `SELECT id, request_id, seller_pib, buyer_pib, status, reason, changed_at, seller_pib = :pib AS is_sold
     FROM exchange_invoices
     WHERE (seller_pib = :pib OR buyer_pib = :pib)
       AND (invoice_date BETWEEN :from AND :to OR changed_at >= :beginning AND changed_at < :end)
       AND changed_at <= :now AND status NOT IN ('New', 'Sending')
     ORDER BY invoice_date, id`,
    {
      pib,
      from: period.from_date,
      to: period.to_date,
      beginning: beginningOf(period.from_date),
      end: beginningOf(period.to_date, 1),
      now
    }
  );
}

/** Brings one invoice of the exchange into the company's books, and says what was new about it. */
function bringIn(db: Database, companyId: string, listed: Listed): Counter | undefined {
  const known = db.one<InvoiceRow>(
    `SELECT * FROM invoices
     WHERE (e_invoice_id = :id OR id = :requestId) AND company_id = :companyId AND sales_type = :salesType`,
    {
      id: listed.id,
      requestId: listed.request_id,
      companyId,
      salesType: listed.is_sold ? 'sales' : 'purchase'
    }
  );
  if (known) {
    const isOpen = !listed.is_sold && listed.status === 'Sent';
    if (isOpen || known.e_invoice_status === listed.status) return;
    for (const { name, data } of followExchange(db, known, listed)) emit(db, name, data);
    return listed.is_sold ? 'sales_changes' : 'purchase_changes';
  }
  const document = readDocument(db, listed.id);
  if (listed.is_sold) {
    takeOver(db, companyId, newId(), document, { eInvoiceId: listed.id, ...listed });
    return 'sales_synced';
  }
  const status = listed.status === 'Sent' ? 'New' : listed.status;
  const invoiceId = receive(db, companyId, listed.id, document, listed.changed_at, status);
  if (!invoiceId) return;
  emit(db, 'invoice.received', { companyId, invoiceId });
  return 'purchase_synced';
}
