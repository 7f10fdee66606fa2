import { listBankAccounts } from '#contract/bank-accounts.ts';
import type { Invoice, InvoiceDraftData, InvoiceForm } from '#contract/invoices.ts';
import { searchInvoices } from '#contract/invoices.ts';
import { invoiceTypeOf, isCorrectionNote, isProforma, type InvoiceType } from '#domain/invoice-types.ts';
import { categoryOfRate, defaultTaxCategory } from '#domain/tax.ts';
import { defaultUnit, isUnitCode, normalizeUnitCode } from '#domain/units.ts';
import { currentRegion } from '#core/addresses.ts';
import { coreApi } from '#core/core-api.ts';
import { isCancelled } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { createRequestScope } from '#core/request-scope.ts';
import { InvoiceLines, type LineRules } from '../lines/invoice-lines.svelte.ts';
import { findLinesFault } from '../lines/line-faults.ts';
import { rateAbroad, WrittenInvoice } from '../written-invoice.svelte.ts';
import { BuyerAdvances } from './advances.svelte.ts';
import { InvoiceBuyer } from './buyer.svelte.ts';
import { LinkableDespatchAdvices } from './despatch-advices.svelte.ts';
import { findFormFaults } from './faults.ts';
import { applyTypeCode, newDomesticForm, type DomesticForm } from './form-record.ts';
import { correctedType, listSourceDocuments, sourceOf } from './source-documents.ts';

const unitCode = (unit: string) => {
  const code = normalizeUnitCode(unit);
  return isUnitCode(code) ? code : defaultUnit;
};

const linesAtHome: LineRules = {
  isDomestic: true,
  defaultCategory: defaultTaxCategory,
  defaultUnit,
  readUnit: unitCode
};
/** Other countries have rates of their own, which each line and article names. */
const linesAbroad = (form: DomesticForm): LineRules => ({
  isDomestic: false,
  defaultCategory: categoryOfRate(0),
  defaultUnit: '',
  readUnit: (unit) => unit.trim(),
  categoryOfRate,
  rateFor: (articleRate) => rateAbroad(form, articleRate)
});

/** An invoice to a buyer at home while it is being written. */
export class DomesticInvoice extends WrittenInvoice {
  /** Another tax law: free units, tax numbers of any form, no exchange. */
  readonly isEuropean = currentRegion() === 'eu';
  readonly form = $state(newDomesticForm());
  readonly lines = new InvoiceLines(this.isEuropean ? linesAbroad(this.form) : linesAtHome);
  readonly advances = new BuyerAdvances(this.form, () => this.lines.totals);
  readonly despatchAdvices = new LinkableDespatchAdvices();
  readonly buyer = new InvoiceBuyer(this.form, () => {
    this.followBuyer();
    this.loadAdvances();
    void this.loadSourceInvoices();
  });

  #issuedInvoices = $state.raw<Invoice[]>([]);
  sourcesState = $state<'loading' | 'failed' | 'ready'>('ready');
  readonly #sourceRequests = createRequestScope();

  readonly #formFaults = $derived.by(() => findFormFaults(this.form, this));
  readonly #linesFault = $derived.by(() => {
    if (this.lines.rows.length === 0) return translate('invoices.addAtLeastOneItem');
    const units = this.isEuropean ? undefined : coreApi.getMeasureUnits().map(({ value }) => value);
    const fault = findLinesFault(this.lines, units);
    if (fault) return fault;
    // Invoices deduct an advance at one rate.
    const hasSeveralRates = this.form.type === '386' && this.lines.totals.groups.length > 1;
    return hasSeveralRates ? translate('invoices.form.failures.advanceOfSeveralRates') : undefined;
  });
  readonly faults = $derived.by(() => (this.wasChecked ? this.#formFaults : {}));
  readonly linesFault = $derived.by(() => (this.wasChecked ? this.#linesFault : undefined));
  readonly isComplete = $derived.by(
    () => this.buyer.chosenId !== '' && Object.keys(this.#formFaults).length === 0 && !this.#linesFault
  );

  /** The articles of the law that free a delivery of the chosen category from tax. */
  readonly exemptions = $derived.by(() => {
    if (this.isEuropean) return [];
    const chosen = coreApi.getTaxCategories().find(({ value }) => value === this.lines.taxCategory);
    return Object.entries(chosen?.osnove ?? {}).map(([value, label]) => ({ value, label }));
  });
  readonly isExempt = $derived.by(() => this.exemptions.length > 0);

  readonly sourceDocuments = $derived.by(() => listSourceDocuments(this.form, this.#issuedInvoices));
  /** The invoices that this note corrects, as far as the company has issued them itself. */
  readonly corrected = $derived.by(() => {
    const named = new Set(this.form.odobrenje_docs.map(({ id }) => id));
    return this.#issuedInvoices.filter(({ id }) => named.has(id));
  });
  readonly goesToExchange = $derived.by(
    () => this.buyer.exchangeStatus === 'sef' && !isProforma(this.form.type) && !this.isEuropean
  );

  faultOf(field: keyof DomesticForm) {
    const fault = this.faults[field];
    return fault && translate(fault);
  }

  startNew(type: InvoiceType) {
    applyTypeCode(this.form, type);
  }

  /** One category for the whole invoice; where the law has a single reason for it, that one holds. */
  chooseTaxCategory(category: string) {
    this.lines.applyTaxCategoryToLines(category);
    this.form.tax_exemption_reason = this.exemptions.length === 1 ? this.exemptions[0]!.value : '';
  }

  /** Where nobody chooses a category: that of the articles, as far as they agree. */
  followArticles() {
    const categories = new Set(
      this.lines.rows.map(
        ({ sellable_id }) =>
          this.catalogue.articles.find(({ id }) => id === sellable_id)?.tax_category ?? defaultTaxCategory
      )
    );
    const category = categories.size === 1 ? [...categories][0]! : defaultTaxCategory;
    // The reason for an exemption may have been chosen already.
    if (category !== this.lines.taxCategory) this.chooseTaxCategory(category);
  }

  /** Fills the form from a stored invoice. */
  fill({ invoice, items }: InvoiceDraftData) {
    const known = Object.keys(this.form);
    const stored = Object.entries(invoice).filter(([field, value]) => known.includes(field) && value != null);
    Object.assign(this.form, Object.fromEntries(stored), {
      type: invoiceTypeOf(invoice.type),
      invoice_lang: invoice.invoice_lang || this.form.invoice_lang,
      odobrenje_docs: invoice.source_invoices ?? []
    });
    this.keepRates();
    this.number.value = invoice.invoice_number ?? '';
    this.lines.taxCategory = invoice.tax_category || this.lines.rules.defaultCategory;
    this.lines.load(items);
    this.advances.restore(invoice.applied_advances);
    this.checkAccount();
    this.buyer.chosenId = invoice.client_firm_name ? 'new' : '';
    if (this.buyer.chosenId) this.buyer.refresh();
  }

  /** Whether the invoice can be issued as it is; from now on its faults show. */
  async check() {
    this.lines.addStartedLine();
    // The exchange may know that this buyer needs more, and the account may still be on its way.
    await Promise.all([this.buyer.exchangeCheck, this.arrival()]);
    this.wasChecked = true;
    const isBuyerIncomplete = Object.keys(this.faults).some((field) => field.startsWith('client_'));
    if (isBuyerIncomplete) this.buyer.isEditing = true;
    return this.isComplete;
  }

  /** What is sent and stored; the service gives the final number and computes the amounts anew. */
  toRecord(): InvoiceForm {
    const { odobrenje_docs: documents, ...form } = $state.snapshot(this.form);
    const corrected = isCorrectionNote(form.type) ? form.odobrenje_type : undefined;
    const isOfPeriod = corrected === 'period';
    return {
      ...form,
      avans_payment_date: form.type === '386' ? form.avans_payment_date : '',
      period_from: isOfPeriod ? form.period_from : '',
      period_to: isOfPeriod ? form.period_to : '',
      is_foreign: false,
      invoice_number: this.number.value,
      tax_category: this.lines.taxCategory,
      total_to_pay: this.lines.totals.total_to_pay,
      applied_advances: this.advances.applied,
      source_invoices: corrected && !isOfPeriod ? documents : []
    };
  }

  override loadAdvances() {
    void this.advances.load();
  }

  override loadAccounts(signal?: AbortSignal) {
    return this.loadEditBankAccounts(signal);
  }

  async loadEditBankAccounts(signal?: AbortSignal) {
    const request = apiClient.call(listBankAccounts, { signal });
    // Not that of the main account, which can be one for payments from abroad.
    const [accounts, currency] = await Promise.allSettled([request, coreApi.loadDefaultInvoiceCurrency()]);
    if (currency.status === 'fulfilled') this.useCurrency(currency.value);
    if (accounts.status === 'fulfilled') this.useAccounts(accounts.value, this.form.currency);
    else if (!isCancelled(accounts.reason)) console.error('Failed to fetch bank accounts:', accounts.reason);
  }

  /** The company's newest invoices of the buyer, for credit and debit notes to name. */
  async loadSourceInvoices() {
    if (!isCorrectionNote(this.form.type)) return;
    const { isCurrent, signal } = this.#sourceRequests.begin();
    this.#issuedInvoices = [];
    this.sourcesState = 'loading';
    try {
      const { data } = await apiClient.call(searchInvoices, {
        query: {
          sales_type: 'sales',
          type: correctedType(this.form),
          exclude_foreign: !this.isEuropean,
          company: this.form.client_pib || this.form.client_firm_name || undefined,
          sort_by: 'invoice_date',
          sort_dir: 'desc',
          per_page: 200
        },
        signal
      });
      if (!isCurrent()) return;
      this.#issuedInvoices = data;
      this.sourcesState = 'ready';
      this.recogniseSources();
    } catch (error) {
      if (!isCurrent()) return;
      this.sourcesState = 'failed';
      console.error('Failed to fetch invoices to correct:', error);
    }
  }

  /** A number that the company has issued is that invoice, though it was typed. */
  recogniseSources() {
    this.form.odobrenje_docs = this.form.odobrenje_docs.map((document) => {
      const known = this.sourceDocuments.find(({ name }) => name === document.invoice_number);
      return document.id || !known ? document : sourceOf(known.invoice);
    });
  }
}
