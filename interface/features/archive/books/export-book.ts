import {
  listBookEntries,
  mostEntriesListed,
  type ArchiveBook,
  type ArchiveBookEntry
} from '#contract/archive-books.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { exportExcel } from '#core/spreadsheet.ts';
import { exportColumns } from './words.ts';

/** The whole book, whatever part of it is shown. */
export async function readEntries(bookId: string) {
  const items: ArchiveBookEntry[] = [];
  for (let page = 1, total = 1; items.length < total; page += 1) {
    const piece = await apiClient.call(listBookEntries, {
      params: { bookId },
      query: { page, per_page: mostEntriesListed }
    });
    // Somebody may delete entries meanwhile.
    if (piece.items.length === 0) break;
    items.push(...piece.items);
    total = piece.total;
  }
  return items;
}

/** Whoever gets many of them must know whose book this is, and of which year. */
export const fileOfBook = (title: string, year: number, company: string) => ({
  file: `${title} ${year}, ${company}`.replace(/[\\/:*?"<>|]/g, '-').replace(/\.$/, ''),
  sheet: `${year} ${company}`
    .replace(/[\\/?*[\]:]/g, ' ')
    .slice(0, 31)
    .trim()
});

export async function exportBook({ id, year }: ArchiveBook) {
  const entries = await readEntries(id);
  const company = companyStore.access?.company_name ?? '';
  await exportExcel(
    exportColumns.map(([label]) => label()),
    entries.map((entry, index) => exportColumns.map(([, value]) => value(entry, index + 1))),
    { ...fileOfBook(translate('archive.books'), year, company), lines: [] }
  );
}
