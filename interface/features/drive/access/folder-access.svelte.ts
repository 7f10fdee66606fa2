import {
  addDriveGrant,
  changeDriveGrant,
  listDriveGrants,
  removeDriveGrant,
  type FolderAccessEntry
} from '#contract/drive-access.ts';
import { drivePermission } from '#contract/drive.ts';
import { endWaysIn, listWaysIn } from '#contract/people.ts';
import { confirmDialog } from '#core/confirm.svelte.ts';
import { coreApi } from '#core/core-api.ts';
import {
  failureText,
  reportFailedDeed,
  reportFailure,
  type FailureTexts,
  type PlainMessageKey
} from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { driveFailures } from '../store/failures.ts';

export type AccessLevelOption = { labelKey: PlainMessageKey; value: number };

const { read, write, delete: remove, share } = drivePermission;
export const accessLevels: AccessLevelOption[] = [
  { labelKey: 'driveAccess.read', value: read },
  { labelKey: 'driveAccess.write', value: read | write },
  { labelKey: 'driveAccess.delete', value: read | write | remove },
  { labelKey: 'driveAccess.full', value: read | write | remove | share }
];

/** Rights that were given elsewhere may lie between two levels: the highest one that they cover names them. */
export const levelOf = (mask: number) =>
  accessLevels.findLast(({ value }) => (mask & value) === value) ?? accessLevels[0]!;

const failures = {
  ...driveFailures,
  MORE_THAN_HELD: 'driveAccess.moreThanHeld',
  GRANT_EXISTS: 'driveAccess.grantExists'
} satisfies FailureTexts;

export const keyOfEntry = ({ id, user_id, role_id, key_id }: FolderAccessEntry) =>
  id || user_id || role_id || key_id;

/** Somebody who can be given rights: "user_id:17" or "role_id:4". */
type Holder = { value: string; label: string };

/** Who may do what with one file or folder. Changes hold at once. */
export class FolderAccess {
  entries = $state.raw<FolderAccessEntry[]>([]);
  people = $state.raw<Holder[]>([]);
  roles = $state.raw<Holder[]>([]);
  keys = $state.raw<Holder[]>([]);
  levels = $state.raw(accessLevels);
  isLoading = $state(true);
  error = $state('');
  /** The entry whose change is on its way. */
  savingKey = $state('');
  isAdding = $state(false);
  #nodeId = '';

  async load(nodeId: string, signal?: AbortSignal) {
    this.isLoading = nodeId !== this.#nodeId;
    this.#nodeId = nodeId;
    this.error = '';
    try {
      const found = await apiClient.call(listDriveGrants, { params: { nodeId }, signal });
      if (signal?.aborted || nodeId !== this.#nodeId) return;
      this.entries = found.grants;
      this.people = found.candidates.map(({ user_id, username, email }) => ({
        value: `user_id:${user_id}`,
        label: email ? `${username} · ${email}` : username
      }));
      this.roles = found.roles.map(({ role_id, role_name }) => ({
        value: `role_id:${role_id}`,
        label: role_name
      }));
      this.keys = found.keys.map(({ key_id, key_name }) => ({ value: `key_id:${key_id}`, label: key_name }));
      this.levels = accessLevels.filter(({ value }) => (found.grantable_mask & value) === value);
    } catch (error) {
      if (signal?.aborted || nodeId !== this.#nodeId) return;
      this.entries = [];
      this.error = `${translate('driveAccess.notLoaded')} ${failureText(error, failures)}`;
    }
    this.isLoading = false;
  }

  async add(holder: string, mask: number, appliesToChildren: boolean) {
    const [kind = '', id = ''] = holder.split(':');
    this.isAdding = true;
    const isAdded = await this.#change('driveAccess.notAdded', () =>
      apiClient.call(addDriveGrant, {
        params: { nodeId: this.#nodeId },
        body: {
          [kind]: id,
          allow_mask: mask,
          applies_to_children: appliesToChildren
        }
      })
    );
    this.isAdding = false;
    return isAdded;
  }

  change(entry: FolderAccessEntry, change: { allow_mask?: number; applies_to_children?: boolean }) {
    // The row shows the wish at once; a refusal brings back what holds.
    this.entries = this.entries.map((listed) => (listed === entry ? { ...entry, ...change } : listed));
    // He reads at every level: only what lies inside can be taken from him.
    return this.#withEntry(entry, 'driveAccess.notChanged', change.applies_to_children === false, () =>
      apiClient.call(changeDriveGrant, { params: { nodeId: this.#nodeId, grantId: entry.id }, body: change })
    );
  }

  remove(entry: FolderAccessEntry) {
    return this.#withEntry(entry, 'driveAccess.notRemoved', true, () =>
      apiClient.call(removeDriveGrant, { params: { nodeId: this.#nodeId, grantId: entry.id } })
    );
  }

  async #withEntry(
    entry: FolderAccessEntry,
    failed: PlainMessageKey,
    isLess: boolean,
    work: () => Promise<unknown>
  ) {
    this.savingKey = keyOfEntry(entry);
    const isDone = await this.#change(failed, work);
    this.savingKey = '';
    if (isDone && isLess) await this.#askForLinks(entry).catch(reportFailure);
  }

  /** By links that he has made he would go on reading what he has lost. */
  async #askForLinks({ user_id, role_id, username, role_name }: FolderAccessEntry) {
    if (!coreApi.hasPermission('users-manipulation') || !(user_id || role_id)) return;
    const losing = { node_id: this.#nodeId, ...(user_id ? { user_id } : { role_id }) };
    const { links: count } = await apiClient.call(listWaysIn, { query: losing });
    if (count === 0) return;
    const name = username || role_name;
    void confirmDialog({
      title: translate('driveAccess.linksQuestion'),
      message: translate('driveAccess.linksText', { values: { name, count } }),
      confirmText: translate('driveAccess.endLinks'),
      cancelText: translate('driveAccess.keepLinks'),
      danger: true,
      onConfirm: () => apiClient.call(endWaysIn, { body: { ...losing, ends_links: true } })
    });
  }

  async #change(failed: PlainMessageKey, work: () => Promise<unknown>) {
    let isDone = true;
    try {
      await work();
    } catch (error) {
      isDone = false;
      reportFailedDeed(failed, error, failures);
    }
    await this.load(this.#nodeId);
    return isDone;
  }
}
