import {
  adminRoles,
  changeAccess,
  grantAccess,
  listCompanyDevices,
  listCompanyPeople,
  removeAccess,
  type CompanyPersonEntry,
  type UserDeviceSummary
} from '#contract/admin-companies.ts';
import type { CompanyRole } from '#contract/people.ts';
import { Action } from '#core/action.svelte.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import type { FailureTexts } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';

type Loaded = {
  people: CompanyPersonEntry[];
  roles: CompanyRole[];
  customRolesEnabled: boolean;
  customRolesReadOnly: boolean;
};
export type Person = { id: string; name: string; username: string };

/** What both sides say, the company's page and the person's. */
export const accessFailures = {
  ALREADY_MEMBER: 'companyUsers.errors.ALREADY_MEMBER',
  LAST_ADMINISTRATOR: 'access.keepOneAdmin',
  INHERITED_ACCESS: 'admin.inheritedAccess'
} satisfies FailureTexts;

/** Who gets into a company, in which role, and from which devices. */
export class CompanyEntry {
  devices = $state.raw<Record<string, UserDeviceSummary>>({});

  readonly companyId: string;
  /** Loads the people and the roles again. */
  readonly #reload: () => unknown;

  constructor(companyId: string, reload: () => unknown) {
    this.companyId = companyId;
    this.#reload = reload;
  }

  load = async (signal: AbortSignal): Promise<Loaded> => {
    const options = { params: { companyId: this.companyId }, signal };
    const [{ items: people }, answer] = await Promise.all([
      apiClient.call(listCompanyPeople, options),
      apiClient.call(adminRoles.list, options)
    ]);
    return {
      people,
      roles: answer.roles,
      customRolesEnabled: answer.custom_roles_enabled,
      customRolesReadOnly: answer.custom_roles_read_only
    };
  };

  loadDevices = async (signal: AbortSignal) => {
    const { items } = await apiClient.call(listCompanyDevices, {
      params: { companyId: this.companyId },
      signal
    });
    this.devices = Object.fromEntries(items.map((item) => [item.user_id, item]));
  };

  readonly granting = new DialogForm<{ person?: Person; role_id: string }>(
    { role_id: '' },
    {
      findFault: ({ person, role_id: roleId }) => {
        if (!person) return { field: 'person', text: 'admin.choosePerson' };
        return roleId ? undefined : { field: 'role_id', text: 'roles.chooseRoleRequired' };
      },
      failures: accessFailures,
      send: ({ person, role_id }, operation_id) =>
        apiClient.call(grantAccess, {
          body: { user_id: person!.id, company_id: this.companyId, role_id, operation_id }
        }),
      done: () => {
        reportSuccess('admin.accessGranted');
        return this.#reload();
      }
    }
  );

  readonly changing = new DialogForm<{ user_id: string; role_id: string }>(
    { user_id: '', role_id: '' },
    {
      findFault: ({ role_id: roleId }) =>
        roleId ? undefined : { field: 'role_id', text: 'roles.chooseRoleRequired' },
      failures: accessFailures,
      send: (form) => apiClient.call(changeAccess, { body: { ...form, company_id: this.companyId } }),
      done: () => {
        reportSuccess('admin.permissionsUpdated');
        return this.#reload();
      }
    }
  );

  readonly remove = new Action<CompanyPersonEntry>({
    label: 'common.remove',
    icon: 'lucide:user-minus',
    question: ({ username, user_id: userId }) => ({
      title: translate('admin.removeAccessConfirm'),
      message: translate('admin.removeAccessMessage', { values: { company: username || userId } }),
      danger: true
    }),
    success: 'admin.accessRemoved',
    failures: accessFailures,
    run: ({ user_id }) => apiClient.call(removeAccess, { body: { user_id, company_id: this.companyId } }),
    refreshes: () => this.#reload()
  });
}
