/*
 * Holds the members, invitations, roles and accountant of the company and the deeds that change
 * them. Loading drops answers that a newer request has overtaken. Taking rights from somebody goes
 * through a question kept in lessening, which carries the request to be sent once the user has
 * chosen what should end with it. Most deeds then call changed, which tells the rest of the app
 * and loads people and roles again.
 */
import {
  changeCompanyUser,
  listCompanyUsers,
  listRoles,
  listWaysIn,
  removeCompanyUser,
  withdrawInvitation,
  type CompanyRole,
  type CompanyUser,
  type EndedWays,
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
import { hasWays, type LessAccess } from './less-access.ts';

export const nameOf = ({ name, username }: Pick<CompanyUser, 'name' | 'username'>) => name || username;
const isAdministrator = ({ permissions }: Pick<CompanyUser, 'permissions'>) => permissions.includes('*');

type RoleChange = { member: CompanyUser; role: CompanyRole };

/**
 * Shared by the plain change and by the question, which adds the ways to end; without them nothing
 * is added to the body. known_role_id is the role the user saw when choosing, so a change made
 * meanwhile can be noticed.
 */
const giveRole = ({ member, role }: RoleChange, ended?: EndedWays) =>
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
  customRolesEnabled = $state(false);
  customRolesReadOnly = $state(false);

  /**
   * Members and roles have separate scopes, or loading one would make a running answer for the
   * other count as outdated.
   */
  readonly #memberRequests = createRequestScope();
  readonly #roleRequests = createRequestScope();
  /**
   * Only members count here, not open invitations; 0 until the first answer.
   */
  readonly #administratorCount = $derived(this.members?.filter(isAdministrator).length ?? 0);
  readonly #rolesById = $derived(new Map(this.roles?.map((role) => [role.id, role])));

  /** An answer from before the last change would bring back whoever has just been removed. */
  loadMembers = async (signal?: AbortSignal) => {
    // Taken before the requests go out: the order of asking decides, not the order of answering.
    const { isCurrent } = this.#memberRequests.begin();
    const [{ users, invitations }, { data: accountant }] = await Promise.all([
      apiClient.call(listCompanyUsers, { signal }),
      apiClient.call(listLinkedEmails, { signal })
    ]);
    // All three values come from the same round of answers or stay as they were.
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
    await Promise.all([this.loadMembers(), this.loadRoles()]);
  };

  /**
   * Undefined as long as the roles haven't been loaded.
   */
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
    // Wrapped, so that nothing but the change reaches giveRole, whose second parameter is for the
    // ways to end.
    run: (change) => giveRole(change),
    refreshes: () => this.changed()
  });

  /** Answers whether it is done: he is asked about first who would go on reading in other ways what his role forbids. */
  askToChangeRole = async (change: RoleChange) => {
    const { member, role } = change;
    // Asked with the role he is about to get, before anything is changed. A failure is reported
    // here and leaves ways undefined, so the role stays as it is.
    const ways = await apiClient
      .call(listWaysIn, { query: { user_id: member.user_id, next_role_id: role.id } })
      .catch((error: unknown) => void reportFailedDeed('errors.updatingUser', error));
    if (!ways) return false;
    // Nothing would be left open, so the role is given without a question.
    if (!hasWays(ways)) return this.changeRole.start(change);
    this.lessening = {
      title: translate('access.lessQuestion', { values: { name: nameOf(member) } }),
      note: translate('access.lessNote', { values: { role: role.name } }),
      label: translate('access.giveRole'),
      icon: 'lucide:save',
      success: 'success.userUpdated',
      failures: memberFailures,
      ways,
      send: (ended) => giveRole(change, ended)
    };
    // Not done yet: the role changes only when the question is answered and send runs.
    return false;
  };

  /** Asks before somebody is removed, unless nobody could manage the company then. */
  askToRemove = (member: CompanyUser) => {
    // With two administrators either may be removed; with one left the question isn't even opened.
    if (this.isLastAdministrator(member)) return reportError('access.cannotRemoveLastAdmin');
    // Two ids are in play: the ways are looked up by user_id, while the removal goes by the id of
    // the membership entry.
    const { id, user_id } = member;
    this.lessening = {
      title: translate('access.removeQuestion', { values: { name: nameOf(member) } }),
      note: translate('access.removeNote'),
      label: translate('access.removeUser'),
      icon: 'lucide:user-x',
      success: 'success.accessRevoked',
      failures: memberFailures,
      endsLinks: true,
      // A function here, unlike in askToChangeRole: he is asked about in any case, so the question
      // can open first and read the ways afterwards.
      ways: (signal) => apiClient.call(listWaysIn, { query: { user_id }, signal }),
      send: (ended) =>
        apiClient.call(removeCompanyUser, { body: { company_id: companyStore.id ?? '', id, ...ended } })
    };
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
    // The accountant comes with the members, so the roles needn't be loaded again.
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
