import { parseDate } from '@internationalized/date';
import type { InvoiceTemplate } from '#contract/invoice-templates.ts';
import type { InvoiceDraftData } from '#contract/invoices.ts';
import { isProforma } from '#domain/invoice-types.ts';
import { localDay } from '#core/format.ts';

/**
 * The template as an invoice of today, with the same days to pay. What belonged to that one invoice alone, such as
 * the advances that it took, stays behind.
 */
export function invoiceOfToday({ invoice, items, is_foreign }: InvoiceTemplate, today = localDay()) {
  const { invoice_date: issued, invoice_due_date: due } = invoice;
  const daysToPay = due ? parseDate(due).compare(parseDate(issued)) : undefined;
  const foreignType = isProforma(invoice.type) ? 'fp380' : 'f380';
  return {
    invoice: {
      ...invoice,
      type: is_foreign ? foreignType : '380',
      invoice_number: '',
      // An advance or a note may have owed its VAT at another moment.
      nastanak_pdv: undefined,
      period_from: '',
      period_to: '',
      invoice_date: today,
      promet_date: today,
      invoice_due_date: daysToPay === undefined ? '' : parseDate(today).add({ days: daysToPay }).toString(),
      has_avans: false,
      applied_advances: [],
      source_invoices: [],
      despatch_advices: []
    },
    items
  } satisfies InvoiceDraftData;
}
