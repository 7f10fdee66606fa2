import { setImmediate as nextTurn } from 'node:timers/promises';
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
      if (companyId) emit(db, 'pages.recognised', { companyId, pages: read.scans?.count ?? 0 });
      // What a power cut takes is read again, since the job is known to be done only after it.
      const keep = async (text: ReadText) => {
        for (const step of keepingSteps) {
          if (service.closed) return;
          db.withoutWaiting(() =>
            db.transaction(() => {
              // Deleted, or saved anew, while it was being read.
              if (isCurrent(db, file!)) step(db, file!, text);
            })
          );
          await nextTurn();
        }
      };
      try {
        await keep(read);
      } catch (error) {
        console.error(`[drive] the text of ${file.name} can't be kept:`, error);
        await keep(unread);
      }
      if (job.othersWait) return again();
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
    `SELECT status, text, words, facts.* FROM drive_versions versions JOIN drive_texts texts USING (node_id)
     JOIN drive_nodes n ON n.id = versions.node_id AND n.content = versions.number
     LEFT JOIN drive_facts facts ON facts.node_id = n.id
     WHERE hash = :hash AND status IN ('ready', 'unsupported') AND missing_program = '' LIMIT 1`,
    { hash }
  );
  if (!known) return;
  const { status, text, words, node_id: _id, more, ...facts } = known;
  return { status, text, words, ...(more && { facts: { ...facts, ...(JSON.parse(more) as Facts) } }) };
}

const unread = { status: 'failed', text: '' } as const;

/** Never fails: one broken file doesn't keep the others waiting, nor is it tried again. */
export async function readFile(
  { db, files }: Service,
  { name, size, hash }: Pick<Waiting, 'name' | 'size' | 'hash'>
): Promise<ReadText> {
  if (size === 0 || size > largestRead) return { status: 'unsupported', text: '' };
  const known = findKnown(db, hash);
  // The kind goes by the name, too, which may be another one; only an e-invoice says itself what it is.
  if (known?.facts && !/\.xml$/i.test(name))
    return { ...known, facts: { ...known.facts, doc_type: kindOf(name, known.text) } };
  if (known) return known;
  try {
    return await readText(async () => ({ file: await files.bytes(hash), name }));
  } catch (error) {
    console.error(`[drive] ${name} can't be read:`, error);
    return unread;
  }
}

const isCurrent = (db: Database, { id, content }: Waiting) =>
  db.one('SELECT 1 FROM drive_nodes WHERE id = :id AND content = :content', { id, content }) !== undefined;

/** Writing a thick book takes long, and so does indexing its words: others get in between. That it is read comes last. */
const keepingSteps: ((db: Database, file: { id: number; name: string }, read: ReadText) => void)[] = [
  (db, { id }, { text, words = null, scans }) => {
    db.run('UPDATE drive_texts SET text = :text, words = :words WHERE node_id = :id', { id, text, words });
    db.run('DELETE FROM drive_scans WHERE node_id = :id', { id });
    if (scans) db.insert('drive_scans', { node_id: id, pages: scans.pages });
  },
  (db, { id }) => indexNode(db, id),
  (db, { id, name }, { status, text, facts, missing_program = '' }) => {
    db.run(
      'UPDATE drive_texts SET status = :status, missing_program = :missing_program WHERE node_id = :id',
      { id, status, missing_program }
    );
    db.run('DELETE FROM drive_facts WHERE node_id = :id', { id });
    if (text) keepFacts(db, id, facts ?? readFacts(name, text));
    emit(db, 'file.read', { nodeId: id, text });
  }
];

export function keepText(db: Database, file: { id: number; name: string }, read: ReadText) {
  for (const step of keepingSteps) step(db, file, read);
}

/** The recognised pages of a file's current content, packed, for who reads it again. */
export const scansOf = (db: Database, id: number) =>
  db.one<{ pages: Uint8Array }>('SELECT pages FROM drive_scans WHERE node_id = :id', { id })?.pages;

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
