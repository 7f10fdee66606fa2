import type { Invoice } from '#contract/invoices.ts';
import type { CsvColumn } from '#core/csv.ts';
import { translate } from '#core/language.svelte.ts';
import { shownStatus } from '#domain/invoice-status.ts';
import { statusLabel } from '../status-label.ts';

export const salesColumns = (): CsvColumn<Invoice>[] => [
  { label: translate('invoices.invoiceNumber'), value: (invoice) => invoice.invoice_number },
  { label: translate('invoices.buyer'), value: (invoice) => invoice.client_firm_name },
  { label: translate('partners.pib'), value: (invoice) => invoice.client_pib },
  { label: translate('invoices.invoiceDate'), value: (invoice) => invoice.invoice_date, isDay: true },
  { label: translate('invoices.dueDate'), value: (invoice) => invoice.invoice_due_date, isDay: true },
  { label: translate('common.type'), value: (invoice) => translate(`invoices.types.${invoice.type}`) },
  { label: translate('common.status'), value: (invoice) => statusLabel(shownStatus(invoice)) },
  { label: translate('invoices.netAmount'), value: (invoice) => Number(invoice.total_amount) },
  { label: translate('common.total'), value: (invoice) => Number(invoice.total_to_pay) },
  { label: translate('invoices.currency'), value: (invoice) => invoice.currency }
];
