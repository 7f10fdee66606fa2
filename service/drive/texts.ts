import { buffer } from 'node:stream/consumers';
import type * as reading from '#documents/reading/read-document.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { defineJob, isJobWaiting, startJob } from '../core/jobs.ts';
import { inThreads } from '../core/workers.ts';
import { readFacts, type Facts } from './facts.ts';
import { indexNode } from './words.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /** The text of a file's current content is known; it may be empty. */
    'file.read': { nodeId: number; text: string };
  }
}

const job = 'DRIVE_READING';
const documents = inThreads<typeof reading>(
  new URL('../../documents/reading/read-document.ts', import.meta.url)
);

/** Larger files are films, disk images and the like. */
const largestRead = 60 * 1024 * 1024;
/** More than a thick book; the index would grow without anybody finding more. */
const longestText = 2_000_000;

export type TextStatus = 'processing' | 'ready' | 'failed' | 'unsupported';

/** The file is found by its name at once, and by its text as soon as that is read. */
export function readLater(db: Database, nodeId: number) {
  db.run(
    `INSERT INTO drive_texts (node_id, status) VALUES (:nodeId, 'processing')
     ON CONFLICT (node_id) DO UPDATE SET status = 'processing'`,
    { nodeId }
  );
  if (!isJobWaiting(db, job)) startJob(db, job, {}, null);
}

type Waiting = { id: number; name: string; content: number; hash: string; size: number };

const waitingSql = `
  SELECT n.id, n.name, n.content, versions.hash, versions.size
  FROM drive_texts texts JOIN drive_nodes n ON n.id = texts.node_id
  JOIN drive_versions versions ON versions.node_id = n.id AND versions.number = n.content
  WHERE texts.status = 'processing' LIMIT 1`;

defineJob(
  job,
  async ({ service }) => {
    const { db, files } = service;
    for (let file; !service.closed && (file = db.one<Waiting>(waitingSql));) {
      const known = findKnown(db, file);
      const read = known ?? (await readFile(file, async () => buffer(files.read(file!.hash))));
      if (service.closed) return;
      db.transaction(() => {
        // Deleted, or saved anew, while it was being read.
        if (isCurrent(db, file!)) keepText(db, file!, read);
      });
    }
  },
  { atOnce: 1, canStop: false, retryAfter: [10, 60, 600], title: 'notifications.jobs.fileReading' }
);

type Read = { status: TextStatus; text: string };

/** Copies of a file have its text. */
const findKnown = (db: Database, { id, hash }: Waiting) =>
  db.one<Read>(
    `SELECT status, text FROM drive_versions versions JOIN drive_texts texts USING (node_id)
     JOIN drive_nodes n ON n.id = versions.node_id AND n.content = versions.number
     WHERE hash = :hash AND versions.node_id <> :id AND status IN ('ready', 'unsupported') LIMIT 1`,
    { id, hash }
  );

export async function readFile(
  { name, size }: Pick<Waiting, 'name' | 'size'>,
  load: () => Promise<Uint8Array>
): Promise<Read> {
  if (size === 0 || size > largestRead) return { status: 'unsupported', text: '' };
  try {
    const read = await documents.readDocument({ file: await load(), name });
    if (read.isRead) return { status: 'ready', text: read.text.normalize('NFC').slice(0, longestText) };
    const hasNoText = read.reason === 'unsupported' || read.reason === 'no-program';
    return { status: hasNoText ? 'unsupported' : 'failed', text: '' };
  } catch (error) {
    // One broken file doesn't keep the others waiting.
    console.error(`[drive] ${name} can't be read:`, error);
    return { status: 'failed', text: '' };
  }
}

const isCurrent = (db: Database, { id, content }: Waiting) =>
  db.one('SELECT 1 FROM drive_nodes WHERE id = :id AND content = :content', { id, content }) !== undefined;

export function keepText(db: Database, { id, name }: { id: number; name: string }, { status, text }: Read) {
  db.run('UPDATE drive_texts SET status = :status, text = :text WHERE node_id = :id', { id, status, text });
  indexNode(db, id, name, text);
  db.run('DELETE FROM drive_facts WHERE node_id = :id', { id });
  if (text) keepFacts(db, id, readFacts(name, text));
  emit(db, 'file.read', { nodeId: id, text });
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
