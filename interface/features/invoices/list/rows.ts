import type { TableCell } from '#components/table/cells.ts';
import type { Invoice } from '#contract/invoices.ts';
import { aiCategoryLabel } from '#core/ai-category.ts';
import { formatDate } from '#core/format.ts';
import { translate } from '#core/language.svelte.ts';
import { shownStatus } from '#domain/invoice-status.ts';
import { asksForPayment } from '#domain/invoice-types.ts';
import InvoiceStatus from '../InvoiceStatus.svelte';
import { writeInColumn } from '../money.ts';
import { statusLabel } from '../status-label.ts';
import DocumentRelationPanel from './DocumentRelationPanel.svelte';
import type { PreviewReference } from './Reference.svelte';
import { hasRelations } from './relations.ts';

/** An invoice as the columns of a list show it. The head names the currency where all rows share one. */
export const toInvoiceRow = (invoice: Invoice, currency: string, previewReference: PreviewReference) => ({
  id: invoice.id,
  invoice,
  invoice_number: invoice.invoice_number || translate('invoices.noNumber'),
  client_firm_name: invoice.client_firm_name,
  client_pib: invoice.client_pib,
  expense_category: invoice.expense_category && aiCategoryLabel(invoice.expense_category),
  invoice_date: formatDate(invoice.invoice_date),
  invoice_due_date: asksForPayment(invoice.type) ? formatDate(invoice.invoice_due_date) : '',
  status: statusCell(invoice, previewReference),
  total_to_pay: writeInColumn(invoice.total_to_pay, invoice.currency, currency)
});

export type InvoiceRow = ReturnType<typeof toInvoiceRow>;

/** The status, and beside it what else there is to tell: a warning, advances, other documents. */
function statusCell(invoice: Invoice, previewReference: PreviewReference): TableCell {
  const text = statusLabel(shownStatus(invoice));
  return hasRelations(invoice)
    ? { text, component: DocumentRelationPanel, props: { invoice, previewReference } }
    : { text, component: InvoiceStatus, props: { invoice } };
}
