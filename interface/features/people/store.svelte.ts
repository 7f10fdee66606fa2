import type { Answer, Body } from '#contract/endpoint.ts';
import {
  changeCompanyUser,
  listCompanyUsers,
  listRolePrograms,
  listRoles,
  listWaysIn,
  withdrawInvitation,
  type CompanyRole,
  type CompanyUser,
  type OpenInvitation
} from '#contract/people.ts';
import { listLinkedEmails } from '#contract/accountant-delivery.ts';
import { endAccountantAccess } from '#contract/accountant.ts';
import { Action } from '#core/action.svelte.ts';
import { notifySettingsChanged } from '#core/app-events.svelte.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { createRequestScope } from '#core/request-scope.ts';
import { reportError } from '#core/toasts.svelte.ts';
import { signedInUser } from '#core/tokens.svelte.ts';
import { memberFailures } from './failures.ts';

export const nameOf = ({ name, username }: Pick<CompanyUser, 'name' | 'username'>) => name || username;
const isAdministrator = ({ permissions }: Pick<CompanyUser, 'permissions'>) => permissions.includes('*');

type RoleChange = { member: CompanyUser; role: CompanyRole };
/** Somebody leaves, or gets a role with which he may do less, and by these ways he would still get in. */
export type LessAccess = Partial<RoleChange> &
  Pick<RoleChange, 'member'> & { ways?: Answer<typeof listWaysIn> };

export const giveRole = ({ member, role }: RoleChange, ended?: Partial<Body<typeof changeCompanyUser>>) =>
  apiClient.call(changeCompanyUser, {
    body: {
      company_id: companyStore.id ?? '',
      user_id: member.user_id,
      role_id: role.id,
      known_role_id: member.role_id,
      ...ended
    }
  });

/** Who works in the company, and in which roles. */
export class People {
  /** Missing until the first answer. */
  members = $state.raw<CompanyUser[]>();
  invitations = $state.raw<OpenInvitation[]>([]);
  /** The firm that keeps the books; without a name there is none. */
  accountant = $state.raw({ firm_name: '', linked: [] as string[] });
  roles = $state.raw<CompanyRole[]>();
  /** What is asked before somebody loses rights. */
  lessening = $state.raw<LessAccess>();
  /** API keys and webhooks by which people whose role has become smaller may go on reading. */
  programs = $state.raw<string[]>([]);
  customRolesEnabled = $state(false);
  customRolesReadOnly = $state(false);

  #lessenedRoleIds: string[] = [];
  readonly #memberRequests = createRequestScope();
  readonly #roleRequests = createRequestScope();
  readonly #administratorCount = $derived(this.members?.filter(isAdministrator).length ?? 0);
  readonly #rolesById = $derived(new Map(this.roles?.map((role) => [role.id, role])));

  /** An answer from before the last change would bring back whoever has just been removed. */
  loadMembers = async (signal?: AbortSignal) => {
    const { isCurrent } = this.#memberRequests.begin();
    const [{ users, invitations }, { data: accountant }] = await Promise.all([
      apiClient.call(listCompanyUsers, { signal }),
      apiClient.call(listLinkedEmails, { signal })
    ]);
    if (!isCurrent()) return;
    this.members = users;
    this.invitations = invitations;
    this.accountant = accountant;
  };

  loadRoles = async (signal?: AbortSignal) => {
    const { isCurrent } = this.#roleRequests.begin();
    const answer = await apiClient.call(listRoles, { signal });
    if (!isCurrent()) return;
    this.roles = answer.roles;
    this.customRolesEnabled = answer.custom_roles_enabled;
    this.customRolesReadOnly = answer.custom_roles_read_only;
  };

  /** A change of people changes what the roles say of themselves, and the other way round. */
  changed = async () => {
    notifySettingsChanged('access');
    await Promise.all([this.loadMembers(), this.loadRoles(), this.#findPrograms()]);
  };

  rolesChanged = (lessenedRoleIds: string[]) => {
    this.#lessenedRoleIds = lessenedRoleIds;
    return this.changed();
  };

  async #findPrograms() {
    try {
      const found = await Promise.all(
        this.#lessenedRoleIds.map((roleId) => apiClient.call(listRolePrograms, { params: { roleId } }))
      );
      this.programs = [...new Set(found.flat())];
    } catch (error) {
      reportFailedDeed('roles.programsNotRead', error);
    }
  }

  roleOf = (member: { role_id: string | null }) => this.#rolesById.get(member.role_id ?? '');
  isSelf = (member: CompanyUser) => member.user_id === signedInUser();
  /** Without him nobody could do everything any more. */
  isLastAdministrator = (member: CompanyUser) => isAdministrator(member) && this.#administratorCount <= 1;

  readonly changeRole = new Action<RoleChange>({
    label: 'access.saveChanges',
    icon: 'lucide:save',
    success: 'success.userUpdated',
    failed: 'errors.updatingUser',
    failures: memberFailures,
    run: (change) => giveRole(change),
    refreshes: () => this.changed()
  });

  /** Answers whether it is done: he is asked about first who would go on reading in other ways what his role forbids. */
  askToChangeRole = async (change: RoleChange) => {
    const ways = await apiClient
      .call(listWaysIn, { params: { userId: change.member.user_id }, query: { role_id: change.role.id } })
      .catch((error: unknown) => void reportFailedDeed('errors.updatingUser', error));
    if (!ways) return false;
    if (ways.links + ways.partners.length + ways.programs.length === 0) return this.changeRole.start(change);
    this.lessening = { ...change, ways };
    return false;
  };

  /** Asks before somebody is removed, unless nobody could manage the company then. */
  askToRemove = (member: CompanyUser) => {
    if (this.isLastAdministrator(member)) reportError('access.cannotRemoveLastAdmin');
    else this.lessening = { member };
  };

  readonly endAccountant = new Action({
    label: 'knjigovodja.access.end',
    icon: 'lucide:user-x',
    question: () => ({
      title: translate('knjigovodja.access.question', { values: { name: this.accountant.firm_name } }),
      message: translate('knjigovodja.access.text'),
      danger: true
    }),
    success: 'knjigovodja.access.ended',
    run: () => apiClient.call(endAccountantAccess),
    refreshes: () => this.loadMembers()
  });

  readonly withdraw = new Action<OpenInvitation>({
    label: 'access.withdrawInvitation',
    icon: 'lucide:x',
    success: 'access.invitationWithdrawn',
    failed: 'access.invitationNotWithdrawn',
    run: ({ id: invitationId }) => apiClient.call(withdrawInvitation, { params: { invitationId } }),
    refreshes: () => this.changed()
  });
}
