import { exchangeSyncJob } from '#contract/exchange.ts';
import type { SyncState } from '#contract/home.ts';
import type { Database } from '../core/database.ts';

type JobRow = Omit<SyncState, 'result'> & { result: string | null };

export function findLastSync(db: Database, companyId: string): SyncState | null {
  const job = db.one<JobRow>(
    `SELECT id AS job_id, status, created_at AS started_at, finished_at, result FROM jobs
     WHERE company_id = :companyId AND type = :type ORDER BY created_at DESC LIMIT 1`,
    { companyId, type: exchangeSyncJob }
  );
  if (!job) return null;
  // A failed job has a reason in place of its result.
  const result =
    job.status === 'failed' || !job.result ? null : (JSON.parse(job.result) as SyncState['result']);
  return { ...job, result };
}
