import type { SapRun } from '#contract/sap.ts';
import type { Job } from '#contract/jobs.ts';
import type { Database } from '../core/database.ts';
import { defineJob, startJob, type RunningJob } from '../core/jobs.ts';
import { writeInPieces } from '../core/pieces.ts';
import { isKeptElsewhere } from '../inventory/elsewhere.ts';
import { keepPartner } from '../partners/partners.ts';
import { articleKeeper } from '../sellables/outside-articles.ts';
import { openConnection, requireConnection } from './connection.ts';

const job = 'SAP_SYNC';
const listed = 20;

type JobRow = Pick<Job, 'id' | 'status'> & {
  created_at: string;
  finished_at: string | null;
  counters: string;
  result: string | null;
};

function toRun({ id, status, created_at, finished_at, counters, result }: JobRow): SapRun {
  const counted = JSON.parse(counters) as Job['counters'];
  const { code = '' } = (JSON.parse(result ?? 'null') ?? {}) as { code?: string };
  return {
    id,
    status,
    created_at,
    finished_at,
    count: counted.reduce((sum, { value }) => sum + value, 0),
    error_code: status === 'failed' ? code : '',
    can_cancel: status === 'queued' || status === 'running'
  };
}

/** The jobs of the present connection: ids follow the time, so those of an earlier one come before it. */
const ownJobs = `company_id = :companyId AND type = :job
  AND id > (SELECT id FROM sap_connections WHERE company_id = :companyId)`;

export const listRuns = (db: Database, companyId: string) =>
  db
    .all<JobRow>(
      `SELECT id, status, created_at, finished_at, counters, result FROM jobs
       WHERE ${ownJobs} ORDER BY created_at DESC, id DESC LIMIT :listed`,
      { companyId, job, listed }
    )
    .map(toRun);

/** One that runs already does for both. */
export function startSync(db: Database, by: { companyId: string; userId?: string }) {
  const current = listRuns(db, by.companyId).find((run) => run.can_cancel);
  const id = current?.id ?? startJob(db, job, by, null);
  return listRuns(db, by.companyId).find((run) => run.id === id)!;
}

/** What the last synchronisations have found in SAP. */
export const countRecords = (db: Database, companyId: string) =>
  db.one<{ partners: number; items: number }>(
    `SELECT coalesce(max(value ->> 'value') FILTER (WHERE value ->> 'key' = 'partners'), 0) AS partners,
       coalesce(max(value ->> 'value') FILTER (WHERE value ->> 'key' = 'items'), 0) AS items
     FROM (SELECT counters FROM jobs WHERE ${ownJobs} AND status = 'completed' ORDER BY created_at DESC LIMIT 1),
       json_each(counters)`,
    { companyId, job }
  )!;

/**
 * Brings partners and articles from SAP, and never deletes any. Where BizniSoft keeps the stock, it leads the catalogue
 * too: both would else change the same articles in turn.
 */
defineJob<null>(job, async (running) => {
  const { db } = running.service;
  const companyId = running.companyId!;
  const connection = requireConnection(db, companyId);
  const sap = await openConnection(db, connection);
  const keepArticle = articleKeeper(db, companyId, { addsOnly: isKeptElsewhere(db, companyId) });
  await take(running, 'partners', await sap.readPartners(), (partner) => keepPartner(db, companyId, partner));
  await take(running, 'items', await sap.readItems(), keepArticle);
  if (!running.stopped)
    db.update('sap_connections', connection.id, { last_sync_at: new Date().toISOString() });
});

/** One that was cut short goes on where it has stopped. */
function take<Item>(running: RunningJob, key: string, items: readonly Item[], keep: (item: Item) => unknown) {
  const taken = running.counters.find((counter) => counter.key === key)?.value ?? 0;
  return writeInPieces(running, items.slice(taken), keep, (count) => running.count(key, count));
}
