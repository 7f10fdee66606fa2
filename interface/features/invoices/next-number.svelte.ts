import { previewNextNumber } from '#contract/numbering.ts';
import type { NumberingType } from '#domain/invoice-types.ts';
import { coreApi } from '#core/core-api.ts';
import { reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { createRequestScope } from '#core/request-scope.ts';

/** The number that an invoice has, or would get now. */
export class InvoiceNumber {
  value = $state('');
  readonly #requests = createRequestScope();

  async loadNext(type: NumberingType) {
    const { signal, isCurrent } = this.#requests.begin();
    try {
      const answer = await apiClient.call(previewNextNumber, {
        params: { companyId: coreApi.getCompanyID() ?? '' },
        body: { type },
        signal
      });
      if (isCurrent()) this.value = answer.next_invoice_number;
    } catch (error) {
      if (isCurrent()) reportFailedDeed('invoices.loadingNextInvoiceNumber', error);
    }
  }
}
