import { listBankAccounts } from '#contract/bank-accounts.ts';
import type { InvoiceDraftData, InvoiceForm } from '#contract/invoices.ts';
import { categoryOfRate } from '#domain/tax.ts';
import { defaultUnit } from '#domain/units.ts';
import { currentRegion } from '#core/addresses.ts';
import { coreApi } from '#core/core-api.ts';
import { isCancelled } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { LastFailure, reportError } from '#core/toasts.svelte.ts';
import { BuyerAdvances } from '../domestic-form/advances.svelte.ts';
import { InvoiceLines } from '../lines/invoice-lines.svelte.ts';
import { findLinesFault } from '../lines/line-faults.ts';
import { rateAbroad, WrittenInvoice } from '../written-invoice.svelte.ts';
import { isForeignAccount, isForeignCurrency } from './abroad.ts';
import { ForeignBuyer } from './buyer.svelte.ts';
import { findForeignFaults, type ForeignFault } from './faults.ts';
import { newForeignForm, readForeignForm, type ForeignForm } from './form-record.ts';

/** Pieces. Companies abroad have a word of their own for them, which stands for the code. */
const usualUnit = () => (currentRegion() === 'eu' ? defaultUnit : 'kom');

/** An invoice or proforma to a buyer abroad while it is being written. */
export class ForeignInvoice extends WrittenInvoice {
  readonly form = $state(newForeignForm());
  readonly lines = new InvoiceLines({
    isDomestic: false,
    defaultCategory: categoryOfRate(0),
    defaultUnit: usualUnit(),
    readUnit: (unit) => unit.trim() || usualUnit(),
    categoryOfRate,
    // A company abroad writes to buyers at home here, too; exports from Serbia are untaxed.
    rateFor: (articleRate) => (currentRegion() === 'eu' ? rateAbroad(this.form, articleRate) : '0')
  });
  /** In Serbia only invoices at home follow advances. */
  readonly followsAdvances = currentRegion() === 'eu';
  readonly advances = new BuyerAdvances(this.form, () => this.lines.totals);
  readonly buyer = new ForeignBuyer(this.form, () => {
    this.followBuyer();
    this.loadAdvances();
  });

  #hasAccounts = false;

  readonly #faults = $derived.by(() =>
    findForeignFaults(this.form, {
      accounts: this.accounts,
      averageDiscount: this.lines.averageDiscount,
      lineCount: this.lines.rows.length,
      region: currentRegion()
    })
  );
  readonly #linesFault = $derived.by(() => findLinesFault(this.lines));
  readonly linesFault = $derived.by(() => (this.wasChecked ? this.#linesFault : undefined));
  readonly #toldFault = new LastFailure();

  startNew(type: ForeignForm['type']) {
    Object.assign(this.form, newForeignForm(type));
  }

  /** Fills the form from a stored invoice; its buyer is recognised among the partners that are loaded. */
  fill({ invoice, items = [] }: InvoiceDraftData) {
    const stored = readForeignForm(invoice);
    Object.assign(this.form, stored, {
      // The account's currency takes the place of one that can't be invoiced abroad.
      currency: isForeignCurrency(stored.currency) ? stored.currency : ''
    });
    this.keepRates();
    this.number.value = invoice.invoice_number ?? '';
    this.lines.averageDiscount = invoice.average_discount ?? '';
    this.lines.load(items);
    this.advances.restore(invoice.applied_advances);
    this.checkAccount();
    this.buyer.recognise();
    this.loadAdvances();
  }

  /** What is missing shows once the user has tried to save; what he chose or typed wrongly, at once. */
  faultOf(field: ForeignFault['field']) {
    const isEntered =
      field === 'average_discount' || (field === 'client_country' && this.form.client_country !== '');
    const fault = this.#faults.find((known) => known.field === field);
    return fault && (this.wasChecked || isEntered) ? translate(fault.beside) : undefined;
  }

  /** Tells the user the first thing that is wrong; answers whether there is none. */
  async validateForeignInvoice() {
    this.lines.addStartedLine();
    // Whoever is quicker than the service isn't told that he has no account.
    await this.arrival();
    this.wasChecked = true;
    this.#toldFault.takeBack();
    const text = this.#faults[0]?.text ?? this.#linesFault;
    if (!text) return true;
    this.#toldFault.keep(reportError(text));
    // The faults of a buyer show in his fields.
    if (this.buyer.state === 'selected' && this.#faults.some(({ field }) => field.startsWith('client_'))) {
      this.buyer.isEditing = true;
    }
    return false;
  }

  /** What is sent and stored; the service gives the final number and computes the amounts anew. */
  toRecord(): InvoiceForm {
    const form = $state.snapshot(this.form);
    return {
      ...form,
      is_foreign: true,
      client_pib: form.client_pib.trim(),
      invoice_number: this.number.value,
      average_discount: this.lines.averageDiscount,
      applied_advances: this.advances.applied,
      total_to_pay: this.lines.totals.total_to_pay,
      tax_exemption_basis: this.exemptions.find(({ value }) => value === form.tax_exemption_reason)?.label
    };
  }

  /** The articles of the Serbian law that free an export from tax. */
  get exemptions() {
    const isUntaxed = this.lines.rows.some(({ tax_category: category }) => category === categoryOfRate(0));
    if (!isUntaxed || currentRegion() === 'eu') return [];
    const category = coreApi.getTaxCategories().find(({ value }) => value === categoryOfRate(0));
    return Object.entries(category?.osnove ?? {}).map(([value, label]) => ({ value, label }));
  }

  override loadAdvances() {
    if (this.followsAdvances) void this.advances.load();
  }

  override loadAccounts(signal?: AbortSignal) {
    return this.loadForeignBankAccounts(signal);
  }

  async loadForeignBankAccounts(signal?: AbortSignal) {
    if (this.#hasAccounts) return;
    try {
      const accounts = await apiClient.call(listBankAccounts, { signal });
      this.useAccounts(accounts.filter(isForeignAccount));
      this.#hasAccounts = !this.lacksAccount;
    } catch (error) {
      if (!isCancelled(error)) console.error('Failed to fetch bank accounts:', error);
    }
    this.useCurrency(coreApi.resolveInvoiceCurrency('', { allowRsd: false }));
  }
}
