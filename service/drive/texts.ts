import { buffer } from 'node:stream/consumers';
import { gunzipSync, gzipSync } from 'node:zlib';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { ReadPage } from '#documents/reading/read-document.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { again, defineJob, startJob } from '../core/jobs.ts';
import type { Service } from '../core/service.ts';
import { inThreads } from '../core/workers.ts';
import { kindOf, readFacts, type Facts } from './facts.ts';
import type * as reading from './reading.ts';
import type { ReadText } from './reading.ts';
import { indexNode } from './words.ts';
import { companyOfId, isOwnedSql } from './workspaces.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /** The text of a file's current content is known; it may be empty. */
    'file.read': { nodeId: number; text: string };
  }
}

const readingJob = 'DRIVE_READING';
const { readText } = inThreads<typeof reading>(new URL('./reading.ts', import.meta.url));

/** Larger files are films, disk images and the like. */
const largestRead = 60 * 1024 * 1024;

/** The file is found by its name at once, and by its text as soon as that is read. */
export function readLater(db: Database, nodeId: number) {
  db.run(
    `INSERT INTO drive_texts (node_id, status) VALUES (:nodeId, 'processing')
     ON CONFLICT (node_id) DO UPDATE SET status = 'processing', missing_program = ''`,
    { nodeId }
  );
  startJob(db, readingJob, { companyId: companyOfId(db, nodeId) }, null, { unlessWaiting: true });
}

type Waiting = { id: number; name: string; content: number; hash: string; size: number };

const fileSql = `
  SELECT n.id, n.name, n.content, versions.hash, versions.size
  FROM drive_texts texts JOIN drive_nodes n ON n.id = texts.node_id
  JOIN drive_versions versions ON versions.node_id = n.id AND versions.number = n.content`;
const waitingSql = `${fileSql} WHERE texts.status = 'processing' AND ${isOwnedSql('texts.node_id')} LIMIT 1`;
const lackingSql = `${fileSql} WHERE missing_program <> '' AND missing_program = :program LIMIT :most`;

defineJob(
  readingJob,
  async (job) => {
    const { service, companyId } = job;
    const { db } = service;
    for (let file; !service.closed && (file = db.one<Waiting>(waitingSql, { companyId }));) {
      const read = await readFile(service, file);
      if (service.closed) return;
      if (companyId) emit(db, 'pages.recognised', { companyId, pages: read.scans?.length ?? 0 });
      // What a power cut takes is read again, since the job is known to be done only after it.
      const keep = (text: ReadText) =>
        db.withoutWaiting(() =>
          db.transaction(() => {
            // Deleted, or saved anew, while it was being read.
            if (isCurrent(db, file!)) keepText(db, file!, text);
          })
        );
      try {
        keep(read);
      } catch (error) {
        console.error(`[drive] the text of ${file.name} can't be kept:`, error);
        keep(unread);
      }
      if (job.othersWait) return again();
      // Where all texts are known, as after thousands of copies, nothing else lets others in.
      await nextTurn();
    }
  },
  { atOnce: 2, canStop: false, retryAfter: [10, 60, 600], title: 'notifications.jobs.fileReading' }
);

/** Somebody may install what was missing. The first of the files that wait for a program shows whether it is there. */
defineJob(
  'DRIVE_READING_AGAIN',
  async ({ service }) => {
    const { db } = service;
    for (const program of ['tesseract', 'office']) {
      const some = (most: number) => db.all<Waiting>(lackingSql, { program, most });
      const [first] = some(1);
      if (!first || (await readFile(service, first)).missing_program) continue;
      for (let files; !service.closed && (files = some(50)).length > 0; await nextTurn())
        db.withoutWaiting(() => db.transaction(() => files.forEach(({ id }) => readLater(db, id))));
    }
  },
  { clock: '*/10 * * * *', title: 'notifications.jobs.fileReading' }
);

/** Copies of a file have its text, and say the same. */
function findKnown(db: Database, hash: string): ReadText | undefined {
  const known = db.one<ReadText & { node_id: number | null; more: string | null }>(
    `SELECT status, text, facts.* FROM drive_versions versions JOIN drive_texts texts USING (node_id)
     JOIN drive_nodes n ON n.id = versions.node_id AND n.content = versions.number
     LEFT JOIN drive_facts facts ON facts.node_id = n.id
     WHERE hash = :hash AND status IN ('ready', 'unsupported') AND missing_program = '' LIMIT 1`,
    { hash }
  );
  if (!known) return;
  const { status, text, node_id: _id, more, ...facts } = known;
  return { status, text, ...(more && { facts: { ...facts, ...(JSON.parse(more) as Facts) } }) };
}

const unread = { status: 'failed', text: '' } as const;

/** Never fails: one broken file doesn't keep the others waiting, nor is it tried again. */
export async function readFile(
  { db, files }: Service,
  { name, size, hash }: Pick<Waiting, 'name' | 'size' | 'hash'>
): Promise<ReadText> {
  if (size === 0 || size > largestRead) return { status: 'unsupported', text: '' };
  const known = findKnown(db, hash);
  // The kind goes by the name, too, which may be another one.
  if (known?.facts) return { ...known, facts: { ...known.facts, doc_type: kindOf(name, known.text) } };
  if (known) return known;
  try {
    return await readText({ file: await buffer(files.read(hash)), name });
  } catch (error) {
    console.error(`[drive] ${name} can't be read:`, error);
    return unread;
  }
}

const isCurrent = (db: Database, { id, content }: Waiting) =>
  db.one('SELECT 1 FROM drive_nodes WHERE id = :id AND content = :content', { id, content }) !== undefined;

export function keepText(
  db: Database,
  { id, name }: { id: number; name: string },
  { status, text, facts, scans = [], missing_program = '' }: ReadText
) {
  db.run(
    'UPDATE drive_texts SET status = :status, text = :text, missing_program = :missing_program WHERE node_id = :id',
    { id, status, text, missing_program }
  );
  indexNode(db, id, name, text);
  db.run('DELETE FROM drive_scans WHERE node_id = :id', { id });
  if (scans.length > 0)
    db.insert('drive_scans', { node_id: id, pages: gzipSync(JSON.stringify(scans), { level: 4 }) });
  db.run('DELETE FROM drive_facts WHERE node_id = :id', { id });
  if (text) keepFacts(db, id, facts ?? readFacts(name, text));
  emit(db, 'file.read', { nodeId: id, text });
}

/** The recognised pages of a file's current content, for who reads it again. */
export function scansOf(db: Database, id: number) {
  const kept = db.one<{ pages: Uint8Array }>('SELECT pages FROM drive_scans WHERE node_id = :id', { id });
  return kept ? (JSON.parse(gunzipSync(kept.pages).toString()) as ReadPage[]) : [];
}

function keepFacts(db: Database, id: number, facts: Facts) {
  const { doc_type, number, amount, currency, doc_date, due_date, vendor, buyer, ...more } = facts;
  db.insert('drive_facts', {
    node_id: id,
    doc_type,
    number,
    amount,
    currency,
    doc_date,
    due_date,
    vendor,
    buyer,
    more: JSON.stringify(more)
  });
}
