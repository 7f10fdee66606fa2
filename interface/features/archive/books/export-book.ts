/*
 * Writes an archive book into an Excel file. readEntries gathers the entries page by page and
 * fileOfBook makes names that a file system and Excel accept; the transcript uses both as well.
 * The sheet's name starts with the year because it is cut at Excel's limit of 31 characters, so a
 * long company name loses its end and the year stays.
 */
import { listBookEntries, mostEntriesListed, type ArchiveBook } from '#contract/archive-books.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { readAllPages } from '#core/read-all-pages.ts';
import { exportExcel } from '#core/spreadsheet.ts';
import { exportColumns } from './words.ts';

/** The whole book, whatever part of it is shown. */
export const readEntries = (bookId: string) =>
  readAllPages(async (page) => {
    const { items, total } = await apiClient.call(listBookEntries, {
      params: { bookId },
      query: { page, per_page: mostEntriesListed }
    });
    // readAllPages is given the total under another name than the endpoint uses.
    return { data: items, total_items: total };
  });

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
  // Rows are numbered from 1 in the order in which the entries were read. The headings are
  // functions, called anew at each export.
  await exportExcel(
    exportColumns.map(([label]) => label()),
    entries.map((entry, index) => exportColumns.map(([, value]) => value(entry, index + 1))),
    { ...fileOfBook(translate('archive.books'), year, company), lines: [] }
  );
}
