import {
  changeRole,
  changeRoleDrive,
  createRole,
  deleteRole,
  listPermissions,
  listRoleDrives,
  listRoles,
  type CompanyRole,
  type RoleDrive
} from '#contract/people.ts';
import type { PermissionKey } from '#contract/permissions.ts';
import { Action } from '#core/action.svelte.ts';
import { failureReason, isCancelled, type FailureTexts } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { askToDiscard } from '#core/leave-guard.ts';
import { Operation } from '#core/operation.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';

const failures = {
  ROLE_NAME_TAKEN: 'roles.nameTaken',
  ROLE_FORBIDDEN: 'companyUsers.errors.ROLE_FORBIDDEN',
  ROLE_IN_USE: 'roles.reassignBeforeDelete',
  LAST_ADMINISTRATOR: 'access.keepOneAdmin',
  VERSION_CONFLICT: 'errors.recordChangedMeanwhile'
} satisfies FailureTexts;

type Drives = Record<string, number>;
const masksOf = (drives: RoleDrive[]): Drives =>
  Object.fromEntries(drives.map(({ workspace_id, allow_mask }) => [workspace_id, allow_mask]));
const isSame = (one: readonly string[], other: readonly string[]) =>
  one.length === other.length && one.every((key) => other.includes(key));

/** One role as it stands in the table; it may be new, or differ from what the service keeps. */
export class RoleDraft {
  readonly key = crypto.randomUUID();
  readonly creation = new Operation<Pick<CompanyRole, 'name' | 'permissions'>>();
  stored = $state.raw<CompanyRole>();
  storedDrives = $state.raw<Drives>({});
  name = $state('');
  permissions = $state.raw<PermissionKey[]>([]);
  drives = $state<Drives>({});
  isRenaming = $state(false);

  constructor(role?: CompanyRole, drives: RoleDrive[] = []) {
    this.take(role, masksOf(drives));
    this.isRenaming = !role;
  }

  readonly mayEverything = $derived(this.permissions.includes('*'));
  readonly hasOtherRights = $derived(
    !this.stored ||
      this.name.trim() !== this.stored.name ||
      !isSame(this.permissions, this.stored.permissions)
  );
  readonly changedDrives = $derived(
    Object.entries(this.drives).filter(([id, mask]) => mask !== (this.storedDrives[id] ?? 0))
  );
  readonly isChanged = $derived(this.hasOtherRights || this.changedDrives.length > 0);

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

  readonly isChanged = $derived(this.drafts?.some((draft) => draft.isChanged) ?? false);
  readonly hasNameless = $derived(this.drafts?.some((draft) => !draft.name.trim()) ?? false);
  readonly #onchanged: () => unknown;

  constructor(onchanged: () => unknown) {
    this.#onchanged = onchanged;
  }

  load = async (signal?: AbortSignal) => {
    const [{ roles }, { grantable }] = await Promise.all([
      apiClient.call(listRoles, { signal }),
      apiClient.call(listPermissions, { signal })
    ]);
    const drives = await Promise.all(
      roles.map(({ id: roleId }) => apiClient.call(listRoleDrives, { params: { roleId }, signal }))
    );
    this.grantable = grantable;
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
      for (const draft of this.drafts ?? []) if (draft.isChanged) await this.#store(draft);
      reportSuccess('roles.saved');
      return true;
    } catch (error) {
      if (!isCancelled(error)) this.failure = failureReason(error, failures);
      return false;
    } finally {
      this.isSaving = false;
      await this.#onchanged();
    }
  };

  async #store(draft: RoleDraft) {
    const { stored, drives } = draft;
    const body = { name: draft.name.trim(), permissions: draft.permissions };
    if (!stored) {
      const role = await draft.creation.send(
        body,
        (sent, operation_id) => apiClient.call(createRole, { body: { ...sent, operation_id } }),
        ({ id: roleId, version }) =>
          apiClient.call(changeRole, { params: { roleId }, body: { ...body, version } })
      );
      draft.take(role);
    } else if (draft.hasOtherRights) {
      const changed = { params: { roleId: stored.id }, body: { ...body, version: stored.version } };
      draft.take(await apiClient.call(changeRole, changed));
    }
    draft.drives = drives;
    for (const [workspaceId, allow_mask] of draft.changedDrives) {
      const params = { roleId: draft.stored!.id, workspaceId };
      const kept = await apiClient.call(changeRoleDrive, { params, body: { allow_mask } });
      draft.storedDrives = masksOf(kept);
    }
    draft.isRenaming = false;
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
    run: async (draft) => {
      await apiClient.call(deleteRole, { params: { roleId: draft.stored!.id } });
      this.drop(draft);
    },
    refreshes: () => this.#onchanged()
  });

  mayClose = () => !this.isSaving && (!this.isChanged || askToDiscard());
}
