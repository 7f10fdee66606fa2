import {
  getMicrosoft365Identity,
  saveMicrosoft365Identity,
  type Microsoft365IdentitySettings
} from '#contract/microsoft365.ts';
import { listRoles, type CompanyRole } from '#contract/people.ts';
import { codeOf, refusedField, reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { FormChanges } from '#core/leave-guard.ts';
import { OwnChanges } from '#core/own-changes.ts';
import { whileSaving } from '#core/savings.svelte.ts';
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

/** What the user can change; a row is known by the role that it names there. */
const writtenOf = (
  settings: Pick<Microsoft365IdentitySettings, 'tenant_id' | 'display_name'> | undefined,
  rows: RoleMappingRow[]
) => ({
  tenant_id: settings?.tenant_id ?? '',
  display_name: settings?.display_name ?? '',
  roles: rows.map((row) => ({ id: row.entraRole.trim(), ...row }))
});
type Written = ReturnType<typeof writtenOf>;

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
  /** Its id is no secret, so it says nothing yet. */
  waitsForSignIn = $state(false);
  readonly isChanged = $derived(this.settings !== undefined && this.#changes.exist());

  readonly #own = new OwnChanges<Written, Microsoft365IdentitySettings>({
    read: async () => (await apiClient.call(getMicrosoft365Identity)).settings,
    formOf: (settings) => writtenOf(settings, this.#rowsOf(settings)),
    labels: {
      tenant_id: 'microsoft365.tenantId',
      display_name: 'microsoft365.displayName',
      roles: 'microsoft365.roles'
    },
    written: () => writtenOf(this.settings, $state.snapshot(this.rows)),
    fill: ({ roles, ...facts }) => {
      if (this.settings) Object.assign(this.settings, facts);
      this.rows = roles.map(({ id: _, ...row }) => row);
    },
    started: (settings) => {
      this.#show(settings);
      this.#changes.start();
    }
  });

  load = async (signal?: AbortSignal) => {
    const [{ settings }, { roles }] = await Promise.all([
      apiClient.call(getMicrosoft365Identity, { signal }),
      apiClient.call(listRoles, { signal })
    ]);
    this.roles = roles;
    this.#show(settings);
    this.#changes.start();
    this.#own.start();
  };

  #show(settings: Microsoft365IdentitySettings) {
    this.settings = { ...this.settings, ...settings };
    this.waitsForSignIn = settings.tenant_id !== '' && !settings.tenant_confirmed;
    this.rows = this.#rowsOf(settings);
  }

  #rowsOf = ({ role_mappings: mappings }: Microsoft365IdentitySettings): RoleMappingRow[] =>
    Object.entries(mappings).map(([entraRole, id]) => ({
      entraRole,
      // The role may have been deleted since.
      companyRole: this.roles.some((role) => role.id === id) ? id : ''
    }));

  addRow = () => void this.rows.push({ entraRole: '', companyRole: '' });
  removeRow = (row: RoleMappingRow) => (this.rows = this.rows.filter((other) => other !== row));

  save = async () => {
    if (!this.settings || this.isSaving) return;
    this.isSaving = true;
    this.isTenantWrong = false;
    const sent = this.#changes.written();
    const { tenant_id: tenantId, display_name: name, ...others } = this.settings;
    try {
      const body = {
        ...others,
        tenant_id: tenantId.trim(),
        display_name: name.trim(),
        role_mappings: mappingsFrom(this.rows)
      };
      const { settings } = await whileSaving(apiClient.call(saveMicrosoft365Identity, { body }));
      this.settings.version = settings.version;
      this.#changes.settle(sent, () => {
        this.#show(settings);
        this.#own.start();
      });
      reportSuccess('microsoft365.identitySaved');
    } catch (error) {
      // What a colleague has saved comes into the form, and the next try counts.
      if (codeOf(error) === 'VERSION_CONFLICT') await this.#own.catchUp('', error);
      this.isTenantWrong = refusedField(error) === 'tenant_id';
      if (!this.isTenantWrong) reportFailedDeed('microsoft365.identitySaveError', error, microsoftFailures);
    } finally {
      this.isSaving = false;
    }
  };
}
