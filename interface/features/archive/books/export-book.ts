import { listBookEntries, mostListed, type ArchiveBookEntry } from '#contract/archive-books.ts';
import { apiClient } from '#core/http.ts';
import { exportExcel } from '#core/spreadsheet.ts';
import { exportColumns } from './words.ts';

/** The whole book, whatever part of it is shown. */
export async function readEntries(bookId: string) {
  const items: ArchiveBookEntry[] = [];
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
