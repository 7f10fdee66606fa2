import { createHash } from 'node:crypto';
import { makeZip } from 'client-zip';
import type { Region } from '#contract/shapes.ts';
import { csvHead, csvLines } from '#domain/csv.ts';
import type { RunningJob } from '../core/jobs.ts';
import { countDocuments, listDocuments } from './documents.ts';
import { tableNames, writeTable } from './records.ts';

type Entry = { path: string; size: number; sha256: string };

const columns = [
  { label: 'path', value: ({ path }: Entry) => path },
  { label: 'size', value: ({ size }: Entry) => size },
  { label: 'sha256', value: ({ sha256 }: Entry) => sha256 }
];

/** Ends an export that somebody has stopped, or that the end of the service cuts short. */
export class Stopped extends Error {}

/** The company's data as a ZIP file that is made while it is stored. `contents` fills with what lies in it. */
export function writeArchive(job: RunningJob, companyId: string, contents: Entry[]) {
  const { db, files } = job.service;

  /** Passes the bytes on and notes what they were. */
  async function* noted(path: string, content: AsyncIterable<Uint8Array> | Iterable<string | Uint8Array>) {
    const hash = createHash('sha256');
    let size = 0;
    for await (const piece of content) {
      const bytes = typeof piece === 'string' ? Buffer.from(piece) : piece;
      hash.update(bytes);
      size += bytes.length;
      yield bytes;
    }
    contents.push({ path, size, sha256: hash.digest('hex') });
  }

  async function* entries() {
    for (const [place, name] of tableNames.entries()) {
      if (job.stopped) throw new Stopped();
      const path = `tables/${name}.csv`;
      yield { name: path, input: noted(path, writeTable(db, companyId, name)) };
      job.progress((20 * (place + 1)) / tableNames.length);
    }
    const company = db.one<{ id: string; region: Region }>(
      'SELECT id, region FROM companies WHERE id = :companyId',
      {
        companyId
      }
    )!;
    const count = countDocuments(db, company);
    let done = 0;
    // One after the other: looking for all of them first would hold everybody up.
    for (const { path, ...content } of listDocuments(db, company)) {
      if (job.stopped) throw new Stopped();
      if ((done += 1) % 50 === 0) job.progress(Math.min(99, 20 + (79 * done) / count));
      if ('draw' in content) {
        yield { name: path, input: noted(path, [await content.draw()]) };
        continue;
      }
      const file = files.read(content.hash);
      try {
        yield { name: path, input: noted(path, file) };
      } finally {
        file.destroy();
      }
    }
    // Everything before has been read by now, so the list is whole.
    yield { name: 'contents.csv', input: csvHead(columns) + csvLines(contents, columns) };
  }
  return makeZip(entries()) as AsyncIterable<Uint8Array>;
}
