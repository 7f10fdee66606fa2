/*
 * Brings an archive book up to date through a job on the server, and writes its entries to Excel.
 * Both exports first gather all pages of the entries; they differ in their columns, and the
 * transcript adds a cover.
 */
import {
  listBookEntries,
  mostListed,
  syncArchiveBook,
  type ArchiveBook,
  type ArchiveBookEntry
} from '#contract/archive-books.ts';
import { getJob } from '#contract/jobs.ts';
import { apiClient } from '#core/http.ts';
import { exportExcel } from '#core/spreadsheet.ts';
import { readPersistedKey } from '#platform/persisted-keys.ts';
import { transcriptColumns, transcriptCover } from './transcript.ts';
import { exportColumns } from './words.ts';

/**
 * Milliseconds between two questions about the job.
 */
const pause = 300;

/** Waits until the book is up to date with the archived documents. */
export async function synchronise(bookId: string) {
  const { job_id: jobId } = await apiClient.call(syncArchiveBook, {
    body: { id: bookId, company_id: readPersistedKey('company_id') ?? '' }
  });
  // Ends only with the job or a failed request; there is no time limit.
  for (;;) {
    const { status, logs } = await apiClient.call(getJob, { params: { jobId } });
    if (status === 'completed') return;
    // The last log line serves as the reason, or the bare status where nothing was logged.
    if (status === 'failed' || status === 'cancelled') throw new Error(logs.at(-1)?.message ?? status);
    await new Promise((resolve) => setTimeout(resolve, pause));
  }
}

/** The whole book, whatever part of it is shown. */
async function readEntries(bookId: string) {
  const items: ArchiveBookEntry[] = [];
  // The total starts at 1 merely to get the first page asked for; each answer then sets the real
  // one. With 250 entries in pages of 100, the third page ends the loop.
  for (let page = 1, total = 1; items.length < total; page += 1) {
    const piece = await apiClient.call(listBookEntries, {
      params: { bookId },
      query: { page, per_page: mostListed }
    });
    // Somebody may delete entries meanwhile.
    if (piece.items.length === 0) break;
    items.push(...piece.items);
    total = piece.total;
  }
  return items;
}

export async function exportBook(bookId: string) {
  const entries = await readEntries(bookId);
  await exportExcel(
    exportColumns.map(([label]) => label()),
    entries.map((entry, index) => exportColumns.map(([, value]) => value(entry, index + 1)))
  );
}

/** What the archive gets of the book. */
export async function exportTranscript(book: ArchiveBook) {
  // Neither needs the other, so they are loaded side by side.
  const [entries, cover] = await Promise.all([readEntries(book.id), transcriptCover(book)]);
  await exportExcel(
    transcriptColumns.map(([label]) => label),
    entries.map((entry) => transcriptColumns.map(([, value]) => value(entry))),
    cover
  );
}
