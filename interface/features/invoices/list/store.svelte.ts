import { ServerList, type ListQuery } from '#components/table/server-list.svelte.ts';
import {
  searchInvoices,
  type Invoice,
  type InvoiceSearch,
  type InvoiceSearchResult
} from '#contract/invoices.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { apiClient } from '#core/http.ts';
import { documentPanels } from '#features/documents/index.ts';
import { panelTypeOf } from '../viewer/panel-invoice.ts';
import { openLinkedInvoice } from '../viewer/store.svelte.ts';
import type { InvoiceFilters, InvoiceLinkTarget } from './query.ts';
import { readAllPages } from './read-all-pages.ts';

type Facets = Pick<InvoiceSearchResult, 'type_counts' | 'status_counts' | 'companies' | 'sums'>;

/** What tells issued invoices from received ones. */
type Side<Filters> = {
  noFilters: Filters;
  toQuery(filters: Filters, list: ListQuery): InvoiceSearch;
};

const exportPageSize = 500;

/** Invoices that the company has issued or received, as a list shows them: found, narrowed, counted. */
export class CompanyInvoices<Filters extends InvoiceFilters = InvoiceFilters> {
  /** What stands in the search field; the list follows once the typing pauses. */
  searchText = $state('');
  filters = $state.raw() as Filters;
  facets = $state.raw<Facets>({ type_counts: [], status_counts: [], companies: [], sums: [] });
  isReadingAll = $state(false);
  readonly #side: Side<Filters>;
  /** What the rows were found by. */
  #shown: Filters;

  readonly list = new ServerList<Invoice>({
    start: { sort: { column: 'invoice_date', direction: 'desc' } },
    load: async (query, signal) => {
      const { filters } = this;
      const answer = await this.#search(filters, query, signal);
      this.facets = answer;
      this.#shown = filters;
      return { rows: answer.data, total: answer.total_items };
    }
  });

  constructor(side: Side<Filters>) {
    this.#side = side;
    this.filters = this.#shown = side.noFilters;
  }

  get isNarrowed() {
    return this.filters !== this.#side.noFilters || this.list.query.search !== '';
  }

  async narrow(change: Partial<Filters>) {
    this.filters = { ...this.filters, ...change };
    await this.list.restart();
    // The old rows stay, and the filters must not say otherwise.
    if (this.list.hasFailed && this.list.rows.length > 0) this.filters = this.#shown;
  }

  /** Forgets all filters but those given here. */
  show({ search = '', statuses = [] }: { search?: string; statuses?: string[] } = {}) {
    this.searchText = search;
    this.filters = statuses.length > 0 ? { ...this.#side.noFilters, statuses } : this.#side.noFilters;
    return this.list.restart({ search });
  }

  /** Does what an address asks for, unless the user has moved on meanwhile. */
  async follow({ invoiceId, invoiceNumber, statuses }: InvoiceLinkTarget, signal: AbortSignal) {
    if (invoiceNumber && !invoiceId) await this.show({ search: invoiceNumber });
    else if (statuses.length > 0) await this.show({ statuses });
    // The list's own entry in the navigation leads back to all invoices.
    else if (!invoiceId && this.isNarrowed) await this.show();
    if (signal.aborted) return;
    if (invoiceId) return openLinkedInvoice(invoiceId, signal);
    const invoice =
      invoiceNumber && this.list.rows.find(({ invoice_number: number }) => number === invoiceNumber);
    if (invoice) openInvoice(invoice);
  }

  /** All invoices that the filters leave, not only those of the page. */
  async readAll() {
    const { filters } = this;
    const { query } = this.list;
    this.isReadingAll = true;
    try {
      return await readAllPages((page) => this.#search(filters, { ...query, page, perPage: exportPageSize }));
    } finally {
      this.isReadingAll = false;
    }
  }

  #search(filters: Filters, query: ListQuery, signal?: AbortSignal) {
    return apiClient.call(searchInvoices, {
      params: { companyId: companyStore.id ?? '' },
      query: this.#side.toQuery(filters, query),
      signal
    });
  }
}

export const openInvoice = (invoice: Invoice) => documentPanels.open(invoice, panelTypeOf(invoice));
