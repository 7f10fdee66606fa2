/*
 * Keeps all roles of a company as drafts that can be edited side by side, and stores those that
 * differ from what the service holds. A save goes through the drafts one by one: first name and
 * permissions, then each changed drive, and what has been answered counts as stored at once. If
 * somebody else changed the same role, his version is merged into the draft and the save still
 * fails, so the user sees it before trying again. After every save, roles that shrank are looked
 * up for ways by which their people could still get in.
 */
import type { adminRoles } from '#contract/admin-companies.ts';
import {
  changeRole,
  changeRoleDrive,
  createRole,
  deleteRole,
  endWaysIn,
  listPermissions,
  listRoleDrives,
  listRoles,
  listWaysIn,
  type CompanyRole,
  type RoleDrive
} from '#contract/people.ts';
import type { Body } from '#contract/endpoint.ts';
import type { PermissionKey } from '#contract/permissions.ts';
import { Action } from '#core/action.svelte.ts';
import { codeOf, failureReason, isCancelled, reportFailedDeed, type FailureTexts } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { mayLose } from '#core/leave-guard.ts';
import { Operation } from '#core/operation.ts';
import { OwnChanges } from '#core/own-changes.ts';
import { whileSaving } from '#core/savings.svelte.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { hasWays, type LessAccess } from '../less-access.ts';

const failures = {
  ROLE_NAME_TAKEN: 'roles.nameTaken',
  ROLE_FORBIDDEN: 'companyUsers.errors.ROLE_FORBIDDEN',
  ROLE_IN_USE: 'roles.reassignBeforeDelete',
  LAST_ADMINISTRATOR: 'access.keepOneAdmin',
  VERSION_CONFLICT: 'errors.recordChangedMeanwhile'
} satisfies FailureTexts;

/**
 * The names must match those in adminRoles, as the manager calls either set by the same keys.
 */
const ownRequests = {
  list: listRoles,
  permissions: listPermissions,
  create: createRole,
  change: changeRole,
  delete: deleteRole,
  drives: listRoleDrives,
  changeDrive: changeRoleDrive,
  waysIn: listWaysIn,
  endWaysIn
};

/** Whose roles they are: those of the company in which the user works, or of one that an operator looks after. */
export type RoleScope = { requests: typeof ownRequests | typeof adminRoles; companyId?: string };

/**
 * The mask of allowed rights by workspace id.
 */
type Drives = Record<string, number>;
const masksOf = (drives: RoleDrive[]): Drives =>
  Object.fromEntries(drives.map(({ workspace_id, allow_mask }) => [workspace_id, allow_mask]));
/**
 * Order doesn't count: switching a right off and on turns [a, b] into [b, a], and the role is
 * still unchanged. Keys must not occur twice.
 */
const isSame = (one: readonly string[], other: readonly string[]) =>
  one.length === other.length && one.every((key) => other.includes(key));

/** One role as it stands in the table; it may be new, or differ from what the service keeps. */
export class RoleDraft {
  /**
   * A new role has no id until it is stored, so the draft brings a key of its own.
   */
  readonly key = crypto.randomUUID();
  /**
   * Belongs to the draft and not to one save, so that a second try after a lost answer is still
   * the same creation.
   */
  readonly creation = new Operation<Pick<CompanyRole, 'name' | 'permissions'>>();
  /**
   * What the service last confirmed; name, permissions and drives below are what the user is
   * editing.
   */
  stored = $state.raw<CompanyRole>();
  storedDrives = $state.raw<Drives>({});
  name = $state('');
  permissions = $state.raw<PermissionKey[]>([]);
  drives = $state<Drives>({});
  isRenaming = $state(false);
  #known: { permissions: PermissionKey[]; drives: Drives } = { permissions: [], drives: {} };

  /**
   * First take, then know: what is remembered as known is read from what was just stored.
   */
  constructor(role?: CompanyRole, drives: RoleDrive[] = []) {
    this.take(role, masksOf(drives));
    this.know();
    this.isRenaming = !role;
  }

  readonly mayEverything = $derived(this.permissions.includes('*'));
  readonly hasOtherRights = $derived(
    !this.stored ||
      this.name.trim() !== this.stored.name ||
      !isSame(this.permissions, this.stored.permissions)
  );
  /**
   * A drive the service has no mask for counts as 0, so setting such a drive to 0 is no change.
   */
  readonly changedDrives = $derived(
    Object.entries(this.drives).filter(([id, mask]) => mask !== (this.storedDrives[id] ?? 0))
  );
  readonly isChanged = $derived(this.hasOtherRights || this.changedDrives.length > 0);

  /** From now on it counts as smaller only once it holds less than now. */
  know() {
    this.#known = { permissions: this.stored?.permissions ?? [], drives: this.storedDrives };
  }

  /** Whether its people may do less than it was last known for. */
  get isLessened() {
    // Compares stored values, not edits. Known mask 3 and stored mask 1 give 3 & ~1 = 2, a lost
    // right; known 1 and stored 3 give 0. A role holding "*" can't be smaller, whatever its drives
    // say.
    const held = this.stored?.permissions ?? [];
    const { permissions, drives } = this.#known;
    return (
      !held.includes('*') &&
      (!permissions.every((key) => held.includes(key)) ||
        Object.entries(drives).some(([id, mask]) => (mask & ~(this.storedDrives[id] ?? 0)) !== 0))
    );
  }

  /**
   * Overwrites name, permissions and drives with the stored state, so edits not yet sent are lost
   * unless the caller keeps them. The drives are copied, or editing them would change storedDrives
   * too and hide the difference.
   */
  take(role: CompanyRole | undefined, drives = this.storedDrives) {
    this.stored = role;
    this.storedDrives = drives;
    this.name = role?.name ?? '';
    this.permissions = role?.permissions ?? [];
    this.drives = { ...drives };
  }

  toggle(key: PermissionKey) {
    this.permissions = this.permissions.includes(key)
      ? this.permissions.filter((held) => held !== key)
      : [...this.permissions, key];
  }
}

/** All roles side by side while they are being changed. */
export class RoleManager {
  /** Missing until the first answer. */
  drafts = $state.raw<RoleDraft[]>();
  workspaces = $state.raw<RoleDrive[]>([]);
  grantable = $state.raw<PermissionKey[]>([]);
  isSaving = $state(false);
  failure = $state('');
  /** What is asked about roles that have become smaller, one after the other. */
  lessened = $state.raw<LessAccess[]>([]);

  readonly isChanged = $derived(this.drafts?.some((draft) => draft.isChanged) ?? false);
  readonly hasNameless = $derived(this.drafts?.some((draft) => !draft.name.trim()) ?? false);
  readonly #onchanged: () => unknown;
  readonly #requests: RoleScope['requests'];
  /**
   * Goes along as params with every request; companyId stays undefined for the user's own company.
   */
  readonly #company: { companyId?: string };

  constructor(onchanged: () => unknown, { requests, companyId }: RoleScope = { requests: ownRequests }) {
    this.#onchanged = onchanged;
    this.#requests = requests;
    this.#company = { companyId };
  }

  load = async (signal?: AbortSignal) => {
    const params = this.#company;
    const [{ roles }, { grantable }] = await Promise.all([
      apiClient.call(this.#requests.list, { params, signal }),
      apiClient.call(this.#requests.permissions, { params, signal })
    ]);
    // The answers keep the order of the roles, which is why drives[place] below belongs to the
    // role at the same place.
    const drives = await Promise.all(
      roles.map(({ id: roleId }) =>
        apiClient.call(this.#requests.drives, { params: { ...params, roleId }, signal })
      )
    );
    // Nothing is set before all answers are there, so a failed or cancelled load leaves the table
    // as it was. A successful one replaces the drafts together with their unsaved edits.
    this.grantable = grantable;
    // The names of the drives are taken from the first role's answer; without roles there are
    // none.
    this.workspaces = drives[0] ?? [];
    this.drafts = roles.map((role, place) => new RoleDraft(role, drives[place]));
  };

  add = () => {
    this.drafts = [...(this.drafts ?? []), new RoleDraft()];
  };

  drop = (draft: RoleDraft) => {
    this.drafts = this.drafts?.filter((other) => other !== draft);
  };

  /** Each role is safe once the service has answered: after a failure only the others are sent again. */
  save = async () => {
    if (this.isSaving || this.hasNameless) return false;
    this.isSaving = true;
    this.failure = '';
    try {
      await whileSaving(this.#storeChanged());
      reportSuccess('roles.saved');
      return true;
    } catch (error) {
      if (!isCancelled(error)) this.failure = failureReason(error, failures);
      return false;
    } finally {
      // Also after a failure, since roles stored before it may have shrunk. isSaving stays true
      // meanwhile, which keeps a second save and the closing of the window away.
      await this.#findWays();
      this.isSaving = false;
      await this.#onchanged();
    }
  };

  /** Their people may go on reading by links, shares and programs what the roles no longer allow. */
  async #findWays() {
    // A draft that was never stored has nothing known that it could lose, so stored is there for
    // all that remain.
    const lessened = this.drafts?.filter((draft) => draft.isLessened) ?? [];
    try {
      const found = await Promise.all(lessened.map((draft) => this.#findWaysOf(draft.stored!)));
      // Only after every lookup has succeeded: if one fails, none is marked as known and the next
      // save asks about all of them again.
      for (const draft of lessened) draft.know();
      this.lessened = found.flatMap((question) => question ?? []);
    } catch (error) {
      reportFailedDeed('roles.waysNotRead', error);
    }
  }

  async #findWaysOf({ id: role_id, name }: CompanyRole): Promise<LessAccess | undefined> {
    const params = this.#company;
    const ways = await apiClient.call(this.#requests.waysIn, { params, query: { role_id } });
    // No question where nobody has another way in; the caller drops the undefined.
    if (!hasWays(ways)) return;
    return {
      title: translate('roles.lessTitle', { values: { name } }),
      note: translate('roles.lessNote'),
      label: translate('roles.endWays'),
      icon: 'lucide:ban',
      success: 'roles.waysEnded',
      failures,
      ways,
      isLess: true,
      send: (ended) => apiClient.call(this.#requests.endWaysIn, { params, body: { role_id, ...ended } })
    };
  }

  async #storeChanged() {
    // One after the other, and the first failure ends the loop. Whether a draft is changed is
    // looked at in its turn, so those stored by an earlier try are passed over.
    for (const draft of this.drafts ?? []) if (draft.isChanged) await this.#store(draft);
  }

  async #store(draft: RoleDraft) {
    // The edited drives are held here because take() resets them to the stored ones; they are put
    // back before the loop over the drives.
    const { stored, drives } = draft;
    const body = { name: draft.name.trim(), permissions: draft.permissions };
    if (!stored) {
      const role = await draft.creation.send(
        body,
        (sent, operation_id) =>
          apiClient.call(this.#requests.create, { params: this.#company, body: { ...sent, operation_id } }),
        ({ id, version }) => this.#change(id, { ...body, version })
      );
      draft.take(role);
    } else if (draft.hasOtherRights) {
      try {
        draft.take(await this.#change(stored.id, { ...body, version: stored.version }));
      } catch (error) {
        // The draft catches up first, and the error is thrown all the same: the user should see
        // the merged role before it is sent again.
        if (codeOf(error) === 'VERSION_CONFLICT') await this.#catchUp(draft, stored, error);
        throw error;
      }
    }
    draft.drives = drives;
    // The list is read once, at the start, so storing a drive inside the loop doesn't disturb it.
    for (const [workspaceId, allow_mask] of draft.changedDrives) {
      const params = { ...this.#company, roleId: draft.stored!.id, workspaceId };
      // known_mask names the mask this change starts from, by which a change made by somebody else
      // in between can be noticed.
      const body = { allow_mask, known_mask: draft.storedDrives[workspaceId] ?? 0 };
      try {
        await apiClient.call(this.#requests.changeDrive, { params, body });
      } catch (error) {
        if (codeOf(error) === 'VERSION_CONFLICT') await this.#catchUpDrives(draft, params.roleId, error);
        throw error;
      }
      // Noted drive by drive: if the third of three fails, the next save sends only that one.
      draft.storedDrives = { ...draft.storedDrives, [workspaceId]: allow_mask };
    }
    draft.isRenaming = false;
  }

  /** What somebody else has changed of the role stands in the table then, and the next try counts. */
  #catchUp(draft: RoleDraft, stored: CompanyRole, error: unknown) {
    const rightsOf = ({ name, permissions }: Pick<CompanyRole, 'name' | 'permissions'>) => ({
      name,
      permissions: [...permissions]
    });
    // Starts from the role as it was before the edits, so that own changes can be told from those
    // of others. Drives are not part of it and keep their edits.
    const own = new OwnChanges<ReturnType<typeof rightsOf>, CompanyRole>(
      {
        read: async (id) => {
          const { roles } = await apiClient.call(this.#requests.list, { params: this.#company });
          return roles.find((role) => role.id === id);
        },
        formOf: rightsOf,
        labels: { name: 'roles.name' },
        written: () => rightsOf(draft),
        fill: (rights) => Object.assign(draft, rights),
        // Sets the new base with its version; without it the next try would meet the same conflict
        // again.
        started: (role) => (draft.stored = role)
      },
      rightsOf(stored)
    );
    return own.catchUp(stored.id, error);
  }

  #catchUpDrives(draft: RoleDraft, roleId: string, error: unknown) {
    const own = new OwnChanges<Drives, Drives>(
      {
        read: async () =>
          masksOf(await apiClient.call(this.#requests.drives, { params: { ...this.#company, roleId } })),
        formOf: (drives) => drives,
        labels: Object.fromEntries(
          this.workspaces.map(({ workspace_id: id, workspace_name: text }) => [id, { text }])
        ),
        // A copy, so that later edits in the table don't reach into the comparison.
        written: () => ({ ...draft.drives }),
        fill: (drives) => (draft.drives = drives),
        started: (drives) => (draft.storedDrives = drives)
      },
      draft.storedDrives
    );
    return own.catchUp(roleId, error);
  }

  #change(roleId: string, body: Body<typeof changeRole>) {
    return apiClient.call(this.#requests.change, { params: { ...this.#company, roleId }, body });
  }

  readonly remove = new Action<RoleDraft>({
    label: 'common.delete',
    icon: 'lucide:trash-2',
    question: ({ name }) => ({
      title: translate('roles.deleteQuestion', { values: { name } }),
      message: translate('roles.deleteNote'),
      danger: true
    }),
    success: 'roles.deleted',
    failures,
    // Needs a stored role; a new one has no id yet and is taken out by drop alone. The draft
    // leaves the table after the service has agreed.
    run: async (draft) => {
      const params = { ...this.#company, roleId: draft.stored!.id };
      await apiClient.call(this.#requests.delete, { params });
      this.drop(draft);
    },
    refreshes: () => this.#onchanged()
  });

  mayClose = () => !this.isSaving && mayLose(() => this.isChanged);
}
