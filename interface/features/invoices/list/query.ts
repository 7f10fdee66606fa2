import { orderedByWords, type InvoiceSearch } from '#contract/invoices.ts';
import type { CompanyChoice } from '#components/filter/companies.ts';
import type { ListQuery } from '#components/table/server-list.svelte.ts';
import type { Period } from '#components/table/period.ts';
import { currentRegion } from '#core/addresses.ts';
import { language } from '#core/language.svelte.ts';
import { statusWords, type Channel } from '#domain/invoice-status.ts';
import type { InvoiceType } from '#domain/invoice-types.ts';

/** Companies at home, whose invoices go through the exchange, or companies abroad. */
export type InvoiceScope = 'domestic' | 'foreign';

/** What every list of invoices can be narrowed by. */
export type InvoiceFilters = {
  type: InvoiceType | 'all';
  statuses: string[];
  company?: CompanyChoice;
  period: Period;
  /** Ends that are left out are open. */
  amounts: { min?: number; max?: number };
};

export const noFilters: InvoiceFilters = {
  type: 'all',
  statuses: [],
  period: { from: '', to: '' },
  amounts: {}
};

export const pageQuery = ({ page, perPage, search, sort }: ListQuery) => ({
  page,
  per_page: perPage,
  sort_by: sort?.column as InvoiceSearch['sort_by'],
  sort_dir: sort?.direction,
  language: orderedByWords.some((column) => column === sort?.column) ? language.code : undefined,
  search: search || undefined
});

/** A filter that isn't set stays out. */
export const filterQuery = ({ type, statuses, company, period, amounts }: InvoiceFilters) => ({
  type: type === 'all' ? undefined : type,
  company: company?.name,
  status: statuses.join(',') || undefined,
  date_from: period.from || undefined,
  date_to: period.to || undefined,
  amount_min: amounts.min,
  amount_max: amounts.max
});

export type SalesFilters = InvoiceFilters & { channel: Channel };

export const noSalesFilters: SalesFilters = { ...noFilters, channel: 'all' };

export const salesQuery = (
  scope: InvoiceScope,
  { channel, ...filters }: SalesFilters,
  list: ListQuery
): InvoiceSearch => ({
  sales_type: 'sales',
  ...pageQuery(list),
  ...filterQuery({ ...filters, statuses: statusWords(channel, filters.statuses) }),
  ...scopeQuery(scope)
});

/** A company abroad has one list for all its invoices. */
export function scopeQuery(scope: InvoiceScope): Partial<InvoiceSearch> {
  if (currentRegion() === 'eu') return {};
  return scope === 'foreign' ? { type: 'foreign' } : { exclude_foreign: true };
}

export type InvoiceLinkTarget = {
  invoiceId: string;
  invoiceNumber: string;
  statuses: string[];
  /** The first day of the invoices that are meant. */
  from: string;
};

/** What an address asks of the list: to show some statuses, and to open an invoice. */
export function readInvoiceLink(query: URLSearchParams): InvoiceLinkTarget {
  const read = (name: string) => query.get(name)?.trim() ?? '';
  const statuses = read('status').split(',').filter(Boolean);
  return {
    invoiceId: read('invoiceId'),
    invoiceNumber: read('invoice_number'),
    from: /^\d{4}-\d\d-\d\d$/.exec(read('date_from'))?.[0] ?? '',
    statuses: statuses.length === 0 && read('filter').toLowerCase() === 'new' ? ['New'] : statuses
  };
}
