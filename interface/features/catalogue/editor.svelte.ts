import { isAxiosError } from 'axios';
import { addSellable, changeSellable, type Sellable } from '#contract/sellables.ts';
import { allowedTaxRates } from '#domain/tax.ts';
import { currentRegion } from '#core/addresses.ts';
import { notifySettingsChanged } from '#core/app-events.svelte.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { loadDefaultInvoiceCurrency } from '#core/currencies.ts';
import { reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { FormChanges } from '#core/leave-guard.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { findSellableFault, formOf, newSellableForm, recordOf, type SellableFault } from './sellable-form.ts';
import type { Catalogue } from './store.svelte.ts';

/** The form in which an article is written, new or not. */
export class SellableEditor {
  isOpen = $state(false);
  editing = $state.raw<Sellable>();
  form = $state(newSellableForm('rs', 'RSD'));
  fault = $state.raw<SellableFault>();
  isSaving = $state(false);

  readonly #catalogue: Catalogue;
  readonly #changes = new FormChanges(() => this.form);
  mayClose = this.#changes.mayBeLost;
  /** Tells the service that a repeated save is the same article. */
  #operationId = '';
  /** None once the user has heard that somebody else changed the article: his next save counts. */
  #seenVersion: number | undefined;

  constructor(catalogue: Catalogue) {
    this.#catalogue = catalogue;
  }

  openNew = async () => {
    const currency = await loadDefaultInvoiceCurrency();
    this.editing = undefined;
    this.form = newSellableForm(currentRegion(), currency);
    this.fault = undefined;
    this.#operationId = crypto.randomUUID();
    this.#changes.start();
    this.isOpen = true;
  };

  openSellable = (article: Sellable) => {
    this.editing = article;
    this.form = formOf(article, currentRegion());
    this.fault = undefined;
    this.#seenVersion = article.version;
    this.#changes.start();
    this.isOpen = true;
  };

  setTaxCategory(category: string) {
    this.form.tax_category = category;
    this.form.tax = allowedTaxRates(category)[0] ?? '';
  }

  /** Answers the field that must be mended first, where there is one. */
  async save(): Promise<string | undefined> {
    const companyId = this.editing?.company_id ?? companyStore.id;
    if (this.isSaving || !companyId) return;
    const region = currentRegion();
    this.fault = findSellableFault(this.form, region);
    if (this.fault) return this.fault.field;

    this.isSaving = true;
    const body = { ...recordOf(this.form, region), company_id: companyId };
    try {
      const stored = this.editing ? await this.#change(this.editing.id, body) : await this.#add(body);
      reportSuccess(this.editing ? 'success.sellableUpdated' : 'success.sellableAdded');
      this.isOpen = false;
      await this.#catalogue.keep(stored);
      notifySettingsChanged('sellables');
    } catch (error) {
      if (isAxiosError(error) && error.response?.status === 409) this.#seenVersion = undefined;
      reportFailedDeed(this.editing ? 'errors.updatingSellable' : 'errors.addingSellable', error, {
        VERSION_CONFLICT: 'errors.recordChangedMeanwhile'
      });
    } finally {
      this.isSaving = false;
    }
  }

  async #add(body: ReturnType<typeof recordOf> & { company_id: string }) {
    const stored = await apiClient.call(addSellable, { body: { ...body, operation_id: this.#operationId } });
    // An earlier try may have been saved although its answer was lost. What was typed since must arrive too.
    const isSame = Object.entries(body).every(([field, value]) => stored[field as keyof Sellable] === value);
    return isSame ? stored : apiClient.call(changeSellable, { body: { ...body, id: stored.id } });
  }

  #change(id: string, body: ReturnType<typeof recordOf> & { company_id: string }) {
    return apiClient.call(changeSellable, { body: { ...body, id, version: this.#seenVersion } });
  }
}
