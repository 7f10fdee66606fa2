import type { InvoiceDetail } from '#contract/invoices.ts';
import { previewNextNumber } from '#contract/numbering.ts';
import type { NumberingType } from '#domain/invoice-types.ts';
import { reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { createRequestScope } from '#core/request-scope.ts';

/** How an invoice gets its number; one that is stored may be a draft. */
export function numberHint(stored?: InvoiceDetail) {
  const hint = translate('invoices.numberAutoAssignHint');
  return stored?.status === 'draft' ? `${hint} ${translate('invoices.draftNumberHint')}` : hint;
}

/** The number that an invoice has, or would get now. */
export class InvoiceNumber {
  value = $state('');
  readonly #requests = createRequestScope();
  #isFinal = true;

  async loadNext(type: NumberingType, day: string) {
    this.#isFinal = false;
    const { signal, isCurrent } = this.#requests.begin();
    try {
      const answer = await apiClient.call(previewNextNumber, {
        body: { type, day: day || undefined },
        signal
      });
      if (isCurrent()) this.value = answer.next_invoice_number;
    } catch (error) {
      if (isCurrent()) reportFailedDeed('invoices.loadingNextInvoiceNumber', error);
    }
  }

  /** Another year may count anew. */
  followDay(type: NumberingType, day: string) {
    if (!this.#isFinal) void this.loadNext(type, day);
  }
}
