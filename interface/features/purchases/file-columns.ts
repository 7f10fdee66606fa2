/*
 * Builds the column list for exporting invoices: an entry pairs a translated heading with a
 * function that takes the cell's value from one invoice. The list is made anew at each call, so
 * the headings follow the language in use at that moment.
 */
import type { Invoice } from '#contract/invoices.ts';
import { aiCategoryLabel } from '#core/ai-category.ts';
import type { CsvColumn } from '#core/csv.ts';
import { translate } from '#core/language.svelte.ts';
import { shownStatus } from '#domain/invoice-status.ts';
import { statusLabel } from '#features/invoices/index.ts';

/** What the exported files hold of each invoice. */
export const purchaseColumns = (): CsvColumn<Invoice>[] => [
  { label: translate('invoices.invoiceNumber'), value: (invoice) => invoice.invoice_number },
  { label: translate('purchases.supplier'), value: (invoice) => invoice.client_firm_name },
  { label: translate('partners.pib'), value: (invoice) => invoice.client_pib },
  { label: translate('invoices.invoiceDate'), value: (invoice) => invoice.invoice_date, isDay: true },
  {
    label: translate('fiscal.category'),
    // Without a category the empty value goes through as it is, and no label is looked up.
    value: ({ expense_category: category }) => category && aiCategoryLabel(category)
  },
  {
    label: `${translate('fiscal.category')} — ${translate('invoices.itemCodeHeader')}`,
    // The bare code behind the label above; the longer heading keeps the two columns apart.
    value: (invoice) => invoice.expense_category
  },
  { label: translate('common.status'), value: (invoice) => statusLabel(shownStatus(invoice)) },
  { label: translate('common.total'), value: (invoice) => Number(invoice.total_to_pay) },
  { label: translate('invoices.currency'), value: (invoice) => invoice.currency },
  { label: translate('common.type'), value: (invoice) => translate(`invoices.types.${invoice.type}`) },
  { label: translate('invoices.approvedRejectedBy'), value: (invoice) => invoice.created_by }
];
