import type { Partner } from '#contract/partners.ts';
import { isProforma } from '#domain/invoice-types.ts';
import { currentRegion } from '#core/addresses.ts';
import { coreApi } from '#core/core-api.ts';
import {
  comparedFields,
  PartnerSearch,
  rememberedBuyers,
  type BuyerEnrichment,
  type KnownBuyer,
  type RegisterBuyer,
  type TypedBuyer
} from '#features/partners/index.ts';
import { emptyBuyer, type DomesticForm } from './form-record.ts';

type ChangedField = (typeof comparedFields)[number] | 'jbkjs';

/** What the public registers had to say about the buyer. */
export type RegistryNotice =
  { kind: 'not_in_nbs' } | { kind: 'updated'; fields: ChangedField[] } | { kind: 'budget_only' };

/** Who the invoice is for: found among the partners or in the register, or typed in. */
export class InvoiceBuyer {
  partners = $state.raw<Partner[]>([]);
  readonly partnerSearch = new PartnerSearch(
    currentRegion() === 'eu' ? undefined : false,
    (found) => (this.partners = found)
  );
  /** "" while nobody is chosen, "new" for who isn't a partner. */
  chosenId = $state('');
  isEditing = $state(false);
  readonly state = $derived.by(() => {
    if (this.chosenId === '') return 'pick';
    return this.isEditing ? 'edit' : 'selected';
  });
  notice = $state.raw<RegistryNotice>();
  /** Whether the buyer receives invoices through the exchange; "" while that isn't known. */
  exchangeStatus = $state<'' | 'sef' | 'no_sef'>('');
  /** Ends when the exchange has said so. */
  exchangeCheck = Promise.resolve();
  readonly #form: DomesticForm;
  /** As the picker gave him: the registers are slow, and what the user corrects meanwhile stays. */
  #chosen: Partial<DomesticForm> = {};
  /** What else of the form depends on the buyer. */
  readonly #onchange: () => void;

  constructor(form: DomesticForm, onchange: () => void) {
    this.#form = form;
    this.#onchange = onchange;
  }

  selectBuyer = (buyer: KnownBuyer) => {
    const partner = this.partners.find(({ id }) => id === buyer.id);
    this.chosenId = partner?.id ?? (buyer.id || 'new');
    this.#fillBuyerFromPartner(partner ?? buyer);
    rememberedBuyers.rememberRecentPartner(partner ?? buyer);
    this.#choose(buyer.jbkjs);
  };

  selectRegistryBuyer = (buyer: RegisterBuyer) => {
    this.chosenId = 'new';
    this.#fillBuyerFromPartner(buyer);
    this.#choose(buyer.jbkjs);
  };

  /** `refresh` is false where the rest of the form is to stay as it is. */
  enterBuyerManually = ({ name, pib }: TypedBuyer, { refresh = true } = {}) => {
    this.chosenId = 'new';
    this.isEditing = true;
    this.notice = undefined;
    Object.assign(this.#form, emptyBuyer, { client_firm_name: name, client_pib: pib });
    if (refresh) this.refresh();
  };

  /** A number that the new type has no field for must not be sent unseen. */
  changeType = () => {
    Object.assign(
      this.#form,
      coreApi.mergeBuyerLookup(this.#form, null),
      this.#form.client_type === 'individual' ? { client_pib: '', client_mb: '' } : { client_jmbg: '' }
    );
    this.refresh();
  };

  backToSearch = () => {
    this.chosenId = '';
    this.isEditing = false;
  };

  /** Takes over what the registers know better, unless the answer is about a former buyer. */
  applyRegistryDiff = ({ partnerId, pib, diff, nbsMissed }: BuyerEnrichment) => {
    if (partnerId ? partnerId !== this.chosenId : pib !== this.#form.client_pib) return;
    const known = comparedFields.filter(
      (field) => diff[field] && this.#form[`client_${field}`] === this.#chosen[`client_${field}`]
    );
    for (const field of known) this.#form[`client_${field}`] = diff[field]!;
    const fields: ChangedField[] = [...known];
    // Several offices may share one tax number: the one that the user has named stays.
    const jbkjs = this.#isOfficeAsChosen ? diff.jbkjs : undefined;
    if (jbkjs !== undefined) {
      this.#form.client_jbkjs = this.#chosen.client_jbkjs = jbkjs;
      fields.push('jbkjs');
    }
    if (!isProforma(this.#form.type)) {
      if (diff.budget_user || diff.crf_eligible || jbkjs) this.#form.posalji_na_crf = true;
      else if (jbkjs === '') Object.assign(this.#form, { posalji_na_crf: false, broj_ugovora: '' });
    }
    if (nbsMissed) this.notice = { kind: 'not_in_nbs' };
    else if (fields.length > 0) this.notice = { kind: 'updated', fields };
    else this.notice = diff.budget_user && { kind: 'budget_only' };
    // The exchange was asked about the former number, and that answer no longer counts.
    if (jbkjs !== undefined) this.checkBuyerExchangeRegistration();
  };

  refresh = () => {
    // Numbers that are pasted bring blanks along.
    for (const field of ['client_pib', 'client_jmbg', 'client_jbkjs'] as const) {
      this.#form[field] = this.#form[field].replace(/\s/g, '');
    }
    this.exchangeStatus = '';
    this.checkBuyerExchangeRegistration();
    this.#onchange();
  };

  checkBuyerExchangeRegistration() {
    this.exchangeCheck = this.#askExchange();
  }

  async #askExchange() {
    const form = this.#form;
    if (isProforma(form.type)) {
      this.exchangeStatus = 'no_sef';
      return;
    }
    if (!form.client_pib || form.client_type === 'individual' || currentRegion() === 'eu') return;
    const asked = { pib: form.client_pib, jbkjs: form.client_jbkjs.trim() };
    const lookup = await coreApi.isOnSef(asked.pib, asked.jbkjs);
    const isCurrent = asked.pib === form.client_pib && asked.jbkjs === form.client_jbkjs.trim();
    if (!isCurrent || lookup.lookup_failed) return;
    const isAsChosen = this.#isOfficeAsChosen;
    Object.assign(form, coreApi.mergeBuyerLookup(form, lookup));
    if (isAsChosen) this.#chosen.client_jbkjs = form.client_jbkjs;
    this.exchangeStatus = lookup.found ? 'sef' : 'no_sef';
  }

  get #isOfficeAsChosen() {
    return this.#form.client_jbkjs === this.#chosen.client_jbkjs;
  }

  #choose(jbkjs = '') {
    this.#chosen.client_jbkjs = jbkjs;
    this.isEditing = false;
    this.notice = undefined;
    Object.assign(this.#form, {
      client_jbkjs: jbkjs,
      posalji_na_crf: jbkjs !== '' && !isProforma(this.#form.type),
      broj_ugovora: ''
    });
    this.refresh();
  }

  #fillBuyerFromPartner(buyer: Partial<KnownBuyer>) {
    this.#chosen = {
      client_firm_name: buyer.firm_name ?? '',
      client_address: buyer.address ?? '',
      client_city: buyer.city ?? '',
      client_zip: buyer.zip ?? '',
      client_country: buyer.country ?? '',
      client_pib: buyer.pib ?? '',
      client_mb: buyer.mb ?? '',
      client_type: buyer.client_type || 'legal',
      client_jmbg: buyer.jmbg ?? '',
      client_email: buyer.email ?? ''
    };
    Object.assign(this.#form, this.#chosen);
  }
}
