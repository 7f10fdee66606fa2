import type { BankAccount } from '#contract/bank-accounts.ts';
import type { InvoiceForm } from '#contract/invoices.ts';
import { searchPartners, type Partner } from '#contract/partners.ts';
import { isProforma } from '#domain/invoice-types.ts';
import { usualRateFor } from '#domain/tax.ts';
import { currentRegion } from '#core/addresses.ts';
import { companyData } from '#core/company-data.ts';
import { reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import type { PartnerSearch } from '#features/partners/index.ts';
import type { BuyerAdvances } from './domestic-form/advances.svelte.ts';
import type { DomesticForm } from './domestic-form/form-record.ts';
import type { ForeignForm } from './foreign-form/form-record.ts';
import { LineCatalogue } from './lines/catalogue.svelte.ts';
import type { InvoiceLines } from './lines/invoice-lines.svelte.ts';
import { InvoiceNumber } from './next-number.svelte.ts';

type Buyer = Parameters<typeof usualRateFor>[1];

/** Nothing before the company's record is there. */
const homeCountry = () => companyData.current?.country ?? '';

/** The rate of a new line in a company abroad. At home an article may have a lower one of its own. */
export function rateAbroad(buyer: Buyer, articleRate?: string) {
  const usual = usualRateFor(homeCountry(), buyer);
  return usual === '0' ? usual : (articleRate ?? usual);
}

const usualOf = (accounts: BankAccount[]) => accounts.find(({ is_default }) => is_default) ?? accounts[0];

/** An invoice while it is being written: what is the same for buyers at home and abroad. */
export abstract class WrittenInvoice {
  abstract readonly form: DomesticForm | ForeignForm;
  abstract readonly lines: InvoiceLines;
  abstract loadAccounts(signal?: AbortSignal): Promise<void>;
  abstract readonly advances: BuyerAdvances;
  abstract loadAdvances(): void;
  abstract readonly buyer: { partners: Partner[]; readonly partnerSearch: PartnerSearch };
  readonly catalogue = new LineCatalogue();
  readonly number = new InvoiceNumber();

  #accountsArrival: Promise<void> | undefined;
  /** Those into which the buyer can pay. */
  accounts = $state.raw<BankAccount[]>([]);
  /** The company has none into which this invoice could be paid. */
  lacksAccount = $state(false);
  readonly account = $derived.by(() => this.accounts.find(({ id }) => id === this.form.bank_account_id));

  /** The buyer for whom the lines have their rates. */
  #taxedBuyer: Buyer = {};
  /** A buyer at home usually pays VAT; companies that are free of it know why. */
  readonly lacksTax = $derived.by(
    () =>
      currentRegion() === 'eu' &&
      !isProforma(this.form.type) &&
      this.lines.totals.total > 0 &&
      this.lines.totals.pdv === 0 &&
      usualRateFor(homeCountry(), this.form) !== '0'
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

  /** The lines of a stored invoice have the rates that its buyer was given. */
  protected keepRates() {
    this.#taxedBuyer = { ...this.form };
  }

  protected followBuyer() {
    const home = homeCountry();
    if (!home || !this.lines.rules.rateFor) return;
    const before = usualRateFor(home, this.#taxedBuyer);
    this.keepRates();
    if (usualRateFor(home, this.form) !== before) this.catalogue.followBuyer(this.lines);
  }

  /** Prices of articles and paid advances hold in one currency. */
  followCurrency = () => {
    this.catalogue.followCurrency(this.lines, this.form.currency);
    this.loadAdvances();
  };

  /**
   * A stored account that is still there stays, and so does a currency that was chosen: the prices are in it. Others get
   * the usual account, best one in `currency`.
   */
  protected useAccounts(accounts: BankAccount[], currency?: string) {
    this.accounts = accounts;
    this.lacksAccount = accounts.length === 0;
    const inCurrency = accounts.filter((account) => account.currency === currency);
    const account = this.account ?? usualOf(inCurrency) ?? usualOf(accounts);
    this.form.bank_account_id = account?.id ?? '';
    this.useCurrency(account?.currency ?? '');
  }

  /** What was stored may name no account, or one that is gone; the form may know the others already. */
  protected checkAccount() {
    if (this.accounts.length > 0) this.useAccounts(this.accounts, this.form.currency);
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
