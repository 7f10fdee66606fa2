import { setTimeout as pause } from 'node:timers/promises';
import {
  exchangeSyncJob,
  startAutomaticSync,
  startExchangeSync,
  type SyncResult
} from '#contract/exchange.ts';
import type { ExchangeStatus } from '#domain/invoice-status.ts';
import { userIdOf } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { beginningOf, dayLength, dayOf } from '../core/days.ts';
import { emit } from '../core/events.ts';
import { handle } from '../core/handle.ts';
import { reportIntegration } from '../core/integrations.ts';
import { defineJob, startJob } from '../core/jobs.ts';
import { Refusal } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';
import { countNewsOf } from '../exchange/deliveries.ts';
import { listInvoicesOf, readDocument, type ExchangeInvoice } from '../exchange/exchange.ts';
import { followExchange, receive } from './arrivals.ts';
import type { InvoiceRow } from './store.ts';
import { takeOver } from './take-over.ts';

type Period = {
  from_date: string;
  to_date: string;
  /** Begins where the last such period has ended, so that together they leave nothing out. */
  is_automatic?: true;
};
type Company = { id: string; pib: string };
type Counter = Exclude<keyof SyncResult, 'has_received_advice'>;

const counters: Counter[] = [
  'purchase_synced',
  'sales_synced',
  'purchase_changes',
  'sales_changes',
  'dispatch_advice_changes'
];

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

/** Starts fetching a company's invoices; one that runs for the same period already is answered instead. */
function startSync(service: Service, companyId: string, userId: string | undefined, period: Period) {
  const running = service.db.one<{ id: string }>(
    `SELECT id FROM jobs WHERE type = :type AND company_id = :companyId AND input = :input
       AND status IN ('queued', 'running')`,
    { type: exchangeSyncJob, companyId, input: JSON.stringify(period) }
  );
  return running?.id ?? startJob(service, exchangeSyncJob, { companyId, userId }, period);
}

/** Everything since the last time, whatever people have fetched by hand in between; half a year at the first time. */
function automaticPeriod(db: Database, companyId: string, now: string): Period {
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
  const { service, companyId } = job;
  const company = service.db.one<Company>('SELECT id, pib FROM companies WHERE id = :companyId', {
    companyId
  })!;
  const listed = listInvoicesOf(service.db, company.pib, period);

  for (const [index, invoice] of listed.entries()) {
    // Other calls get their turn, as they would while an outside exchange answers.
    if (index % 20 === 0) {
      await pause(100);
      if (job.stopped) break;
      job.progress((index / listed.length) * 100);
    }
    service.db.transaction(() => {
      const news = bringIn(service.db, company, invoice);
      if (!news) return;
      job.count(news.counter);
      job.log(describe(service.db, news));
      if (news.counter.endsWith('_synced')) {
        service.db.insert('synced_invoices', { job_id: job.id, invoice_id: news.invoiceId });
      }
    });
  }
  const deliveries = countNewsOf(service.db, company.pib, newsPeriod(service.db, job.id, period));
  if (deliveries.all > 0) job.count('dispatch_advice_changes', deliveries.all);
  const counted = new Map(job.counters.map(({ key, value }) => [key, value]));
  const counts = Object.fromEntries(counters.map((key) => [key, counted.get(key) ?? 0])) as Record<
    Counter,
    number
  >;
  return { ...counts, has_received_advice: deliveries.received > 0 };
});

/**
 * Dispatch advice comes by itself: what counts as new is what no synchronisation has told yet, also none that somebody has
 * stopped. Each tells what there was when it began.
 */
function newsPeriod(db: Database, jobId: string, { from_date, to_date }: Period) {
  const { began, told } = db.one<{ began: string; told: string | null }>(
    `SELECT created_at AS began, (
       SELECT MAX(created_at) FROM jobs
       WHERE type = own.type AND company_id = own.company_id AND id <> own.id
         AND status IN ('completed', 'cancelled') AND result <> 'null'
     ) AS told FROM jobs own WHERE id = :jobId`,
    { jobId }
  )!;
  const [from, until] = [beginningOf(from_date), beginningOf(to_date, 1)];
  return { from: told && told > from ? told : from, until: began < until ? began : until };
}

type News = { counter: Counter; invoiceId: string };

const statusNames: Record<ExchangeStatus, string> = {
  '': 'promenjena',
  New: 'nova',
  Sending: 'šalje se',
  Sent: 'poslata',
  Seen: 'pregledana',
  Approved: 'odobrena',
  Rejected: 'odbijena',
  Storno: 'stornirana'
};

/** A line of the job's log, in the language of the exchange. */
function describe(db: Database, { counter, invoiceId }: News) {
  const invoice = db.one<InvoiceRow>('SELECT * FROM invoices WHERE id = :invoiceId', { invoiceId })!;
  const side = invoice.sales_type === 'sales' ? 'Izlazna' : 'Ulazna';
  const news = counter.endsWith('_synced') ? 'preuzeta' : statusNames[invoice.e_invoice_status];
  return `${side} faktura ${invoice.invoice_number}, ${invoice.client_firm_name} – ${news}`;
}

/** Brings one invoice of the exchange into the company's books, and says what was new about it. */
function bringIn(db: Database, { id: companyId, pib }: Company, listed: ExchangeInvoice): News | undefined {
  const isSold = listed.seller_pib === pib;
  const known = db.one<InvoiceRow>(
    `SELECT * FROM invoices
     WHERE (e_invoice_id = :id OR id = :requestId) AND company_id = :companyId AND sales_type = :salesType`,
    {
      id: listed.id,
      requestId: listed.request_id,
      companyId,
      salesType: isSold ? 'sales' : 'purchase'
    }
  );
  if (known) {
    const isOpen = !isSold && listed.status === 'Sent';
    if (isOpen || known.e_invoice_status === listed.status) return;
    for (const { name, data } of followExchange(db, known, listed)) emit(db, name, data);
    return { counter: isSold ? 'sales_changes' : 'purchase_changes', invoiceId: known.id };
  }
  if (isSold) {
    const invoiceId = takeOver(db, companyId, readDocument(db, listed.id), listed.changed_at, listed);
    emit(db, 'invoice.fetched', { companyId, invoiceId });
    return { counter: 'sales_synced', invoiceId };
  }
  const invoiceId = receive(db, companyId, listed);
  if (!invoiceId) return;
  // What was decided or cancelled long ago is no news.
  const isNews = listed.status === 'Sent' || listed.status === 'Seen';
  emit(db, isNews ? 'invoice.received' : 'invoice.caught-up', { companyId, invoiceId });
  return { counter: 'purchase_synced', invoiceId };
}

/** Every Serbian company that works here takes part in the exchange. */
reportIntegration('sef', (db, companyId) => {
  const company = db.one<{ last_status: string | null; last_success_at: string | null }>(
    `SELECT (
       SELECT status FROM jobs WHERE company_id = companies.id AND type = :type AND status IN ('completed', 'failed')
       ORDER BY created_at DESC LIMIT 1
     ) AS last_status, (
       SELECT finished_at FROM jobs WHERE company_id = companies.id AND type = :type AND status = 'completed'
       ORDER BY created_at DESC LIMIT 1
     ) AS last_success_at
     FROM companies WHERE id = :companyId AND region = 'rs'`,
    { companyId, type: exchangeSyncJob }
  );
  return (
    company && {
      state: company.last_status === 'failed' ? 'failing' : 'working',
      last_success_at: company.last_success_at
    }
  );
});
