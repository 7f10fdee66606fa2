import { ServerList, type ListQuery } from '#components/table/server-list.svelte.ts';
import { searchInvoices, type Invoice, type InvoiceSearchResult } from '#contract/invoices.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { apiClient } from '#core/http.ts';
import { documentPanels } from '#features/documents/index.ts';
import { isDraft } from '../viewer/panel-invoice.ts';
import { openLinkedInvoice } from '../viewer/store.svelte.ts';
import {
  noFilters,
  salesQuery,
  type InvoiceFilters,
  type InvoiceLinkTarget,
  type InvoiceScope
} from './query.ts';

type Facets = Pick<InvoiceSearchResult, 'type_counts' | 'status_counts' | 'companies' | 'sums'>;

const exportPageSize = 500;

/** The company's outgoing invoices as its list shows them: found, narrowed, counted. */
export class SalesInvoices {
  /** What stands in the search field; the list follows once the typing pauses. */
  searchText = $state('');
  filters = $state.raw(noFilters);
  facets = $state.raw<Facets>({ type_counts: [], status_counts: [], companies: [], sums: [] });
  readonly #scope: InvoiceScope;

  readonly list = new ServerList<Invoice>({
    start: { sort: { column: 'invoice_date', direction: 'desc' } },
    load: async (query, signal) => {
      const answer = await this.#search(this.filters, query, signal);
      this.facets = answer;
      return { rows: answer.data, total: answer.total_items };
    }
  });

  constructor(scope: InvoiceScope) {
    this.#scope = scope;
  }

  narrow(change: Partial<InvoiceFilters>) {
    this.filters = { ...this.filters, ...change };
    return this.list.restart();
  }

  /** Forgets all filters but those given here. */
  show({ search = '', ...filters }: Partial<InvoiceFilters> & { search?: string } = {}) {
    this.searchText = search;
    this.filters = { ...noFilters, ...filters };
    return this.list.restart({ search });
  }

  /** Does what an address asks for, unless the user has moved on meanwhile. */
  async follow({ invoiceId, invoiceNumber, statuses }: InvoiceLinkTarget, signal: AbortSignal) {
    if (statuses.length > 0) await this.show({ statuses });
    else if (invoiceNumber && !invoiceId) await this.show({ search: invoiceNumber });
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
    const invoices: Invoice[] = [];
    for (let page = 1, hasNext = true; hasNext; page += 1) {
      const answer = await this.#search(filters, { ...query, page, perPage: exportPageSize });
      invoices.push(...answer.data);
      hasNext = answer.has_next;
    }
    return invoices;
  }

  #search(filters: InvoiceFilters, query: ListQuery, signal?: AbortSignal) {
    return apiClient.call(searchInvoices, {
      params: { companyId: companyStore.id ?? '' },
      query: salesQuery(this.#scope, filters, query),
      signal
    });
  }
}

export const openInvoice = (invoice: Invoice) =>
  documentPanels.open(invoice, isDraft(invoice) ? 'draft_invoice' : 'sales_invoice');
