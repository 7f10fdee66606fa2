/*
 * Runs three repairs on one company's files: refiling archived documents, indexing texts again and
 * retrying texts that could not be read. One handler starts a job and the other reports on the
 * latest of its kind. The jobs, defined at the end, each collect their records and pass them to
 * one shared loop. That loop leaves counters and warnings on the job, and the progress answer is
 * built from these.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import {
  getMaintenance,
  maintenanceKinds,
  startMaintenance,
  type MaintenanceJobProgress,
  type MaintenanceKind
} from '#contract/admin-companies.ts';
import type { OperatorDeed } from '#domain/audit-deed.ts';
import { moveToYear } from '../../archive/documents.ts';
import { isFiscalSql } from '../../archive/library/library.ts';
import { inNameOf, type CompanyAccess } from '../../core/access.ts';
import type { Database } from '../../core/database.ts';
import { handle } from '../../core/handle.ts';
import { defineJob, findJob, startJob, type RunningJob } from '../../core/jobs.ts';
import { notFound } from '../../core/refusal.ts';
import { readLater } from '../../drive/texts.ts';
import { noteDocument } from '../../drive/tree.ts';
import { indexNode } from '../../drive/words.ts';
import { isOwnedSql } from '../../drive/workspaces.ts';
import { findAdminCompany } from './companies.ts';

/**
 * Ties the kind in a request to the type stored with the job. Starting, reporting and defining all
 * read it from here, so they cannot drift apart.
 */
const jobOf: Record<MaintenanceKind, string> = {
  refiling: 'COMPANY_REFILING',
  reindex: 'COMPANY_REINDEX',
  'ocr-retry': 'COMPANY_OCR_RETRY'
};
function readKind(kind: string) {
  const known = maintenanceKinds.find((one) => one === kind);
  if (!known) throw notFound('This job');
  return known;
}

handle(startMaintenance, ({ db, user, params, actedFor }) => {
  const { id } = findAdminCompany(db, params.companyId);
  const kind = readKind(params.kind);
  // The kind is part of the deed, as in 'reindexStarted', so a new kind needs a matching deed or
  // this does not compile.
  actedFor(user.id, id, `${kind}Started` satisfies OperatorDeed);
  return {
    job_id: startJob(db, jobOf[kind], { companyId: id, userId: user.id }, null, { unlessWaiting: true })
  };
});

handle(getMaintenance, ({ db, params }) => {
  const { id } = findAdminCompany(db, params.companyId);
  // The latest job counts whatever its state, so a finished one is still reported until another is
  // started.
  const last = db.one<{ id: string }>(
    'SELECT id FROM jobs WHERE company_id = :id AND type = :type ORDER BY created_at DESC LIMIT 1',
    { id, type: jobOf[readKind(params.kind)] }
  );
  const job = last && findJob({ db }, last.id)?.job;
  // Never having run is no error; the progress is simply null.
  if (!job) return { progress: null };
  const isOver = job.status === 'completed' || job.status === 'failed' || job.status === 'cancelled';
  const result = (job.result ?? {}) as { error?: string; errors?: string[] };
  const errors = job.logs.filter(({ level }) => level === 'warning').map(({ message }) => message);
  // Each counter becomes a field under its own key, and the fields after them win over a counter
  // of the same name. With 51 warnings, 50 are shown and errors_truncated is true.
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
async function each<Item>(job: RunningJob, items: Item[], work: (item: Item) => string[]) {
  // Only what has come up since the last tell, not the whole sum.
  const counts = new Map<string, number>();
  // job.count adds to what is there, so the map has to be emptied or the next call would count the
  // same again.
  const tell = () => {
    for (const [key, value] of counts) job.count(key, value);
    counts.clear();
  };
  const add = (key: string) => counts.set(key, (counts.get(key) ?? 0) + 1);
  // It was cut short, and begins anew.
  for (const { key, value } of job.counters) job.count(key, -value);
  // The line above has brought the old counters back to zero. A total of 200 from the first
  // attempt is taken off before 200 is added, and does not become 400.
  job.count('total', items.length);
  for (const [index, item] of items.entries()) {
    if (job.stopped) return;
    try {
      // Each record has its own transaction, so a failure undoes that record alone. The work must
      // be synchronous, and its keys are counted only once it has succeeded.
      job.service.db.transaction(() => work(item)).forEach(add);
    } catch (error) {
      add('failed');
      job.log(error instanceof Error ? error.message : String(error), 'warning');
    }
    // Failed records are processed too.
    add('processed');
    // True at index 49, 99 and so on. Of 120 records, the counters are written after 50 and 100,
    // and the last 20 by the tell after the loop.
    if (index % 50 === 49) {
      tell();
      await nextTurn();
    }
  }
  tell();
}

type Archived = {
  node_id: number;
  /**
   * Null for a document without a type, which is then skipped.
   */
  type_id: string | null;
  date: string;
  is_fiscal: number;
  /**
   * 1 when the file already leads back to this document. Comparing with IS gives 0 for a missing
   * link, where an equals sign would give null.
   */
  is_known: number;
};

/** Its file lies in the year's folder, and leads back to the document that it belongs to. */
defineJob(
  jobOf.refiling,
  async (job) => {
    const { db } = job.service;
    // The job acts for the person who started it and fails if they can no longer be found.
    const caller = inNameOf(db, job.userId!);
    if (!caller) throw notFound('This person');
    const { id: companyId, name, pib, region, type } = findAdminCompany(db, job.companyId!);
    // The move expects a company as a caller would have it, so one is put together here with every
    // permission.
    const company: CompanyAccess = { id: companyId, name, pib, region, type, permissions: ['*'] };
    // Only ids are collected; each document is read again when its turn comes, as it may have
    // changed by then.
    const documents = db.all<{ id: string }>(
      'SELECT id FROM archive_documents WHERE company_id = :companyId AND node_id IS NOT NULL',
      { companyId }
    );
    await each(job, documents, ({ id }) => {
      const document = db.one<Archived>(
        `SELECT node_id, type_id, date, document_id IS documents.id AS is_known, ${isFiscalSql} AS is_fiscal
         FROM archive_documents documents JOIN drive_nodes ON drive_nodes.id = node_id WHERE documents.id = :id`,
        { id }
      );
      // Gone since the list was made: it counts as processed and nothing else.
      if (!document) return [];
      if (!document.type_id) return ['skipped_no_type'];
      if (document.is_fiscal) return ['skipped_fiscal'];
      if (!document.is_known) noteDocument(db, document.node_id, id);
      // The time is taken anew for each document, because the job may run for long.
      const call = { db, company, caller, now: new Date().toISOString() };
      const hasMoved = moveToYear(call, document.node_id, document.date);
      // One document can count twice, as refiled and as healed. One already in place and linked
      // adds neither.
      return [...(hasMoved ? ['refiled'] : []), ...(document.is_known ? [] : ['healed'])];
    });
  },
  options
);

defineJob(
  jobOf.reindex,
  async (job) => {
    const { db } = job.service;
    const texts = db.all<{ id: number }>(
      `SELECT node_id AS id FROM drive_texts WHERE ${isOwnedSql('node_id')}`,
      { companyId: job.companyId }
    );
    await each(job, texts, ({ id }) => {
      indexNode(db, id);
      return ['indexed'];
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
    // The list is made once at the start, so a file that fails again is not taken up a second time
    // in this run. Requeued says only that reading was asked for, not that it worked.
    await each(job, unreadSql(db, job.companyId!), ({ node_id: id }) => {
      readLater(db, id);
      return ['requeued'];
    });
  },
  options
);
