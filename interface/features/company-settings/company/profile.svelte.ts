import { getCompanyData, type CompanyData } from '#contract/company.ts';
import { saveCompanySettings, type CompanyProfile } from '#contract/company-settings.ts';
import { isEmail } from '#domain/accounts.ts';
import { notifySettingsChanged } from '#core/app-events.svelte.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { confirmDialog } from '#core/confirm.svelte.ts';
import { failureReason, statusOf, type PlainMessageKey } from '#core/failures.ts';
import { stableStringify } from '#core/format.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { OwnChanges } from '#core/own-changes.ts';
import { whileSaving } from '#core/savings.svelte.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';

type Field = keyof CompanyProfile;
const profileOf = (company: CompanyData): CompanyProfile => ({
  name: company.name,
  mb: company.mb,
  jbkjs: company.jbkjs,
  address: company.address,
  city: company.city,
  zip: company.zip,
  phone: company.phone,
  email: company.email,
  owner_name: company.owner_name,
  owner_last_name: company.owner_last_name,
  default_currency: company.default_currency
});

/** The company's own record while it is being changed. */
export class ProfileEditor {
  company = $state.raw<CompanyData>();
  form = $state() as CompanyProfile;
  isSaving = $state(false);
  #tried = $state(false);
  /** Nothing is wrong before the user has tried to save it. */
  readonly faults: Partial<Record<Field, PlainMessageKey>> = $derived(this.#tried ? this.#findFaults() : {});
  readonly isChanged = $derived(
    this.company !== undefined && stableStringify(this.form) !== stableStringify(profileOf(this.company))
  );

  readonly #own = new OwnChanges<CompanyProfile, CompanyData>({
    read: (companyId) => apiClient.call(getCompanyData, { params: { companyId } }),
    formOf: profileOf,
    labels: {
      name: 'createCompany.fields.name',
      mb: 'createCompany.fields.mb',
      jbkjs: { text: 'JBKJS' },
      address: 'createCompany.fields.address',
      zip: 'createCompany.fields.zip',
      city: 'createCompany.fields.city',
      email: 'partners.email',
      phone: 'createCompany.fields.phone',
      default_currency: 'company.defaultCurrency',
      owner_name: 'company.ownerFirstName',
      owner_last_name: 'company.ownerLastName'
    },
    written: () => $state.snapshot(this.form),
    fill: (form) => (this.form = form),
    started: (company) => (this.company = company)
  });

  load = async (companyId: string | null, signal?: AbortSignal) => {
    this.company = undefined;
    if (!companyId) return;
    this.#take(await apiClient.call(getCompanyData, { params: { companyId }, signal }));
  };

  discard = () => this.#take(this.company!);

  /** Answers whether it is saved; what has to be mended first stands in `faults`. */
  save = async () => {
    this.#tried = true;
    if (this.isSaving || Object.keys(this.faults).length > 0) return false;
    return confirmDialog({
      title: translate('common.save'),
      message: translate('common.saveOrDiscard'),
      confirmText: translate('common.save'),
      cancelText: translate('common.cancel'),
      tone: 'success',
      onConfirm: this.#send
    });
  };

  #send = async () => {
    const { id: companyId, version, name } = this.company!;
    this.isSaving = true;
    try {
      const body = { ...$state.snapshot(this.form), version };
      this.#take(await whileSaving(apiClient.call(saveCompanySettings, { params: { companyId }, body })));
    } catch (error) {
      // Once the user has heard that a colleague was quicker, his next save counts, and only for what he has changed.
      if (statusOf(error) === 409) await this.#own.catchUp(companyId, error);
      throw new Error(failureReason(error, { VERSION_CONFLICT: 'errors.recordChangedMeanwhile' }), {
        cause: error
      });
    } finally {
      this.isSaving = false;
    }
    reportSuccess('success.settingsSaved');
    notifySettingsChanged('general');
    const { access } = companyStore;
    if (access?.company_id === companyId && this.form.name !== name) {
      companyStore.setAccess({ ...access, company_name: this.form.name });
    }
  };

  #take(company: CompanyData) {
    this.company = company;
    this.form = profileOf(company);
    this.#own.start();
    this.#tried = false;
  }

  #findFaults() {
    const { name, mb, email } = this.form;
    return {
      ...(!name.trim() && { name: 'createCompany.errors.nameRequired' as const }),
      ...(!mb.trim() && { mb: 'createCompany.errors.mbRequired' as const }),
      ...(email.trim() && !isEmail(email.trim()) && { email: 'companyUsers.errors.EMAIL_INVALID' as const })
    };
  }
}
