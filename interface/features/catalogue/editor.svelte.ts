import type { Sellable } from '#contract/sellables.ts';
import { allowedTaxRates } from '#domain/tax.ts';
import { currentRegion } from '#core/addresses.ts';
import { notifySettingsChanged } from '#core/app-events.svelte.ts';
import { companyData } from '#core/company-data.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { loadDefaultInvoiceCurrency, resolveInvoiceCurrency } from '#core/currencies.ts';
import { codeOf, reportFailedDeed } from '#core/failures.ts';
import { RecordEditor } from '#core/record-editor.svelte.ts';
import { articleCalls, readArticle } from './calls.ts';
import {
  findSellableFault,
  formOf,
  newSellableForm,
  recordOf,
  type SellableFault,
  type SellableForm
} from './sellable-form.ts';
import type { Catalogue } from './store.svelte.ts';

type SellableToSave = ReturnType<typeof recordOf> & { company_id: string };

/** The form in which an article is written, new or not. */
export class SellableEditor extends RecordEditor<SellableForm, Sellable, SellableToSave> {
  fault = $state.raw<SellableFault>();
  readonly #catalogue: Catalogue;

  constructor(catalogue: Catalogue) {
    super(newSellableForm('rs', 'RSD'), articleCalls, {
      formOf: (article) => formOf(article, currentRegion()),
      read: readArticle,
      labels: {
        name: 'common.name',
        sifra: 'sellables.code',
        type: 'sellables.type',
        jm: 'sellables.unit',
        price: 'sellables.price',
        currency: 'sellables.currency',
        tax: 'sellables.vatRate',
        tax_category: 'sellables.taxCategory'
      }
    });
    this.#catalogue = catalogue;
  }

  /** The form waits for nothing: the company's currency comes into it once that is known. */
  openNew = async () => {
    const usual = resolveInvoiceCurrency(companyData.current?.default_currency);
    this.open(newSellableForm(currentRegion(), usual));
    const { form } = this;
    const currency = await loadDefaultInvoiceCurrency();
    // The user may have chosen another one by then.
    if (form.currency === usual) form.currency = currency;
  };

  /** A new article's currency is filled in by the page itself. */
  protected override written() {
    return this.editing ? this.form : { ...this.form, currency: '' };
  }

  openSellable = (article: Sellable) => {
    this.openRecord(article);
  };

  protected override open(form: SellableForm, article?: Sellable) {
    this.fault = undefined;
    super.open(form, article);
  }

  setTaxCategory(category: string) {
    this.form.tax_category = category;
    this.form.tax = allowedTaxRates(category)[0] ?? '';
  }

  async save() {
    const companyId = this.editing?.company_id ?? companyStore.id;
    if (this.isSaving || !companyId) return;
    const region = currentRegion();
    this.fault = findSellableFault(this.form, region);
    if (this.fault) return;

    const article = { ...recordOf(this.form, region), company_id: companyId };
    try {
      const success = this.editing ? 'success.sellableUpdated' : 'success.sellableAdded';
      const stored = await this.store(article, success);
      await this.#catalogue.keep(stored);
      notifySettingsChanged('sellables');
    } catch (error) {
      if (codeOf(error) === 'SKU_TAKEN') {
        this.fault = { field: 'sifra', text: 'inventoryPage.errors.skuTaken' };
        return;
      }
      const failed = this.editing ? 'errors.updatingSellable' : 'errors.addingSellable';
      this.failure.keep(
        reportFailedDeed(failed, error, { VERSION_CONFLICT: 'errors.recordChangedMeanwhile' })
      );
    }
  }
}
