import type { InvoiceSearch } from '#contract/invoices.ts';
import type { CompanyChoice } from '#components/filter/companies.ts';
import type { ListQuery } from '#components/table/server-list.svelte.ts';
import type { Period } from '#components/table/period.ts';
import { statusWords, type Channel } from '#domain/invoice-status.ts';
import type { InvoiceType } from '#domain/invoice-types.ts';

/** Buyers at home, whose invoices go through the exchange, or buyers abroad. */
export type InvoiceScope = 'domestic' | 'foreign';

export type InvoiceFilters = {
  type: InvoiceType | 'all';
  channel: Channel;
  statuses: string[];
  company?: CompanyChoice;
  period: Period;
  /** Ends that are left out are open. */
  amounts: { min?: number; max?: number };
};

export const noFilters: InvoiceFilters = {
  type: 'all',
  channel: 'all',
  statuses: [],
  period: { from: '', to: '' },
  amounts: {}
};

/** What the service is asked for; a filter that isn't set stays out. */
export function salesQuery(
  scope: InvoiceScope,
  filters: InvoiceFilters,
  { page, perPage, search, sort }: ListQuery
): InvoiceSearch {
  const { type, channel, statuses, company, period, amounts } = filters;
  return {
    sales_type: 'sales',
    page,
    per_page: perPage,
    sort_by: sort?.column as InvoiceSearch['sort_by'],
    sort_dir: sort?.direction,
    search: search || undefined,
    ...(scope === 'foreign'
      ? { type: 'foreign' }
      : { exclude_foreign: true, type: type === 'all' ? undefined : type }),
    company: company?.name,
    status: statusWords(channel, statuses).join(',') || undefined,
    date_from: period.from || undefined,
    date_to: period.to || undefined,
    amount_min: amounts.min,
    amount_max: amounts.max
  };
}

export type InvoiceLinkTarget = { invoiceId: string; invoiceNumber: string; statuses: string[] };

/** What an address asks of the list: to show some statuses, and to open an invoice. */
export function readInvoiceLink(query: URLSearchParams): InvoiceLinkTarget {
  const statuses = (query.get('status') ?? '').split(',').filter(Boolean);
  return {
    invoiceId: query.get('invoiceId') ?? '',
    invoiceNumber: query.get('invoice_number') ?? '',
    statuses: statuses.length === 0 && query.get('filter') === 'new' ? ['New'] : statuses
  };
}
