import { setImmediate as othersFirst } from 'node:timers/promises';
import type { SapRun } from '#contract/sap.ts';
import type { Job } from '#contract/jobs.ts';
import { taxCategoryForRate } from '#domain/tax.ts';
import type { Database } from '../core/database.ts';
import { defineJob, startJob, type RunningJob } from '../core/jobs.ts';
import { keepPartner } from '../partners/partners.ts';
import { keepSellable } from '../sellables/handlers.ts';
import { openConnection, requireConnection } from './connection.ts';

const job = 'SAP_SYNC';
const listed = 20;
const pieceSize = 40;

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

export const listRuns = (db: Database, companyId: string) =>
  db
    .all<JobRow>(
      `SELECT id, status, created_at, finished_at, counters, result FROM jobs
       WHERE company_id = :companyId AND type = :job ORDER BY created_at DESC, id DESC LIMIT :listed`,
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
     FROM (SELECT counters FROM jobs WHERE company_id = :companyId AND type = :job AND status = 'completed'
           ORDER BY created_at DESC LIMIT 1), json_each(counters)`,
    { companyId, job }
  )!;

/** Brings partners and articles from SAP. Articles are known by their code, and nothing is ever deleted. */
defineJob<null>(job, async (running) => {
  const { db } = running.service;
  const companyId = running.companyId!;
  const connection = requireConnection(db, companyId);
  const sap = await openConnection(db, connection);
  const { currency } = db.one<{ currency: string }>(
    'SELECT default_currency AS currency FROM companies WHERE id = :companyId',
    { companyId }
  )!;
  await take(running, 'partners', await sap.readPartners(), (partner) => keepPartner(db, companyId, partner));
  await take(running, 'items', await sap.readItems(), ({ code, name, unit, price, tax }) =>
    keepSellable(db, {
      company_id: companyId,
      sifra: code,
      name,
      jm: unit,
      jm_price: price,
      currency,
      tax,
      tax_category: taxCategoryForRate(tax)
    })
  );
  if (!running.stopped)
    db.update('sap_connections', connection.id, { last_sync_at: new Date().toISOString() });
});

/** A few at a time, so that others get their turn. One that was cut short goes on where it has stopped. */
async function take<Item>(
  running: RunningJob,
  key: string,
  items: readonly Item[],
  keep: (item: Item) => unknown
) {
  const { db } = running.service;
  let done = running.counters.find((counter) => counter.key === key)?.value ?? 0;
  for (; done < items.length; done += pieceSize) {
    await othersFirst();
    if (running.stopped) return;
    const piece = items.slice(done, done + pieceSize);
    db.withoutWaiting(() =>
      db.transaction(() => {
        for (const item of piece) keep(item);
        running.count(key, piece.length);
      })
    );
  }
}
