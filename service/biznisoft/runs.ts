import { v7 as newId } from 'uuid';
import type { BizniSoftFault, BizniSoftRun } from '#contract/biznisoft.ts';
import type { Database } from '../core/database.ts';
import { defineJob, findJob, startJob, stopJob, type RunningJob } from '../core/jobs.ts';
import { writeInPieces } from '../core/pieces.ts';
import { warehousesElsewhereSql } from '../inventory/elsewhere.ts';
import { moveStock, track } from '../inventory/stock.ts';
import { articleKeeper } from '../sellables/outside-articles.ts';
import { isEnding, openSource } from './connection.ts';
import { forgetLocations, listLocations } from './locations.ts';
import { SourceRefused, type Source } from './source.ts';

type Operation = BizniSoftRun['operation'];

const job = 'BIZNISOFT_RUN';
const listed = 20;

/** A run whose job was given up, since the service ended in it again and again, has failed too. */
const runsSql = `
  SELECT runs.id, operation, done, total, runs.created_at, started_at,
    iif(is_lost, 'failed', runs.status) AS status,
    iif(is_lost, job_ended_at, runs.finished_at) AS finished_at,
    iif(is_lost, 'SYNC_FAILED', error_code) AS error_code
  FROM (
    SELECT biznisoft_runs.*, jobs.finished_at AS job_ended_at,
      biznisoft_runs.finished_at IS NULL AND jobs.finished_at IS NOT NULL AS is_lost
    FROM biznisoft_runs LEFT JOIN jobs ON jobs.id = job_id WHERE biznisoft_runs.company_id = :companyId
  ) AS runs`;

export const listRuns = (db: Database, companyId: string) =>
  db.all<BizniSoftRun>(`${runsSql} ORDER BY runs.created_at DESC, runs.id DESC LIMIT :listed`, {
    companyId,
    listed
  });

/** When an operation was last done to its end. */
export const lastSuccess = (db: Database, companyId: string, operation: Operation) =>
  db.one<{ at: string | null }>(
    `SELECT max(finished_at) AS at FROM biznisoft_runs
     WHERE company_id = :companyId AND operation = :operation AND status = 'completed'`,
    { companyId, operation }
  )!.at;

/** One of the same kind that hasn't ended does for both. */
export function startRun(
  db: Database,
  by: { companyId: string; userId?: string },
  operation: Operation,
  now: string
) {
  const current = db.one<BizniSoftRun>(
    `${runsSql} WHERE operation = :operation AND runs.finished_at IS NULL AND NOT is_lost`,
    { companyId: by.companyId, operation }
  );
  if (current) return { run: current, already_running: true };
  const id = newId();
  db.insert('biznisoft_runs', {
    id,
    company_id: by.companyId,
    operation,
    status: 'queued',
    created_at: now,
    job_id: startJob(db, job, by, { id, operation })
  });
  return { run: listRuns(db, by.companyId).find((run) => run.id === id)!, already_running: false };
}

/**
 * Ends all that goes on, and forgets what the connection has brought: the next one begins anew. Stock that is being
 * written is written to its end first.
 */
export function endConnection(db: Database, companyId: string, endedId = '') {
  const open = db.all<{ id: string }>(
    `SELECT jobs.id FROM jobs JOIN biznisoft_runs ON jobs.id = job_id
     WHERE biznisoft_runs.company_id = :companyId AND jobs.finished_at IS NULL AND jobs.id <> :endedId`,
    { companyId, endedId }
  );
  const jobs = open.map(({ id }) => findJob({ db }, id)!.job);
  for (const running of jobs.filter(({ can_stop: canStop }) => canStop)) stopJob({ db }, running);
  if (jobs.some(({ can_stop: canStop }) => !canStop)) {
    db.run('UPDATE inventory_settings SET is_ending = 1 WHERE company_id = :companyId', { companyId });
    return;
  }
  db.run('DELETE FROM biznisoft_runs WHERE company_id = :companyId', { companyId });
  forgetLocations(db, companyId);
  db.run('DELETE FROM inventory_settings WHERE company_id = :companyId', { companyId });
}

const works = { catalog_import: importCatalog, inventory_sync: syncStock };

defineJob<{ id: string; operation: Operation }>(job, async (running, { id, operation }) => {
  const { db } = running.service;
  const companyId = running.companyId!;
  const change = (changes: Partial<BizniSoftRun>) => db.update('biznisoft_runs', id, changes);
  // One that was cut short begins anew, and finds done what was done.
  db.run(
    `UPDATE biznisoft_runs SET status = 'running', started_at = coalesce(started_at, :now), done = 0, total = 0
     WHERE id = :id`,
    { id, now: new Date().toISOString() }
  );
  let fault: BizniSoftFault | null = null;
  try {
    const work = { running, companyId, change };
    await works[operation](work, await openSource(db, companyId));
  } catch (error) {
    if (running.stopped) return;
    if (!(error instanceof SourceRefused)) console.error(`[biznisoft] ${operation} failed:`, error);
    fault =
      error instanceof SourceRefused
        ? error.code
        : operation === 'catalog_import'
          ? 'CATALOG_IMPORT_FAILED'
          : 'SYNC_FAILED';
  }
  if (running.stopped) return;
  const status = fault ? 'failed' : 'completed';
  db.transaction(() => {
    change({ status, error_code: fault, finished_at: new Date().toISOString() });
    if (isEnding(db, companyId)) endConnection(db, companyId, running.id);
  });
});

type Work = {
  running: RunningJob;
  companyId: string;
  change: (changes: Partial<BizniSoftRun>) => void;
};

/** Notes with each piece how far the run is. */
async function write<Item>({ running, change }: Work, items: readonly Item[], keep: (item: Item) => void) {
  let done = 0;
  await writeInPieces(running, items, keep, (count) =>
    change({ done: (done += count), total: items.length })
  );
}

async function importCatalog(work: Work, source: Source) {
  const articles = await source.readArticles();
  await write(work, articles, articleKeeper(work.running.service.db, work.companyId));
}

type Target = { warehouseId: string; code: string; quantity: number };

/** Reads all places before it writes anything: where BizniSoft breaks off, the stock stays as it was. */
async function syncStock(work: Work, source: Source) {
  const { companyId, running } = work;
  const { db } = running.service;
  const locations = listLocations(db, companyId);
  if (locations.length === 0 || locations.some(({ warehouse_id: id }) => !id)) {
    throw new SourceRefused('LOCATION_MAPPING_REQUIRED');
  }
  const targets: Target[] = [];
  for (const [warehouseId, places] of Map.groupBy(locations, ({ warehouse_id: id }) => id!)) {
    const sums = new Map<string, number>();
    for (const { external_id: place } of places) {
      for (const [code, quantity] of await source.readStock(place)) {
        sums.set(code, (sums.get(code) ?? 0) + quantity);
      }
    }
    for (const [code, quantity] of sums) targets.push({ warehouseId, code, quantity });
  }
  if (running.stopped) return;
  // Half of it would be false stock, and nobody could tell.
  running.mustFinish();
  const reason = {
    at: new Date().toISOString(),
    source: 'sync',
    userId: running.userId ?? undefined
  } as const;
  await write(work, targets, ({ warehouseId, code, quantity }) => {
    const article = findArticle(db, companyId, warehouseId, code);
    // What the catalogue lacks comes with its next import.
    if (!article || quantity === (article.quantity ?? 0)) return;
    const place = { warehouseId, sellableId: article.id };
    if (article.quantity === null) track(db, place, { initial: 0, minimum: 0 }, reason);
    moveStock(db, place, quantity - (article.quantity ?? 0), reason);
  });
  await write(work, listLeftBehind(db, companyId), ({ warehouseId, sellableId, delta }) =>
    moveStock(db, { warehouseId, sellableId }, -delta, reason)
  );
}

/** With what lies of it in the warehouse; null where it isn't counted yet. */
const findArticle = (db: Database, companyId: string, warehouseId: string, code: string) =>
  db.one<{ id: string; quantity: number | null }>(
    `SELECT id, quantity FROM sellables
     LEFT JOIN stock_items ON warehouse_id = :warehouseId AND sellable_id = sellables.id
     WHERE company_id = :companyId AND sifra = :code AND type <> 'usluga' ORDER BY sellables.id LIMIT 1`,
    { companyId, warehouseId, code }
  );

/**
 * What came into warehouses that no place belongs to any more: the same goods would be counted twice. What an earlier
 * connection had brought became the company's own when that ended.
 */
const listLeftBehind = (db: Database, companyId: string) =>
  db.all<{ warehouseId: string; sellableId: string; delta: number }>(
    `SELECT warehouse_id AS warehouseId, sellable_id AS sellableId, round(sum(delta), 6) AS delta
     FROM stock_movements JOIN stock_items USING (warehouse_id, sellable_id)
     WHERE source = 'sync' AND at >= (SELECT min(created_at) FROM biznisoft_runs WHERE company_id = :companyId)
       AND warehouse_id IN (
         SELECT id FROM warehouses WHERE company_id = :companyId AND id NOT IN (${warehousesElsewhereSql})
       )
     GROUP BY warehouse_id, sellable_id HAVING round(sum(delta), 6) <> 0`,
    { companyId }
  );
