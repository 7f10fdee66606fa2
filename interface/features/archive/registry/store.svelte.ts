/*
 * Holds one year of the registry book: a page of its entries, their summary, and the ways to find,
 * hide, delete and print them. Each load asks for rows and summary together, because the summary
 * carries the total for the same search. The actions change the service first and then renew the
 * list or the summary. Printing fetches its own pages and leaves the list alone.
 */
import {
  deleteRegistryEntry,
  getRegistrySummary,
  listRegistryEntries,
  mostRegistryEntries,
  registryColumns,
  saveRegistrySettings,
  type DelovodnikEntry,
  type RegistrySummary
} from '#contract/registry-book.ts';
import { ServerList } from '#components/table/server-list.svelte.ts';
import { Action } from '#core/action.svelte.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { exportDelovodnikPdf } from '#core/registry-documents.ts';
import { companyOnPaper } from '../company-on-paper.ts';
import { archiveFailures } from '../failures.ts';
import { delovodnikRow } from './printed.ts';

/** What the company received and sent in one year. */
export class RegistryYear {
  readonly year: number;
  /** Missing until the first answer. */
  summary = $state.raw<RegistrySummary>();
  readonly entries: ServerList<DelovodnikEntry, { showHidden: boolean }>;
  readonly #params: { year: string };

  constructor(year: number) {
    this.year = year;
    this.#params = { year: String(year) };
    this.entries = new ServerList({
      name: `registry-${year}`,
      noFilters: { showHidden: false },
      sorts: registryColumns,
      start: { sort: { column: 'redni_broj', direction: 'desc' } },
      load: async ({ page, perPage, search, sort, filters }, signal) => {
        // If either request fails, the load fails as a whole and the earlier summary stays.
        const [rows, summary] = await Promise.all([
          apiClient.call(listRegistryEntries, {
            params: this.#params,
            query: {
              search,
              show_hidden: Number(filters.showHidden),
              page,
              per_page: perPage,
              sort: registryColumns.find((column) => column === sort?.column),
              direction: sort?.direction
            },
            signal
          }),
          this.#ask(search, filters.showHidden, signal)
        ]);
        this.summary = summary;
        // The rows are a single page, so their number can't serve as the total.
        return { rows, total: summary.found };
      },
      failures: archiveFailures
    });
  }

  /**
   * Gets search and filter from its caller: a load passes those it was started with, a deletion
   * the current ones.
   */
  #ask = (search: string, showHidden: boolean, signal?: AbortSignal) =>
    apiClient.call(getRegistrySummary, {
      params: this.#params,
      query: { search, show_hidden: Number(showHidden) },
      signal
    });

  /** "5/2027" finds "15/2027", too, but comes first. */
  findNumber(number: string) {
    // Field and filter are set to match the request, and hidden entries are let in, or a hidden
    // number wouldn't be found. Ascending numbers put 5 before 15.
    this.entries.searchText = number;
    this.entries.filters = { showHidden: true };
    return this.entries.restart({ search: number, sort: { column: 'redni_broj', direction: 'asc' } });
  }

  readonly toggleHiding = new Action<void>({
    label: 'delovodnik.hideSefFiscal',
    icon: 'lucide:eye-off',
    // Sends the opposite of the last known setting; before the first summary that is true.
    run: () =>
      apiClient.call(saveRegistrySettings, { body: { hide_sef_fiscal: !this.summary?.hide_sef_fiscal } }),
    success: 'success.updated',
    failures: archiveFailures,
    refreshes: () => this.entries.narrow({ showHidden: false })
  });

  readonly delete = new Action<DelovodnikEntry>({
    label: 'common.delete',
    icon: 'lucide:trash-2',
    question: ({ redni_broj, sadrzaj }) => ({
      title: translate('confirm.deleteTitle'),
      message: `${translate('confirm.deleteMessage')} (${redni_broj}. ${sadrzaj})`,
      tone: 'danger'
    }),
    run: ({ id }) => apiClient.call(deleteRegistryEntry, { params: { registryEntryId: id } }),
    success: 'success.deleted',
    failures: archiveFailures,
    refreshes: async ({ id }) => {
      // The row goes without a new load, so the page stays one row short until the next one. Only
      // the summary is asked for again, with the search and filter now in use.
      this.entries.rows = this.entries.rows.filter((entry) => entry.id !== id);
      this.entries.total -= 1;
      this.summary = await this.#ask(this.entries.query.search, this.entries.filters.showHidden);
    }
  });

  /** The whole year in the order of its numbers, whatever part of it is searched for. */
  readonly print = new Action<void>({
    label: 'delovodnik.pdf',
    icon: 'lucide:printer',
    run: async () => {
      const company = await companyOnPaper();
      const items: string[][] = [];
      // A page that isn't full is the last. Were the limit 100, then 250 entries would take pages
      // of 100, 100 and 50, and exactly 200 would take a third, empty one.
      for (let page = 1, isFull = true; isFull; page += 1) {
        const piece = await apiClient.call(listRegistryEntries, {
          params: this.#params,
          query: { page, per_page: mostRegistryEntries, show_hidden: Number(this.entries.filters.showHidden) }
        });
        items.push(...piece.map(delovodnikRow));
        isFull = piece.length === mostRegistryEntries;
      }
      await exportDelovodnikPdf({ company, year: this.year, place: company.city, items });
    }
  });
}
