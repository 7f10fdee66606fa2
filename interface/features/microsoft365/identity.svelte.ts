import {
  getMicrosoft365Identity,
  saveMicrosoft365Identity,
  type Microsoft365IdentitySettings
} from '#contract/microsoft365.ts';
import { listRoles, type CompanyRole } from '#contract/people.ts';
import { codeOf, refusedField, reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { FormChanges } from '#core/leave-guard.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { microsoftFailures } from './failures.ts';

export type RoleMappingRow = { entraRole: string; companyRole: string };

/** Of two rows for the same role the later one counts; a row that lacks a side says nothing yet. */
export function mappingsFrom(rows: RoleMappingRow[]) {
  const named = rows
    .map(({ entraRole, companyRole }) => [entraRole.trim(), companyRole.trim()] as const)
    .filter(([entraRole, companyRole]) => entraRole && companyRole);
  return Object.fromEntries(named);
}

/** To which organisation the company belongs, and what its roles mean here. */
export class Identity {
  /** Missing until the first answer. */
  settings = $state<Microsoft365IdentitySettings>();
  roles = $state.raw<CompanyRole[]>([]);
  rows = $state<RoleMappingRow[]>([]);
  isSaving = $state(false);
  isTenantWrong = $state(false);

  readonly #changes = new FormChanges(() => [
    this.settings?.tenant_id,
    this.settings?.display_name,
    this.rows
  ]);
  readonly isChanged = $derived(this.settings !== undefined && this.#changes.exist());

  load = async (signal?: AbortSignal) => {
    const [{ settings }, { roles }] = await Promise.all([
      apiClient.call(getMicrosoft365Identity, { signal }),
      apiClient.call(listRoles, { signal })
    ]);
    this.roles = roles;
    this.#show(settings);
    this.#changes.start();
  };

  #show(settings: Microsoft365IdentitySettings) {
    this.settings = { ...this.settings, ...settings };
    this.rows = Object.entries(settings.role_mappings).map(([entraRole, id]) => ({
      entraRole,
      // The role may have been deleted since.
      companyRole: this.roles.some((role) => role.id === id) ? id : ''
    }));
  }

  addRow = () => void this.rows.push({ entraRole: '', companyRole: '' });
  removeRow = (row: RoleMappingRow) => (this.rows = this.rows.filter((other) => other !== row));

  save = async () => {
    if (!this.settings || this.isSaving) return;
    this.isSaving = true;
    this.isTenantWrong = false;
    const sent = this.#changes.written();
    const { tenant_id: tenantId, display_name: name, ...others } = this.settings;
    try {
      const { settings } = await apiClient.call(saveMicrosoft365Identity, {
        body: {
          ...others,
          tenant_id: tenantId.trim(),
          display_name: name.trim(),
          role_mappings: mappingsFrom(this.rows)
        }
      });
      this.settings.version = settings.version;
      this.#changes.settle(sent, () => this.#show(settings));
      reportSuccess('microsoft365.identitySaved');
    } catch (error) {
      this.isTenantWrong = refusedField(error) === 'tenant_id';
      if (!this.isTenantWrong) reportFailedDeed('microsoft365.identitySaveError', error, microsoftFailures);
      // The user has heard that a colleague was faster: his next try counts.
      if (codeOf(error) === 'VERSION_CONFLICT') await this.#learnVersion();
    } finally {
      this.isSaving = false;
    }
  };

  async #learnVersion() {
    const answer = await apiClient.call(getMicrosoft365Identity).catch(() => undefined);
    if (answer && this.settings) this.settings.version = answer.settings.version;
  }
}
