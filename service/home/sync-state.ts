import { exchangeSyncJob } from '#contract/exchange.ts';
import type { SyncState } from '#contract/home.ts';
import type { Database } from '../core/database.ts';
import { money } from '../invoices/records.ts';
import type { InvoiceRow } from '../invoices/store.ts';

type JobRow = Omit<SyncState, 'result' | 'fetched'> & { result: string | null };

const shownInvoices = 3;

export const findLastSync = (db: Database, companyId: string) => findSyncs(db, companyId, 1)[0] ?? null;

/** The newest first. */
export function findSyncs(db: Database, companyId: string, limit: number): SyncState[] {
  const jobs = db.all<JobRow>(
    `SELECT id AS job_id, status, created_at AS started_at, finished_at, result FROM jobs
     WHERE company_id = :companyId AND type = :type ORDER BY created_at DESC LIMIT :limit`,
    { companyId, type: exchangeSyncJob, limit }
  );
  return jobs.map((job) => ({
    ...job,
    // A failed job has a reason in place of its result.
    result: job.status === 'failed' || !job.result ? null : (JSON.parse(job.result) as SyncState['result']),
    fetched: readFetched(db, job.job_id)
  }));
}

const readFetched = (db: Database, jobId: string) =>
  db
    .all<InvoiceRow>(
      `SELECT invoices.* FROM synced_invoices JOIN invoices ON invoices.id = invoice_id
       WHERE job_id = :jobId ORDER BY invoice_date DESC, id DESC LIMIT :limit`,
      { jobId, limit: shownInvoices }
    )
    .map((invoice) => ({
      id: invoice.id,
      kind: 'invoice',
      direction: invoice.sales_type,
      number: invoice.invoice_number,
      partner_name: invoice.client_firm_name,
      amount: money(invoice.total_to_pay),
      currency: invoice.currency
    }));
