import { invoiceRefetchStore } from '#features/invoices/index.ts';

/** Counts and lists load again when somebody has acted here, or rejected an invoice in its panel beside them. */
class PayableChanges {
  #deeds = $state(0);
  readonly count = $derived(this.#deeds + (invoiceRefetchStore.current.timestamp ?? 0));
  tell = () => void (this.#deeds += 1);
}

export const payableChanges = new PayableChanges();
