import { addPartner, changePartner, searchPartners, type Partner } from '#contract/partners.ts';
import { findPartnerFaults, partnerRules } from '#domain/partner-check.ts';
import { currentRegion } from '#core/addresses.ts';
import { notifySettingsChanged } from '#core/app-events.svelte.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { RecordEditor } from '#core/record-editor.svelte.ts';
import { reportError } from '#core/toasts.svelte.ts';
import type { RegisterBuyer } from '../registers/company-register.ts';
import { describeFault } from './faults.ts';
import type { PartnersRegister } from './store.svelte.ts';

type PartnerForm = Omit<Partner, 'id' | 'company_id' | 'activity_id' | 'version'>;
type PartnerToSave = PartnerForm & Pick<Partner, 'company_id' | 'activity_id'>;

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
export class PartnerEditor extends RecordEditor<PartnerForm, Partner, PartnerToSave> {
  readonly rules = $derived(partnerRules(currentRegion(), this.editing?.country));
  /** What is wrong shows once the user has tried to save, and until it is mended. */
  #wasChecked = $state(false);
  readonly faults = $derived.by(() => (this.#wasChecked ? this.#findFaults(toStore(this.form)) : []));

  /** Another one with this tax number: mostly the same company once more, but branches may share theirs. */
  readonly namesake = $derived.by(() => {
    const { pib } = toStore(this.form);
    return pib && this.#register.items.find((other) => other.pib === pib && other.id !== this.editing?.id);
  });

  readonly #register: PartnersRegister;

  constructor(register: PartnersRegister) {
    super(
      emptyForm,
      {
        create: (body) => apiClient.call(addPartner, { body }),
        update: (id, body) => apiClient.call(changePartner, { body: { ...body, id } })
      },
      {
        formOf,
        read: async (id) => (await apiClient.call(searchPartners, { query: { ids: id } }))[0],
        labels: {
          firm_name: 'partners.firmName',
          client_type: 'partners.clientType',
          pib: 'partners.pib',
          mb: 'partners.mb',
          jmbg: { text: 'JMBG' },
          jbkjs: { text: 'JBKJS' },
          address: 'partners.address',
          city: 'partners.city',
          zip: 'partners.zip',
          country: 'partners.country',
          phone: 'partners.phone',
          email: 'partners.email',
          contact_person: 'partners.contactPerson'
        }
      }
    );
    this.#register = register;
  }

  get fault() {
    return this.faults[0];
  }

  #findFaults = (form: PartnerForm) =>
    findPartnerFaults(form, this.rules).map((fault) => describeFault(fault, this.rules));

  openNew = () => {
    this.open({ ...emptyForm });
  };

  openPartner = (partner: Partner) => {
    this.openRecord(partner);
  };

  protected override open(form: PartnerForm, partner?: Partner) {
    this.#wasChecked = false;
    super.open(form, partner);
  }

  /** A number that the new type has no field for must not be saved unseen. */
  setClientType(type: Partner['client_type']) {
    this.form.client_type = type;
    this.#wasChecked = false;
    if (type === 'legal') this.form.jmbg = '';
    else this.form.jbkjs = '';
  }

  fillFromRegister({ firm_name, pib, mb, jbkjs, address, city, zip }: RegisterBuyer) {
    Object.assign(this.form, { firm_name, pib, mb, jbkjs, address, city, zip });
  }

  async save() {
    const companyId = this.editing?.company_id ?? companyStore.id;
    if (this.isSaving || !companyId) return;
    const form = toStore(this.form);
    if (currentRegion() === 'rs') form.country = 'RS';
    this.#wasChecked = true;
    if (this.fault) return this.failure.keep(reportError(this.fault.text));

    const partner = { ...form, company_id: companyId, activity_id: '' };
    try {
      const success = this.editing ? 'success.partnerUpdated' : 'success.partnerAdded';
      const stored = await this.store(partner, success);
      await this.#register.keep(stored);
      notifySettingsChanged('partners');
    } catch (error) {
      const failed = this.editing ? 'errors.updatingPartner' : 'errors.addingPartner';
      this.failure.keep(
        reportFailedDeed(failed, error, { VERSION_CONFLICT: 'errors.recordChangedMeanwhile' })
      );
    }
  }
}

const fields = Object.keys(emptyForm) as (keyof PartnerForm)[];

const formOf = (partner: Partner) =>
  Object.fromEntries(fields.map((field) => [field, partner[field]])) as PartnerForm;

/** A number that is pasted brings blanks along. */
const toStore = (form: PartnerForm) =>
  Object.fromEntries(
    Object.entries(form).map(([field, text]) => [
      field,
      field === 'pib' ? text.replace(/\s/g, '') : text.trim()
    ])
  ) as PartnerForm;
