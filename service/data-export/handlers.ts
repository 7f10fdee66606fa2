/*
 * Starts, lists and hands out a company's data exports, and defines the job that builds them.
 * Starting an export creates a job and a data_exports row that name each other; the job stores the
 * archive and then writes its hash and totals into that row. Status and progress are read from the
 * job, while the hash tells whether there is a file to download. When a new file is in place,
 * older ones beyond the kept number lose theirs, but their rows stay in the list.
 */
import { v7 as newId } from 'uuid';
import {
  downloadDataExport,
  listDataExports,
  startDataExport,
  type CompanyDataExport
} from '#contract/data-export.ts';
import type { JobStatus } from '#contract/jobs.ts';
import { personSql } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { emit } from '../core/events.ts';
import { FileAnswer, handle } from '../core/handle.ts';
import { defineJob, startJob } from '../core/jobs.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { Stopped, writeArchive } from './archive.ts';
import './tables.ts';

const jobType = 'COMPANY_DATA_EXPORT';
/** Each is as large as all that the company has. */
const keptFiles = 3;

type Row = {
  id: string;
  created_at: string;
  username: string;
  hash: string | null;
  total_files: number | null;
  total_size: number | null;
  status: JobStatus;
  progress: number;
};

handle(listDataExports, ({ db, company }) => readExports(db, company.id));

handle(startDataExport, ({ db, company, user, now }) => {
  // An export that is being cancelled counts as running here too, because statuses maps it so.
  if (readExports(db, company.id).some(({ status }) => status === 'pending' || status === 'running')) {
    throw new Refusal(409, 'EXPORT_RUNNING', 'An export is under way already');
  }
  const id = newId();
  // The id is made beforehand, so that the job can carry it to its row while the row holds the
  // job's id.
  const jobId = startJob(db, jobType, { companyId: company.id, userId: user.id }, { id });
  db.insert('data_exports', { id, company_id: company.id, user_id: user.id, job_id: jobId, created_at: now });
  return readExports(db, company.id).find((started) => started.id === id)!;
});

handle(downloadDataExport, ({ db, company, params }) => {
  const found = db.one<{ hash: string; created_at: string }>(
    'SELECT hash, created_at FROM data_exports WHERE id = :id AND company_id = :companyId AND hash IS NOT NULL',
    { id: params.exportId, companyId: company.id }
  );
  if (!found) throw notFound('This export');
  const name = `${company.name} ${dayOf(found.created_at)}.zip`;
  return new FileAnswer(name, 'application/zip', { hash: found.hash });
});

defineJob(
  jobType,
  async (job, { id }: { id: string }) => {
    const { db, files } = job.service;
    const companyId = job.companyId!;
    const contents: Parameters<typeof writeArchive>[2] = [];
    try {
      await files.storeDuring(async (store) => {
        // The contents are filled while the archive is written, so their length is the number of
        // files only after this line.
        const { hash, size } = await store(writeArchive(job, companyId, contents));
        // The new hash goes in first, so that the new file counts among those that are kept.
        db.transaction(() => {
          db.update('data_exports', id, { hash, total_files: contents.length, total_size: size });
          dropOldFiles(db, companyId);
        });
      });
    } catch (error) {
      // A stopped export leaves its row without a hash; any other error goes on to the job.
      if (!(error instanceof Stopped)) throw error;
    }
  },
  { atOnce: 1 }
);

function dropOldFiles(db: Database, companyId: string) {
  // SQLite takes an OFFSET only after a LIMIT, and -1 sets none. With four files, the oldest is
  // the one returned.
  const old = db.all<{ id: string; hash: string }>(
    `SELECT id, hash FROM data_exports WHERE company_id = :companyId AND hash IS NOT NULL
     ORDER BY created_at DESC, id DESC LIMIT -1 OFFSET :keptFiles`,
    { companyId, keptFiles }
  );
  for (const { id, hash } of old) {
    db.update('data_exports', id, { hash: null });
    emit(db, 'file.dropped', { hash });
  }
}

const statuses: Record<JobStatus, CompanyDataExport['status']> = {
  queued: 'pending',
  running: 'running',
  cancelling: 'running',
  cancelled: 'cancelled',
  completed: 'completed',
  failed: 'failed'
};

function readExports(db: Database, companyId: string): CompanyDataExport[] {
  const rows = db.all<Row>(
    `SELECT exports.id, exports.created_at, ${personSql()} AS username, hash, total_files, total_size, status, progress
     FROM data_exports AS exports JOIN jobs ON jobs.id = job_id LEFT JOIN users ON users.id = exports.user_id
     WHERE exports.company_id = :companyId ORDER BY exports.created_at DESC, exports.id DESC LIMIT 50`,
    { companyId }
  );
  // The totals outlive the file, so a dropped export still has its result but isn't downloadable.
  return rows.map(({ hash, total_files, total_size, status, ...row }) => ({
    ...row,
    status: statuses[status],
    result: total_files === null ? null : { total_files, total_size: sizeText(total_size ?? 0) },
    downloadable: hash !== null
  }));
}

/** With a point in every language, as the units of files are written on all systems. */
function sizeText(bytes: number) {
  const units = ['B', 'kB', 'MB', 'GB', 'TB'];
  // 1,234,567 bytes give step 2 and "1.2 MB"; 1,500 give step 1 and "2 kB". Zero is raised to 1,
  // since its logarithm would be minus infinity.
  const step = Math.min(units.length - 1, Math.floor(Math.log10(Math.max(bytes, 1)) / 3));
  return `${(bytes / 1000 ** step).toFixed(step > 1 ? 1 : 0)} ${units[step]}`;
}
