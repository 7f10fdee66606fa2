import type { BankAccount } from '#contract/bank-accounts.ts';
import type { InvoiceForm } from '#contract/invoices.ts';
import { searchPartners, type Partner } from '#contract/partners.ts';
import { reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import type { PartnerSearch } from '#features/partners/index.ts';
import type { BuyerAdvances } from './domestic-form/advances.svelte.ts';
import type { DomesticForm } from './domestic-form/form-record.ts';
import type { ForeignForm } from './foreign-form/form-record.ts';
import { Catalogue } from './lines/catalogue.svelte.ts';
import type { InvoiceLines } from './lines/invoice-lines.svelte.ts';
import { InvoiceNumber } from './next-number.svelte.ts';

/** An invoice while it is being written: what is the same for buyers at home and abroad. */
export abstract class WrittenInvoice {
  abstract readonly form: DomesticForm | ForeignForm;
  abstract readonly lines: InvoiceLines;
  abstract loadAccounts(signal?: AbortSignal): Promise<void>;
  abstract readonly advances: BuyerAdvances;
  abstract loadAdvances(): void;
  abstract readonly buyer: { partners: Partner[]; readonly partnerSearch: PartnerSearch };
  readonly catalogue = new Catalogue();
  readonly number = new InvoiceNumber();

  #accountsArrival: Promise<void> | undefined;
  /** Those into which the buyer can pay. */
  accounts = $state.raw<BankAccount[]>([]);
  /** The company has none into which this invoice could be paid. */
  lacksAccount = $state(false);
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
    this.#accountsArrival = this.loadAccounts(signal);
    await Promise.all([
      this.#accountsArrival,
      this.buyer.partnerSearch.search(''),
      this.catalogue.load(signal),
      // A stored proforma has its number for good.
      this.number.value ? undefined : this.number.loadNext(this.form.type, this.form.invoice_date)
    ]);
  }

  /** Ends when currency and advances are there: what is sent sooner can't be saved, or asks for too much money. */
  async arrival() {
    await this.#accountsArrival;
    // A currency that came with the accounts has asked for the advances anew.
    await this.advances.arrival;
  }

  /** Prices of articles and paid advances hold in one currency. */
  followCurrency = () => {
    this.catalogue.followCurrency(this.lines, this.form.currency);
    this.loadAdvances();
  };

  /** A stored account that is still there stays, and so does a currency that was chosen: the prices are in it. */
  protected useAccounts(accounts: BankAccount[]) {
    this.accounts = accounts;
    this.lacksAccount = accounts.length === 0;
    const account = this.account ?? this.usualAccount;
    this.form.bank_account_id = account?.id ?? '';
    this.useCurrency(account?.currency ?? '');
  }

  /** For who has chosen none yet, though he may have written lines. */
  protected useCurrency(currency: string) {
    if (this.form.currency || !currency) return;
    this.form.currency = currency;
    this.followCurrency();
  }

  /** Loads the partners among whom the buyer of a stored invoice may be. */
  async loadPartners({ client_pib: pib, client_firm_name: name }: InvoiceForm, signal: AbortSignal) {
    const find = (search: string) => apiClient.call(searchPartners, { query: { search }, signal });
    try {
      const found = pib ? await find(pib) : [];
      this.buyer.partners = found.length > 0 || !name ? found : await find(name);
    } catch (error) {
      reportFailedDeed('errors.loadingPartners', error);
    }
  }
}
