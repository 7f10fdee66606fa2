import type { Invoice } from '#contract/invoices.ts';
import { reportFailure } from '#core/failures.ts';
import { decideAction, refreshInvoice, type Decision } from '#features/invoices/index.ts';

/** Accepting or rejecting an invoice from the list: what is asked, and what the user writes to the supplier. */
export class InvoiceDecision {
  isAsking = $state(false);
  invoice = $state.raw<Invoice>();
  decision = $state<Decision>('accept');
  reason = $state('');
  /** What is missing shows once the user has tried to go on. */
  wasChecked = $state(false);
  /** Rejecting is for good, and the supplier reads why. */
  readonly lacksReason = $derived(this.decision === 'reject' && !this.reason.trim());

  readonly #decide = decideAction(() => ({ invoice: this.invoice!, reason: this.reason.trim() }));

  get isBusy() {
    return this.#decide.isBusy(this.decision);
  }

  /** Asked the same again, the user finds what he had written. */
  ask(invoice: Invoice, decision: Decision) {
    if (invoice.id !== this.invoice?.id || decision !== this.decision) this.reason = '';
    this.invoice = invoice;
    this.decision = decision;
    this.wasChecked = false;
    this.isAsking = true;
  }

  async confirm() {
    this.wasChecked = true;
    if (this.lacksReason) return;
    const { id } = this.invoice!;
    await this.#decide.start(this.decision);
    this.isAsking = false;
    // Also after a failure: somebody else may have decided meanwhile, or only the answer was lost.
    await refreshInvoice(id).catch((error: unknown) => reportFailure(error));
  }
}
