import { ServerList, type ListQuery } from '#components/table/server-list.svelte.ts';
import {
  invoiceOrders,
  searchInvoiceCompanies,
  searchInvoices,
  type Invoice,
  type InvoiceSearch,
  type InvoiceSearchResult
} from '#contract/invoices.ts';
import { apiClient } from '#core/http.ts';
import { readAllPages } from '#core/read-all-pages.ts';
import { documentPanels } from '#features/documents/index.ts';
import { panelTypeOf } from '../viewer/panel-invoice.ts';
import { openLinkedInvoice } from '../viewer/store.svelte.ts';
import type { InvoiceFilters, InvoiceLinkTarget } from './query.ts';

type Facets = Pick<InvoiceSearchResult, 'type_counts' | 'status_counts' | 'companies' | 'sums'>;

/** What tells issued invoices from received ones. */
type Side<Filters> = {
  /** Under this name the list is found again as it was left. */
  name: string;
  noFilters: Filters;
  toQuery(filters: Filters, list: ListQuery): InvoiceSearch;
};

const exportPageSize = 500;

/** Invoices that the company has issued or received, as a list shows them: found, narrowed, counted. */
export class CompanyInvoices<Filters extends InvoiceFilters = InvoiceFilters> {
  facets = $state.raw<Facets>({ type_counts: [], status_counts: [], companies: [], sums: [] });
  isReadingAll = $state(false);
  readonly list: ServerList<Invoice, Filters>;
  readonly #side: Side<Filters>;
  /** Ticked ones may stand on pages that were left. */
  readonly #seen = new Map<string, Invoice>();

  constructor(side: Side<Filters>) {
    this.#side = side;
    this.list = new ServerList({
      name: side.name,
      noFilters: side.noFilters,
      sorts: invoiceOrders,
      start: { sort: { column: 'invoice_date', direction: 'desc' } },
      load: async (query, signal) => {
        const answer = await this.#search(query, signal);
        this.facets = answer;
        for (const invoice of answer.data) this.#seen.set(invoice.id, invoice);
        return { rows: answer.data, total: answer.total_items };
      }
    });
  }

  /** Does what an address asks for, unless the user has moved on meanwhile. */
  async follow({ invoiceId, invoiceNumber, statuses, from }: InvoiceLinkTarget, signal: AbortSignal) {
    const { isRecalled } = this.list;
    this.list.isRecalled = false;
    if (isRecalled && !invoiceId) return;
    if (invoiceNumber && !invoiceId) await this.list.reset({ search: invoiceNumber });
    else if (statuses.length > 0 || from) {
      await this.list.reset({ filters: { ...this.#side.noFilters, statuses, period: { from, to: '' } } });
    }
    // The list's own entry in the navigation leads back to all invoices.
    else if (!invoiceId && this.list.isNarrowed) await this.list.reset();
    if (signal.aborted) return;
    if (invoiceId) return openLinkedInvoice(invoiceId, signal);
    const invoice =
      invoiceNumber && this.list.rows.find(({ invoice_number: number }) => number === invoiceNumber);
    if (invoice) openInvoice(invoice);
  }

  /** The ticked invoices, on whatever page they stand; all that were found when none is ticked. */
  async readChosen() {
    const { chosen, count } = this.list.selection;
    if (count === 0) return this.readAll();
    if (!chosen.query) return chosen.ids.flatMap((id) => this.#seen.get(String(id)) ?? []);
    const takenOut = new Set(chosen.exceptIds);
    return (await this.readAll()).filter(({ id }) => !takenOut.has(id));
  }

  /** All invoices that the filters leave, not only those of the page. */
  async readAll() {
    const { filters, query } = this.list;
    this.isReadingAll = true;
    try {
      return await readAllPages((page) => this.#search({ ...query, filters, page, perPage: exportPageSize }));
    } finally {
      this.isReadingAll = false;
    }
  }

  /** The other companies of the list whose name or tax number has a text. */
  findCompanies = (search: string, signal: AbortSignal) => {
    const { filters, query } = this.list;
    const { sales_type, type, exclude_foreign, currency_scope } = this.#side.toQuery(filters, query);
    return apiClient.call(searchInvoiceCompanies, {
      query: { sales_type, type, exclude_foreign, currency_scope, search },
      signal
    });
  };

  #search(query: ListQuery & { filters: Filters }, signal?: AbortSignal) {
    return apiClient.call(searchInvoices, { query: this.#side.toQuery(query.filters, query), signal });
  }
}

export const openInvoice = (invoice: Invoice) => documentPanels.open(invoice, panelTypeOf(invoice));
