import type { Answer } from '#contract/endpoint.ts';
import { decideInvoice, type Invoice } from '#contract/invoices.ts';
import { Action } from '#core/action.svelte.ts';
import { codeOf } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';

export type Decision = 'accept' | 'reject';

/** The buyer's word on a received invoice; it goes to the supplier through the exchange and is final. */
export const decideAction = (
  read: () => { invoice: Partial<Pick<Invoice, 'e_invoice_id'>>; reason: string },
  ondecided?: () => unknown
) =>
  new Action<Decision, Answer<typeof decideInvoice>>({
    label: 'preview.decide',
    icon: 'lucide:circle-check',
    success: ({ message }, decision) =>
      message ?? translate('invoices.acceptRejectSuccess', { values: { decision } }),
    failed: 'invoices.acceptRejectError',
    failures: { INVOICE_DECIDED: 'preview.alreadyDecided' },
    refreshes: ondecided,
    run: async (decision) => {
      const { invoice, reason } = read();
      try {
        return await apiClient.call(decideInvoice, {
          body: { e_invoice_id: exchangeIdOf(invoice), decision, reason }
        });
      } catch (error) {
        // Somebody else was faster, and what he said is to be seen.
        if (codeOf(error) === 'INVOICE_DECIDED') void ondecided?.();
        throw error;
      }
    }
  });

/** Of "12-A" the figures alone would name another invoice. */
function exchangeIdOf({ e_invoice_id: id = '' }: Partial<Pick<Invoice, 'e_invoice_id'>>) {
  if (!/^\d+$/.test(id)) throw new Error(`"${id}" is no number of the exchange`);
  return Number(id);
}
