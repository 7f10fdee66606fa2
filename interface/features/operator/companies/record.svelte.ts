/*
 * Holds one company as an operator sees it, with the actions on it as a whole. load fills detail,
 * from which company and accountant are read. Actions that change the company hand load to Action
 * as their refreshes, while deletion leads to the list of companies. All requests here name the
 * company through the same #params.
 */
import { goto } from '$app/navigation';
import {
  changeCompanyRegion,
  deleteAdminCompany,
  getAdminCompany,
  removeCompanyAccountant,
  toggleCompanyDisabled,
  type AdminCompanyDetail
} from '#contract/admin-companies.ts';
import { Action } from '#core/action.svelte.ts';
import { failureText, reportFailedDeed } from '#core/failures.ts';
import { formatDate } from '#core/format.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';

type Region = AdminCompanyDetail['company']['region'];

/** The company that an operator looks at, and what he can do with it as a whole. */
export class CustomerRecord {
  /**
   * Raw state reacts to being replaced as a whole; a change inside the loaded detail would not
   * show.
   */
  detail = $state.raw<AdminCompanyDetail>();
  isLoading = $state(false);
  /** Why the first load failed. Later the company stays as it was shown. */
  failure = $state<string>();
  #isAskedAgain = false;

  readonly id: string;
  readonly #params: { companyId: string };

  constructor(id: string) {
    this.id = id;
    this.#params = { companyId: id };
  }

  get company() {
    return this.detail?.company;
  }
  readonly accountant = $derived(
    this.detail?.knjigovodje.find(({ id }) => id === this.detail?.company.knjigovodja_id)
  );

  /** Asked again while it loads, it loads once more, however often it was asked. */
  load = async () => {
    if (this.isLoading) {
      // This caller's promise ends here, before the newer data has arrived.
      this.#isAskedAgain = true;
      return;
    }
    this.isLoading = true;
    this.failure = undefined;
    try {
      this.detail = await apiClient.call(getAdminCompany, { params: this.#params });
    } catch (error) {
      if (this.detail) reportFailedDeed('errors.loadingCompanies', error);
      else this.failure = failureText(error);
    }
    // Must be false before load is called again below, which would otherwise turn back at its
    // first check and just set the mark anew.
    this.isLoading = false;
    if (!this.#isAskedAgain) return;
    this.#isAskedAgain = false;
    void this.load();
  };

  /**
   * Fields are set in their order, so load has to stand above the actions that take it as
   * refreshes. #params is set later, in the constructor, which works because run reads it at the
   * time of the call.
   */
  readonly disable = new Action({
    label: 'admin.disable',
    icon: 'lucide:ban',
    question: () => ({
      title: `${translate('admin.disable')}?`,
      message: `${this.company?.name} - ${translate('admin.disableNote')}`,
      danger: true
    }),
    success: 'success.updated',
    run: () => this.#setDisabled(true),
    refreshes: this.load
  });
  readonly enable = new Action({
    label: 'admin.enable',
    icon: 'lucide:circle-check',
    question: () => ({ title: `${translate('admin.enable')}?`, message: this.company?.name }),
    success: 'success.updated',
    run: () => this.#setDisabled(false),
    refreshes: this.load
  });

  /** The service only turns the state round: after a lost answer, or a colleague's press, it may be there already. */
  async #setDisabled(wanted: boolean) {
    // Asks the service instead of relying on detail, which may be out of date: toggling a company
    // that is already disabled would enable it.
    const { company } = await apiClient.call(getAdminCompany, { params: this.#params });
    if (company.disabled !== wanted) await apiClient.call(toggleCompanyDisabled, { params: this.#params });
  }

  /**
   * Tells, before the deletion is confirmed, on which day data was last exported, so that the
   * operator can still export it first.
   */
  #whatGoes() {
    const at = this.detail?.last_export_at;
    const taken = at
      ? translate('admin.lastExport', { values: { day: formatDate(at) } })
      : translate('admin.neverExported');
    return `${translate('admin.deletionNote')} ${taken}`;
  }

  readonly remove = new Action({
    label: 'common.delete',
    icon: 'lucide:trash-2',
    question: () => ({
      title: translate('confirm.deleteTitle'),
      message: `${this.company?.name} - ${translate('common.warningIrreversible')} ${this.#whatGoes()}`,
      danger: true
    }),
    success: 'success.deleted',
    run: () => apiClient.call(deleteAdminCompany, { params: this.#params }),
    // The company is gone by then, so there is nothing left to load; the list is opened instead.
    refreshes: () => goto('/admin/companies')
  });

  readonly removeAccountant = new Action({
    label: 'admin.removeAccountant',
    icon: 'lucide:unlink',
    question: () => ({
      title: translate('admin.removeAccountant'),
      message: this.accountant?.name,
      danger: true
    }),
    success: 'success.deleted',
    run: () => apiClient.call(removeCompanyAccountant, { params: this.#params }),
    refreshes: this.load
  });

  /**
   * The region's name comes along for the question alone, while the service gets just the region.
   */
  readonly changeRegion = new Action<{ region: Region; name: string }>({
    label: 'admin.regions.changeConfirm',
    icon: 'lucide:globe',
    question: ({ name }) => ({
      title: translate('admin.regions.changeTitle'),
      message: translate('admin.regions.changeMessage', {
        values: { company: this.company?.name ?? '', region: name }
      })
    }),
    success: 'admin.regions.regionChanged',
    failed: 'admin.regions.regionSaveError',
    run: ({ region }) => apiClient.call(changeCompanyRegion, { params: this.#params, body: { region } }),
    refreshes: this.load
  });
}
