import { setImmediate as nextTurn } from 'node:timers/promises';
import {
  getSearchBackfill,
  startSearchBackfill,
  type EmbeddingsBackfillStatus
} from '#contract/admin-search.ts';
import type { Database } from '../../core/database.ts';
import { handle } from '../../core/handle.ts';
import { defineJob, findJob, startJob } from '../../core/jobs.ts';
import { indexNode } from '../../drive/words.ts';

const backfill = 'SEARCH_BACKFILL';
/** Others get their answers in between. */
const sliceMilliseconds = 15;

defineJob(
  backfill,
  async (job) => {
    const { db } = job.service;
    const valueOf = (key: string) => job.counters.find((counter) => counter.key === key)?.value ?? 0;
    // After a crash it goes on behind the last one that is safe.
    for (let last = valueOf('last'); !job.stopped; await nextTurn()) {
      const next = db.transaction(() => indexSome(db, last));
      if (next.count === 0) return;
      job.count('documents', next.count);
      job.count('last', next.last - last);
      last = next.last;
    }
  },
  { canStop: false }
);

function indexSome(db: Database, after: number) {
  const end = performance.now() + sliceMilliseconds;
  let [last, count] = [after, 0];
  do {
    const node = db.one<{ id: number }>(
      'SELECT node_id AS id FROM drive_texts WHERE node_id > :last ORDER BY node_id LIMIT 1',
      { last }
    );
    if (!node) break;
    indexNode(db, node.id);
    last = node.id;
    count += 1;
  } while (performance.now() < end);
  return { last, count };
}

function findLast(db: Database) {
  const row = db.one<{ id: string; created_at: string }>(
    'SELECT id, created_at FROM jobs WHERE type = :backfill ORDER BY created_at DESC LIMIT 1',
    { backfill }
  );
  return row && { ...findJob({ db }, row.id)!.job, startedAt: row.created_at };
}

const isRunning = (job: ReturnType<typeof findLast>) => job?.status === 'queued' || job?.status === 'running';

handle(getSearchBackfill, ({ db }): EmbeddingsBackfillStatus => {
  const job = findLast(db);
  return {
    state: !job ? 'never' : isRunning(job) ? 'running' : 'ended',
    started_at: job?.startedAt ?? null,
    documents: job?.counters.find(({ key }) => key === 'documents')?.value ?? 0,
    has_failed: job?.status === 'failed'
  };
});

handle(startSearchBackfill, ({ db, user }) => {
  if (!isRunning(findLast(db))) startJob(db, backfill, { userId: user.id }, null);
});
