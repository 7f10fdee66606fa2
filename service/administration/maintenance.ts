/*
 * Answers an operator's questions about one company's usage and activity, and runs jobs over its
 * documents. Each handler first resolves the company through findAdminCompany. Starting a job only
 * stores it under the type that jobOf gives for its kind; the definitions below do the work, and
 * getMaintenance finds the latest job of that type again. All three jobs pass their records
 * through one shared loop, whose counters and warnings are what getMaintenance turns into
 * progress.
 */
import {
  getCompanyActivity,
  getCompanyAiUsage,
  getCompanyUsage,
  getMaintenance,
  maintenanceKinds,
  startMaintenance,
  type MaintenanceJobProgress,
  type MaintenanceKind
} from '#contract/admin-companies.ts';
import { moveToYear } from '../archive/documents.ts';
import { inNameOf, type CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { beginningOf, dayOf } from '../core/days.ts';
import { handle } from '../core/handle.ts';
import { defineJob, findJob, startJob, type RunningJob } from '../core/jobs.ts';
import { notFound } from '../core/refusal.ts';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { readLater } from '../drive/texts.ts';
import { indexNode } from '../drive/words.ts';
import { isOwnedSql } from '../drive/workspaces.ts';
import { listEvents } from '../operations/feed.ts';
import { monthsOf } from '../operations/months.ts';
import { findAdminCompany } from './companies.ts';

// ---- Usage

handle(getCompanyUsage, ({ db, params, now }) => ({
  months: monthsOf(db, findAdminCompany(db, params.companyId).id, now, 12).map(
    ({ mail_bytes: mail, ...month }) => ({
      ...month,
      email_bytes: mail
    })
  )
}));

// Calls are read once, newest first, and serve both the daily series and the recent list.
handle(getCompanyAiUsage, ({ db, params, query }) => {
  const { id } = findAdminCompany(db, params.companyId);
  const from = beginningOf(`${query.month}-01`);
  const [year = 0, month = 0] = query.month.split('-').map(Number);
  // Months count from 0 in Date.UTC while the query's count from 1, so month already points at the
  // following one, and day 0 steps back to the last day of the month asked for: 2024-02 gives
  // UTC(2024, 2, 0), 29 February, so 29.
  const days = new Date(Date.UTC(year, month, 0)).getUTCDate();
  // The LEFT JOIN keeps calls that have no user. Joining text with NULL gives NULL in SQL, which
  // coalesce turns into an empty name.
  const calls = db.all<{ number: number; at: string; user_name: string }>(
    `SELECT number, at, trim(coalesce(first_name || ' ' || last_name, '')) AS user_name FROM ai_calls
     LEFT JOIN users ON users.id = user_id WHERE company_id = :id AND at >= :from AND at < :to ORDER BY at DESC`,
    { id, from, to: beginningOf(`${query.month}-01`, days) }
  );
  // The key is the day as a number, so that "05" becomes 5 and meets index + 1 below. A day
  // without calls has no group and counts as 0.
  const counts = Map.groupBy(calls, ({ at }) => Number(dayOf(at).slice(8)));
  return {
    series: Array.from({ length: days }, (_, index) => ({
      day: index + 1,
      calls: counts.get(index + 1)?.length ?? 0
    })),
    recent_calls: calls.slice(0, 20).map(({ number, ...call }) => ({ id: String(number), ...call }))
  };
});

/** What fails is asked for by itself, or it would drown in what a busy company does. */
handle(getCompanyActivity, ({ db, params }) => {
  const { id: companyId } = findAdminCompany(db, params.companyId);
  // Up to 30 failures and up to 30 others, so at most 60 in all; the two lists are then merged by
  // time.
  const items = [true, false].flatMap(
    (hasFailed) => listEvents(db, { companyId, hasFailed, limit: mostEvents }).data
  );
  return { items: items.toSorted((one, other) => other.at.localeCompare(one.at)) };
});
/**
 * The handler above reads this when it is called, so it may stand below it; a read while the
 * module loads would throw.
 */
const mostEvents = 30;

// ---- Jobs over its documents

const jobOf: Record<MaintenanceKind, string> = {
  refiling: 'COMPANY_REFILING',
  reindex: 'COMPANY_REINDEX',
  'ocr-retry': 'COMPANY_OCR_RETRY'
};
/**
 * Narrows the text from the path to a known kind before it is used as a key of jobOf. Otherwise an
 * unknown kind would look up undefined as a job type.
 */
function readKind(kind: string) {
  const known = maintenanceKinds.find((one) => one === kind);
  if (!known) throw notFound('This job');
  return known;
}

handle(startMaintenance, ({ db, user, params, actedFor }) => {
  const { id } = findAdminCompany(db, params.companyId);
  actedFor(user.id, id);
  return {
    job_id: startJob(db, jobOf[readKind(params.kind)], { companyId: id, userId: user.id }, null, {
      unlessWaiting: true
    })
  };
});

handle(getMaintenance, ({ db, params }) => {
  const { id } = findAdminCompany(db, params.companyId);
  // Progress is sought by company and kind, not by the id that startMaintenance returned, so a
  // newer job of the same kind hides the earlier ones.
  const last = db.one<{ id: string }>(
    'SELECT id FROM jobs WHERE company_id = :id AND type = :type ORDER BY created_at DESC LIMIT 1',
    { id, type: jobOf[readKind(params.kind)] }
  );
  const job = last && findJob({ db }, last.id)?.job;
  if (!job) return { progress: null };
  const isOver = job.status === 'completed' || job.status === 'failed' || job.status === 'cancelled';
  const result = (job.result ?? {}) as { error?: string; errors?: string[] };
  // These are the warnings that the loop below logs for each failed record. With 73 of them, 50
  // are shown and errors_truncated is true; with exactly 50 it is false. Such a job can still
  // complete: fatal_error is filled only when the job itself has failed.
  const errors = job.logs.filter(({ level }) => level === 'warning').map(({ message }) => message);
  return {
    progress: {
      ...(Object.fromEntries(
        job.counters.map(({ key, value }) => [key, value])
      ) as Partial<MaintenanceJobProgress>),
      done: isOver,
      errors: errors.slice(0, mostErrors),
      errors_truncated: errors.length > mostErrors,
      fatal_error: job.status === 'failed' ? (result.error ?? 'INTERNAL_ERROR') : ''
    }
  };
});

const mostErrors = 50;
const options = { atOnce: 2, canStop: true } as const;

/** Counts what has become of each record. One that fails stops no other. */
async function each<Item>(job: RunningJob, items: Item[], work: (item: Item) => string | undefined) {
  // Holds only what hasn't been passed on yet. job.count adds to a counter, so tell must clear the
  // map, or the next call would add the same numbers again.
  const counts = new Map<string, number>();
  const tell = () => {
    for (const [key, value] of counts) job.count(key, value);
    counts.clear();
  };
  const add = (key: string) => counts.set(key, (counts.get(key) ?? 0) + 1);
  // It was cut short, and begins anew.
  for (const { key, value } of job.counters) job.count(key, -value);
  // Told at once, so that the total is known before the first batch is through.
  job.count('total', items.length);
  for (const [index, item] of items.entries()) {
    if (job.stopped) return;
    try {
      // One transaction per record: a throw undoes what that record wrote and leaves the earlier
      // ones. The work has to be synchronous, as its type says.
      const outcome = job.service.db.transaction(() => work(item));
      if (outcome) add(outcome);
    } catch (error) {
      add('failed');
      job.log(error instanceof Error ? error.message : String(error), 'warning');
    }
    // Failed records count here too, so that processed can reach the total: 120 records with 3
    // failures end as processed 120, failed 3.
    add('processed');
    // After records 50, 100 and so on the counts are passed on and the event loop gets a turn, so
    // a long run doesn't hold up everything else in the process. With 120 records the call after
    // the loop tells the last 20.
    if (index % 50 === 49) {
      tell();
      await nextTurn();
    }
  }
  tell();
}

type Archived = { node_id: number; type_id: string | null; date: string; is_there: number };

defineJob(
  jobOf.refiling,
  async (job) => {
    const { db } = job.service;
    // The documents are moved in the name of whoever started the job. If that person can't be
    // resolved, the whole job fails before any record is touched.
    const caller = inNameOf(db, job.userId!);
    if (!caller) throw notFound('This person');
    const { id, name, pib, region, type } = findAdminCompany(db, job.companyId!);
    const company: CompanyAccess = { id, name, pib, region, type, permissions: ['*'] };
    // The LEFT JOIN keeps archive entries whose file is gone from the drive; they have is_there 0
    // and are counted as skipped, under the same key as those without a type.
    const documents = db.all<Archived>(
      `SELECT node_id, type_id, date, drive_nodes.id IS NOT NULL AS is_there FROM archive_documents
       LEFT JOIN drive_nodes ON drive_nodes.id = node_id WHERE archive_documents.company_id = :id`,
      { id }
    );
    await each(job, documents, ({ node_id: nodeId, type_id: typeId, date, is_there: isThere }) => {
      if (!typeId || !isThere) return 'skipped_no_type';
      // The parent folder is read before and after the move, and only a difference counts as
      // refiled. A document that already lay in the right place adds to processed alone.
      const before = db.one<{ parent_id: number }>('SELECT parent_id FROM drive_nodes WHERE id = :nodeId', {
        nodeId
      })!;
      moveToYear({ db, company, caller, now: new Date().toISOString() }, nodeId, date);
      const after = db.one<{ parent_id: number }>('SELECT parent_id FROM drive_nodes WHERE id = :nodeId', {
        nodeId
      })!;
      return before.parent_id === after.parent_id ? undefined : 'refiled';
    });
  },
  options
);

type Text = { node_id: number; name: string; text: string };

defineJob(
  jobOf.reindex,
  async (job) => {
    const { db } = job.service;
    // Only ids and names are loaded for the whole company. Each text is fetched in its own turn,
    // so they are never all in memory together.
    const texts = db.all<Omit<Text, 'text'>>(
      `SELECT node_id, name FROM drive_texts JOIN drive_nodes ON drive_nodes.id = node_id WHERE ${isOwnedSql('node_id')}`,
      { companyId: job.companyId }
    );
    await each(job, texts, ({ node_id: id, name }) => {
      const { text } = db.one<Text>('SELECT text FROM drive_texts WHERE node_id = :id', { id })!;
      indexNode(db, id, name, text);
      return 'indexed';
    });
  },
  options
);

/** What failed, and what nobody could read while the program for it was missing. */
const unreadSql = (db: Database, companyId: string) =>
  db.all<{ node_id: number }>(
    `SELECT node_id FROM drive_texts JOIN drive_nodes ON drive_nodes.id = node_id
     WHERE ${isOwnedSql('node_id')} AND (status = 'failed' OR status = 'unsupported' AND (
       mime_type LIKE 'image/%' OR mime_type = 'application/pdf' OR name LIKE '%.doc' OR name LIKE '%.xls' OR name LIKE '%.ppt'
     ))`,
    { companyId }
  );

defineJob(
  jobOf['ocr-retry'],
  async (job) => {
    const { db } = job.service;
    // The list is complete before the first record is requeued. The counter says how many were
    // handed to readLater, not whether the reading then succeeds.
    await each(job, unreadSql(db, job.companyId!), ({ node_id: id }) => {
      readLater(db, id);
      return 'requeued';
    });
  },
  options
);
