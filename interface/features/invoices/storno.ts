import type { Body } from '#contract/endpoint.ts';
import { stornoInvoice, type InvoiceDetail } from '#contract/invoices.ts';
import { Action } from '#core/action.svelte.ts';
import { apiClient } from '#core/http.ts';

/** Cancels an invoice that the exchange holds; the form says which, why, and by what document. */
export const stornoAction = (
  readForm: () => Body<typeof stornoInvoice>,
  oncancelled: (invoice: InvoiceDetail) => unknown
) =>
  new Action({
    label: 'preview.stornoInvoice',
    icon: 'lucide:ban',
    success: 'success.invoiceStorno',
    failed: 'errors.stornoInvoice',
    failures: { NUMBER_TAKEN: 'preview.stornoNumberTaken', ADVANCE_IN_USE: 'preview.advanceInUse' },
    run: async () => oncancelled(await apiClient.call(stornoInvoice, { body: readForm() }))
  });
