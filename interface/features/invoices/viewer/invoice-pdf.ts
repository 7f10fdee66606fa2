import { getInvoicePdf } from '#contract/invoices.ts';
import { apiClient } from '#core/http.ts';

/**
 * Fetched when it is first looked at, printed or saved. A draft is fetched again once its version has changed;
 * what is issued stays the same on paper until it is cancelled.
 */
export class InvoicePdf {
  #load?: { key: string; answer: Promise<Blob> };

  read(id: string, edition: number | 'issued' | 'cancelled' = 'issued'): Promise<Blob> {
    const key = `${id}:${edition}`;
    if (this.#load?.key !== key) {
      const load = { key, answer: apiClient.call(getInvoicePdf, { params: { invoiceId: id } }) };
      load.answer.catch(() => {
        if (this.#load === load) this.#load = undefined;
      });
      this.#load = load;
    }
    return this.#load.answer;
  }
}
