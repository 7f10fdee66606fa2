import type { BankAccount } from '#contract/bank-accounts.ts';
import { listPartners, type Partner } from '#contract/partners.ts';
import { reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import type { DomesticForm } from './domestic-form/form-record.ts';
import type { ForeignForm } from './foreign-form/form-record.ts';
import { Catalogue } from './lines/catalogue.svelte.ts';
import { InvoiceNumber } from './next-number.svelte.ts';

/** An invoice while it is being written: what is the same for buyers at home and abroad. */
export abstract class WrittenInvoice {
  abstract readonly form: DomesticForm | ForeignForm;
  abstract readonly buyer: { partners: Partner[] };
  readonly catalogue = new Catalogue();
  readonly number = new InvoiceNumber();

  /** Those into which the buyer can pay. */
  accounts = $state.raw<BankAccount[]>([]);
  readonly account = $derived.by(() => this.accounts.find(({ id }) => id === this.form.bank_account_id));
  /** For who has chosen none that is still there. */
  readonly usualAccount = $derived.by(
    () => this.accounts.find(({ is_default }) => is_default) ?? this.accounts[0]
  );

  /** What is missing shows once the user has tried to save or issue the invoice. */
  wasChecked = $state(false);
  readonly isDueTooEarly = $derived.by(
    () => this.form.invoice_due_date !== '' && this.form.invoice_due_date < this.form.invoice_date
  );

  /** Each part stands by itself: the form is of use without any of them. */
  async open(signal: AbortSignal) {
    await Promise.all([
      this.loadPartners(signal),
      this.catalogue.load(signal),
      // A stored proforma has its number for good.
      this.number.value ? undefined : this.number.loadNext(this.form.type, this.form.invoice_date)
    ]);
  }

  async loadPartners(signal: AbortSignal) {
    if (this.buyer.partners.length > 0) return;
    try {
      this.buyer.partners = await apiClient.call(listPartners, { signal });
    } catch (error) {
      reportFailedDeed('errors.loadingPartners', error);
    }
  }
}
