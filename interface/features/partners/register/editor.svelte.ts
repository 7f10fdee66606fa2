import { isAxiosError } from 'axios';
import { addPartner, changePartner, type Partner } from '#contract/partners.ts';
import { findPartnerFault, partnerRules } from '#domain/partner-check.ts';
import { currentRegion } from '#core/addresses.ts';
import { notifySettingsChanged } from '#core/app-events.svelte.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { FormChanges } from '#core/leave-guard.ts';
import { reportError, reportSuccess } from '#core/toasts.svelte.ts';
import type { RegisterBuyer } from '../registers/company-register.ts';
import { describeFault, type DescribedFault } from './faults.ts';
import type { PartnersRegister } from './store.svelte.ts';

type PartnerForm = Omit<Partner, 'id' | 'company_id' | 'activity_id' | 'version'>;

const emptyForm: PartnerForm = {
  firm_name: '',
  client_type: 'legal',
  pib: '',
  mb: '',
  jmbg: '',
  jbkjs: '',
  address: '',
  city: '',
  zip: '',
  country: '',
  phone: '',
  email: '',
  contact_person: ''
};

/** The form in which a partner is written, new or not. */
export class PartnerEditor {
  isOpen = $state(false);
  editing = $state.raw<Partner>();
  form = $state({ ...emptyForm });
  fault = $state.raw<DescribedFault>();
  isSaving = $state(false);

  readonly rules = $derived(partnerRules(currentRegion(), this.editing?.country));

  readonly #register: PartnersRegister;
  readonly #changes = new FormChanges(() => this.form);
  mayClose = this.#changes.mayBeLost;
  /** Tells the service that a repeated save is the same partner. */
  #operationId = '';
  /** None once the user has heard that somebody else changed the partner: his next save counts. */
  #seenVersion: number | undefined;

  constructor(register: PartnersRegister) {
    this.#register = register;
  }

  openNew = () => {
    this.editing = undefined;
    this.form = { ...emptyForm };
    this.fault = undefined;
    this.#operationId = crypto.randomUUID();
    this.#changes.start();
    this.isOpen = true;
  };

  openPartner = (partner: Partner) => {
    this.editing = partner;
    this.form = formOf(partner);
    this.fault = undefined;
    this.#seenVersion = partner.version;
    this.#changes.start();
    this.isOpen = true;
  };

  /** A number that the new type has no field for must not be saved unseen. */
  setClientType(type: Partner['client_type']) {
    this.form.client_type = type;
    this.fault = undefined;
    if (type === 'legal') this.form.jmbg = '';
    else this.form.jbkjs = '';
  }

  fillFromRegister({ firm_name, pib, mb, jbkjs, address, city, zip }: RegisterBuyer) {
    Object.assign(this.form, { firm_name, pib, mb, jbkjs, address, city, zip });
    this.fault = undefined;
  }

  /** Answers the field that must be mended first, where there is one. */
  async save(): Promise<string | undefined> {
    const companyId = this.editing?.company_id ?? companyStore.id;
    if (this.isSaving || !companyId) return;
    const form = trimmed(this.form);
    if (currentRegion() === 'rs') form.country = 'RS';
    const fault = findPartnerFault(form, this.rules);
    this.fault = fault && describeFault(fault, this.rules);
    if (this.fault) {
      reportError(this.fault.text);
      return this.fault.field;
    }

    this.isSaving = true;
    const body = { ...form, company_id: companyId, activity_id: '' };
    try {
      const stored = this.editing ? await this.#change(this.editing.id, body) : await this.#add(body);
      reportSuccess(this.editing ? 'success.partnerUpdated' : 'success.partnerAdded');
      this.isOpen = false;
      await this.#register.keep(stored);
      notifySettingsChanged('partners');
    } catch (error) {
      if (isAxiosError(error) && error.response?.status === 409) this.#seenVersion = undefined;
      reportFailedDeed(this.editing ? 'errors.updatingPartner' : 'errors.addingPartner', error, {
        VERSION_CONFLICT: 'errors.recordChangedMeanwhile'
      });
    } finally {
      this.isSaving = false;
    }
  }

  async #add(body: PartnerForm & { company_id: string }) {
    const stored = await apiClient.call(addPartner, { body: { ...body, operation_id: this.#operationId } });
    // An earlier try may have been saved although its answer was lost. What was typed since must arrive too.
    const isSame = fields.every((field) => !stored?.id || stored[field] === body[field]);
    return isSame ? stored : apiClient.call(changePartner, { body: { ...body, id: stored.id } });
  }

  #change(id: string, body: PartnerForm & { company_id: string }) {
    return apiClient.call(changePartner, { body: { ...body, id, version: this.#seenVersion } });
  }
}

const fields = Object.keys(emptyForm) as (keyof PartnerForm)[];

const formOf = (partner: Partner) =>
  Object.fromEntries(fields.map((field) => [field, partner[field]])) as PartnerForm;

const trimmed = (form: PartnerForm) =>
  Object.fromEntries(Object.entries(form).map(([field, text]) => [field, text.trim()])) as PartnerForm;
