import type { InvoiceSearch } from '#contract/invoices.ts';
import type { ListQuery } from '#components/table/server-list.svelte.ts';
import type { ExpenseCategory } from '#domain/expense-categories.ts';
import {
  filterQuery,
  noFilters,
  pageQuery,
  type InvoiceFilters,
  type InvoiceScope
} from '#features/invoices/index.ts';

export type PurchaseFilters = InvoiceFilters & { expenseCategory: ExpenseCategory | '' };

export const noPurchaseFilters: PurchaseFilters = { ...noFilters, expenseCategory: '' };

/** The currency tells the lists apart: suppliers at home may ask for euros, too. */
export const purchaseQuery = (
  scope: InvoiceScope,
  filters: PurchaseFilters,
  list: ListQuery
): InvoiceSearch => ({
  sales_type: 'purchase',
  ...pageQuery(list),
  currency_scope: scope,
  ...filterQuery(filters),
  expense_category: filters.expenseCategory || undefined
});
