import {
  copyDriveNodes,
  downloadDriveNodes,
  moveDriveNodes,
  type BatchError
} from '#contract/drive-batches.ts';
import { downloadDriveNode, uploadDriveFile, type DriveVersion } from '#contract/drive-files.ts';
import {
  changeNodeAppearance,
  createDriveFolder,
  drivePermission,
  getDriveNode,
  noteDriveAccess,
  renameDriveNode,
  type DriveNode
} from '#contract/drive.ts';
import { detachMount } from '#contract/share-folders.ts';
import { codeOf, reportFailure, statusOf } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { reportError } from '#core/toasts.svelte.ts';
import { documentPanels, type DocumentPanelOptions } from '#features/documents/index.ts';
import { saveToComputer } from '#core/save-to-computer.ts';
import { folderActivityStore } from './activity.svelte.ts';
import {
  changeWorkspaceLook,
  createWorkspace,
  syncWithGoogle,
  type GoogleWish,
  type Look
} from './administration.ts';
import {
  all,
  inBatches,
  PartlyDone,
  restore,
  surely,
  toBatchResult,
  trash,
  type DriveBatchResult
} from './batches.ts';
import { DriveBrowsing, rootScope } from './browsing.svelte.ts';
import { filesOf, type FoundFiles } from './dropped-files.ts';
import { DriveHistory, type HistoryEntry } from './history.svelte.ts';
import type { DriveOpenRequest, DriveScope } from './location.ts';
import type { DriveAction } from './notices.svelte.ts';
import { checkPurgeScope, purge } from './purge.ts';
import { hasItemPermission, isProtected, type DriveGuardResult, type DriveView } from './records.ts';
import { driveUploads, type UploadTarget } from './uploads.svelte.ts';

const { read, write, delete: remove } = drivePermission;

export type DriveClipboard = { mode: 'cut' | 'copy'; workspaceId: string; items: DriveNode[] };
type Failure = { ok: false; error?: unknown };
type BatchAnswer = DriveBatchResult | DriveGuardResult | Failure;

/**
 * The drive of the active company, for its page, its rail and whoever puts files into it. Operations never throw: they
 * answer whether they were done, and have told the user if not.
 */
export class DriveStore extends DriveBrowsing {
  readonly uploads = driveUploads;
  /** Each drive has its own, by which a message can still take back what was done there. */
  #history = $state.raw(new DriveHistory());
  clipboard = $state.raw<DriveClipboard | null>(null);

  constructor() {
    super();
    driveUploads.arrivals.add((arrived) => this.#receive(arrived));
  }

  get history() {
    return this.#history.state;
  }

  protected override left() {
    this.#history = new DriveHistory();
  }

  // ---- Opening

  /** A folder is entered, a file opened beside the list. */
  open = async (item: DriveNode) => {
    if (this.view === 'trash') return this.selection.set([item.id]);
    if (item.isDir) {
      folderActivityStore.markNodeSeen(item.id).catch(() => {});
      return void (await this.navigate(this.scopeOf(item)));
    }
    this.selection.activeId = item.id;
    this.openFile(item);
  };

  openFile(item: DriveNode, options?: DocumentPanelOptions) {
    const { provider } = this.workspaces.find(({ id }) => id === item.workspace_id) ?? {};
    const record = { ...item, workspace: { ...item.workspace, provider } };
    documentPanels.open(record, item.document_id ? 'document' : 'drive', options);
    apiClient
      .call(noteDriveAccess, { params: { nodeId: item.id }, skipErrorReportPrompt: true })
      .catch((error: unknown) => {
        // Gone meanwhile. Otherwise only the list of recent files and the marks beside names would miss it.
        if (statusOf(error) === 404) void this.reload();
      });
    folderActivityStore.markNodeSeen(item.id).catch(() => {});
  }

  /** Shows a file where it lies, and opens it. Whoever has gone elsewhere before it came isn't called back. */
  async openDeepLinkedFile(
    nodeId: string,
    {
      shared = false,
      sharedRootId = '',
      evidenceTarget,
      assuranceContentTarget
    }: Partial<DriveOpenRequest> = {}
  ) {
    const { signal } = this.life;
    let place = this.getScope();
    const hasLeft = () => signal.aborted || this.getScope() !== place;
    const go = (scope: DriveScope) => {
      const going = this.navigate(scope);
      place = this.getScope();
      return going;
    };
    try {
      const { node } = await apiClient.call(getDriveNode, { params: { nodeId }, signal });
      if (hasLeft()) return { ok: true };
      if (node.isDir) {
        await this.navigate(this.scopeOf(node));
        return { ok: true };
      }
      if (node.deleted_at) {
        await go({ ...rootScope, view: 'trash', workspaceId: node.workspace_id });
        if (hasLeft()) return { ok: true };
        this.selection.set([nodeId]);
        this.selection.activeId = nodeId;
        reportError('drive.refusals.inTrash');
        return { ok: true };
      }
      const ours = shared ? undefined : this.ownWorkspace(node.workspace_id);
      const isShown = this.items.some(({ id }) => id === nodeId) && this.currentNodeId === node.parent_id;
      if (!isShown) {
        await go({
          view: ours ? 'files' : 'shared',
          workspaceId: ours?.id ?? null,
          nodeId: ours?.root_node_id === node.parent_id ? null : node.parent_id,
          sharedRootId: ours ? null : sharedRootId || node.parent_id,
          sharedWorkspaceId: ours ? null : node.workspace_id,
          mountReturnWorkspaceId: null,
          mountReturnNodeId: null
        });
      }
      if (hasLeft()) return { ok: true };
      this.selection.set([nodeId]);
      this.selection.activeId = nodeId;
      this.openFile(node, { evidenceTarget, assuranceContentTarget });
      return { ok: true };
    } catch (error) {
      this.notices.fail('open-file', error);
      // A page that was opened by the link still shows the drive.
      if (!hasLeft() && this.loading) await this.initDrive();
      return { ok: false, error };
    }
  }

  /** Saved where the user says, several as one ZIP. */
  async download(items: DriveNode[]) {
    const [first] = items;
    if (!first) return;
    if (items.length > 1) {
      const body = { node_ids: items.map(({ id }) => id) };
      const zip = await apiClient.call(downloadDriveNodes, { body });
      if (await saveToComputer(zip, `download-${items.length}-files.zip`)) this.selection.clear();
      return;
    }
    const content = await apiClient.call(downloadDriveNode, { params: { nodeId: first.id } });
    await saveToComputer(content, first.isDir ? `${first.name}.zip` : first.name);
  }

  async read({ id, name, mime_type: type }: DriveNode) {
    const content = await apiClient.call(downloadDriveNode, { params: { nodeId: id } });
    return new File([content], name, { type });
  }

  /** The file as it was then, under a name that doesn't cover the one of today. */
  async downloadVersion({ id, name }: DriveNode, version: DriveVersion) {
    const blob = await apiClient.call(downloadDriveNode, {
      params: { nodeId: id },
      query: { expected_revision: version.content_revision }
    });
    const day = version.modified_at.slice(0, 10);
    const fileName = version.is_current ? name : name.replace(/(\.[^.]*)?$/, (ending) => ` ${day}${ending}`);
    await saveToComputer(blob, fileName);
  }

  // ---- What may be done

  /** Changes are made in the folder itself; trash and lists of what happened show it only. */
  #checkScope(action: DriveAction, views: DriveView[]): DriveGuardResult | null {
    if (!this.isShared && !this.activeWorkspace)
      return this.notices.refuse(action, 'no-workspace', 'No active Drive workspace');
    if (!this.isShared && isProtected(this.activeWorkspace) && this.view === 'files')
      return this.notices.refuse(action, 'read-only', 'This Drive is read-only');
    if (!views.includes(this.view)) {
      const message =
        this.view === 'recent'
          ? 'Open the item in its workspace before changing it'
          : `This action is not available in ${this.view}`;
      return this.notices.refuse(action, 'unsupported-view', message);
    }
    return null;
  }

  may = (item: DriveNode, right: number) => hasItemPermission(item, right, this.isShared);

  #checkRights(action: DriveAction, ids: string[], right: number) {
    const items = this.#listed(ids);
    if (items && items.every((item) => this.may(item, right))) return null;
    return this.notices.refuse(
      action,
      'permission-denied',
      'You do not have permission to change one or more selected items'
    );
  }

  #listed(ids: string[]) {
    const items = [...new Set(ids)].map((id) => this.itemsById.get(id));
    return items.every((item) => item !== undefined) ? items : undefined;
  }

  /** What of these can be moved, all or nothing. Mounted folders of other companies move only among themselves. */
  movable(ids = this.selection.ids) {
    const items = ids.length > 0 ? this.#listed(ids) : undefined;
    if (!items || this.isReadOnly || !['files', 'shared'].includes(this.view)) return undefined;
    const mounts = items.filter(({ is_shared_mount }) => is_shared_mount);
    const mountsOnly = mounts.length === items.length;
    if (mounts.length > 0 && !mountsOnly) return undefined;
    const mayMove = mountsOnly
      ? !this.isShared && items.every(({ can_relocate_mount }) => can_relocate_mount)
      : items.every((item) => this.may(item, write));
    return mayMove ? { ids, items, mountsOnly } : undefined;
  }

  /** Whether these can be moved into a folder of the list. */
  canDropInto(folder: DriveNode, ids: string[]) {
    return (
      folder.isDir &&
      !folder.is_shared_mount &&
      !ids.includes(folder.id) &&
      Boolean(folder.children_mask & write) &&
      !isProtected(folder.workspace) &&
      this.movable(ids) !== undefined
    );
  }

  /** Whether files can be put into a folder of the list. */
  canTake(folder: DriveNode) {
    return folder.isDir && !isProtected(folder.workspace) && Boolean(folder.children_mask & write);
  }

  // ---- Changes

  async createFolder(name: string) {
    const { targetId } = this;
    const history = this.#history;
    if (!targetId) return { ok: false as const };
    try {
      const { node } = await surely((operation_id) =>
        apiClient.call(createDriveFolder, { params: { nodeId: targetId }, body: { name, operation_id } })
      );
      if (this.isHere(targetId)) this.put([node]);
      this.foldersChanged += 1;
      history.record(this.#trashing([node.id], translate('drive.newFolder')));
      return { ok: true as const, node };
    } catch (error) {
      return { ok: false as const, error };
    }
  }

  /** Puts a file that the drive has made itself into the shown folder, under a free name, and opens it. */
  async createFile(file: File) {
    const { targetId } = this;
    const history = this.#history;
    const { signal } = this.life;
    if (!targetId) return { ok: false as const };
    try {
      const { node } = await surely((operation_id) =>
        apiClient.call(uploadDriveFile, {
          params: { nodeId: targetId },
          body: { conflict_action: 'keep_both', operation_id },
          files: { file }
        })
      );
      if (signal.aborted) return { ok: true as const, node };
      if (this.isHere(targetId)) {
        this.put([node]);
        this.selection.set([node.id]);
      }
      history.record(this.#trashing([node.id], node.name));
      // An empty file is there to be written in: over the whole window its editor opens.
      this.openFile(node, { fullscreen: true });
      return { ok: true as const, node };
    } catch (error) {
      this.notices.fail('create-file', error);
      return { ok: false as const, error };
    }
  }

  /** Grows whenever folders came, went or changed: other lists of folders load again. */
  foldersChanged = $state(0);

  startRename(id: string) {
    const item = this.items.find((listed) => listed.id === id);
    if (!item) return;
    if (item.is_shared_mount && !item.can_relocate_mount) {
      this.notices.refuse('rename', 'permission-denied', 'You cannot rename this shared folder');
      return;
    }
    const views: DriveView[] = item.is_shared_mount ? ['files'] : ['files', 'starred', 'recent', 'shared'];
    if (this.#checkScope('rename', views)) return;
    if (!item.is_shared_mount && this.#checkRights('rename', [id], write)) return;
    this.renamingId = id;
  }

  async rename(item: DriveNode, name: string) {
    const history = this.#history;
    const change = (seen_name: string, next: string) => async () => {
      const body = { name: next, seen_name };
      const { node } = await apiClient.call(renameDriveNode, { params: { nodeId: item.id }, body });
      // Somebody may have moved it out of this folder meanwhile.
      if (this.targetId && node.parent_id !== item.parent_id) this.drop([item.id]);
      else if (this.items.some(({ id }) => id === item.id)) this.put([node]);
      documentPanels.updateItem({ id: item.id, name: node.name }, 'drive');
      if (item.isDir) this.foldersChanged += 1;
      return node.name;
    };
    const former = item.name;
    try {
      const given = await change(former, name)();
      const [undo, redo] = [change(given, former), change(former, given)];
      history.record({ label: translate('drive.rename'), undo, redo });
      return { ok: true as const };
    } catch (error) {
      // The colleague's name comes into the list, and the next try counts.
      if (codeOf(error) === 'RENAMED') await this.reload();
      return { ok: false as const, error };
    }
  }

  /** `items` are known to whoever moves what isn't shown any more. */
  async moveItems(
    folderId: string,
    ids = this.selection.ids,
    items = this.#listed(ids) ?? []
  ): Promise<BatchAnswer> {
    const history = this.#history;
    let leftCompany = 0;
    const move = (nodeIds: string[], parentId: string) =>
      inBatches(nodeIds, async (node_ids, operation_id) => {
        const body = { node_ids, new_parent_id: parentId, operation_id };
        const answer = await apiClient.call(moveDriveNodes, { body });
        leftCompany += answer.copied;
        return { count: answer.moved, errors: answer.errors };
      });
    const result = await this.#change('move', ids, () => move(ids, folderId));
    if (!('succeededIds' in result) || result.succeededIds.length === 0) return result;

    const done = result.succeededIds;
    // The user may have gone after them before they had arrived.
    if (this.isHere(folderId)) await this.reload();
    else if (this.targetId) this.drop(done);
    const moved = new Set(done);
    const origins = Map.groupBy(
      items.filter(({ id }) => moved.has(id)),
      ({ parent_id }) => parent_id ?? ''
    );
    // The user may not see the folder around them, and in another company they are new files.
    const hasWayBack = items.length >= done.length && !origins.has('') && leftCompany === 0;
    this.#finish(
      history,
      'move',
      done.length,
      hasWayBack && {
        label: translate('drive.move'),
        undo: () => all([...origins].map(([parentId, nodes]) => move(idsOf(nodes), parentId))),
        redo: () => all([move(done, folderId)])
      }
    );
    return result;
  }

  async copyItems(ids: string[], folderId?: string): Promise<BatchAnswer> {
    const history = this.#history;
    const copies: DriveNode[] = [];
    const result = await this.#change('copy', ids, () =>
      inBatches(ids, async (node_ids, operation_id) => {
        const body = { node_ids, operation_id, ...(folderId && { new_parent_id: folderId }) };
        const answer = await apiClient.call(copyDriveNodes, { body });
        copies.push(...answer.nodes);
        return { count: answer.copied, errors: answer.errors };
      })
    );
    if (copies.length === 0) return result;
    this.put(copies.filter(({ parent_id }) => this.isHere(parent_id)));
    this.roomChanged += 1;
    this.#finish(
      history,
      'copy',
      copies.length,
      this.#trashing(
        copies.map(({ id }) => id),
        translate('drive.duplicate')
      )
    );
    return result;
  }

  duplicateFile = (id: string) => this.copyItems([id]);

  async pasteItems(
    { mode, items }: DriveClipboard,
    { folderId = this.targetId ?? '' } = {}
  ): Promise<BatchAnswer> {
    const ids = items.map(({ id }) => id);
    return mode === 'copy' ? this.copyItems(ids, folderId) : this.moveItems(folderId, ids, items);
  }

  async deleteItems(ids = this.selection.ids): Promise<BatchAnswer> {
    const refusal =
      this.#checkScope('delete', ['files', 'shared', 'starred', 'recent']) ??
      this.#checkRights('delete', ids, remove);
    if (refusal) return refusal;
    const history = this.#history;
    const result = await this.#change('delete', ids, () => trash(ids));
    if (!('succeededIds' in result) || result.succeededIds.length === 0) return result;
    // Whoever has opened the trash meanwhile looks for them there.
    if (this.view === 'trash') void this.reload();
    else this.drop(result.succeededIds);
    this.#finish(
      history,
      'delete',
      result.succeededIds.length,
      this.#trashing(result.succeededIds, translate('drive.moveToTrash'), true)
    );
    return result;
  }

  /** Something that came can be taken back by the trash, and what lies there can come back. */
  #trashing(ids: string[], label: string, isDeleted = false): HistoryEntry {
    const away = () => all([trash(ids)]);
    const back = () => all([restore(ids)]);
    return isDeleted ? { label, undo: back, redo: away } : { label, undo: away, redo: back };
  }

  async restoreItems(ids = this.selection.ids): Promise<BatchAnswer> {
    const history = this.#history;
    const drive = this.activeWorkspace?.name ?? '';
    let movedToRoot = 0;
    const result = await this.#change('restore', ids, () =>
      restore(ids, (answer) => (movedToRoot += answer.moved_to_root))
    );
    if (!('succeededIds' in result) || result.succeededIds.length === 0) return result;
    if (this.view === 'trash') this.drop(result.succeededIds);
    this.#finish(
      history,
      'restore',
      result.succeededIds.length,
      this.#trashing(result.succeededIds, translate('drive.restore')),
      movedToRoot > 0 ? translate('drive.restoredToRoot', { values: { drive } }) : ''
    );
    return result;
  }

  /** Takes folders of other companies out of this drive. They stay on offer. */
  async detachMounts(ids: string[]): Promise<BatchAnswer> {
    const mounts = this.#listed(ids) ?? [];
    const result = await this.#change('detach', ids, async () => {
      for (const { mount_id } of mounts) {
        if (mount_id) await apiClient.call(detachMount, { params: { mountId: mount_id } });
      }
      return { count: mounts.length, errors: [] };
    });
    if ('succeededIds' in result) this.drop(result.succeededIds);
    return result;
  }

  async #change(
    action: DriveAction,
    ids: string[],
    work: () => Promise<{ count: number; errors: BatchError[] }>
  ): Promise<DriveBatchResult | Failure> {
    if (ids.length === 0) return { ok: false };
    const { signal } = this.life;
    this.notices.begin(action);
    try {
      const answer = await work();
      const result = toBatchResult(answer, ids, answer.count);
      if (signal.aborted) return result;
      if (!result.ok) {
        this.notices.failPartly(action, result.errors, this.nameOf);
        // Somebody else was quicker, as a rule: what he did should be seen.
        void this.reload();
      }
      this.foldersChanged += 1;
      return result;
    } catch (error) {
      if (!signal.aborted) {
        this.notices.fail(action, error);
        void this.reload();
      }
      return { ok: false, error };
    }
  }

  /** The history is that of the drive in which it was begun: the user may have gone to another one since. */
  #finish(
    history: DriveHistory,
    action: 'move' | 'copy' | 'delete' | 'restore',
    count: number,
    entry: HistoryEntry | false,
    remark = ''
  ) {
    if (entry) history.record(entry);
    const text = translate(`drive.done.${action}`, { values: { count } });
    const undo = entry ? () => this.#step('undo', entry, history) : undefined;
    this.notices.succeed(action, remark ? `${text}. ${remark}` : text, undo);
  }

  // ---- Undo

  undo = () => this.#step('undo');
  redo = () => this.#step('redo');

  async #step(direction: 'undo' | 'redo', entry?: HistoryEntry, history = this.#history) {
    const { signal } = this.life;
    const result = await history.step(direction, entry);
    if (signal.aborted || 'busy' in result || 'empty' in result) return result;
    this.foldersChanged += 1;
    void this.reload();
    if (result.ok) {
      const key = direction === 'undo' ? 'drive.undoSuccess' : 'drive.redoSuccess';
      this.notices.succeed(direction, translate(key, { values: { label: result.entry.label } }));
    } else if ('error' in result) {
      if (result.error instanceof PartlyDone)
        this.notices.failPartly(direction, result.error.errors, this.nameOf);
      else this.notices.fail(direction, result.error);
    }
    return result;
  }

  // ---- For ever

  /** The system's drives keep everything, and what Google has is deleted there. */
  readonly canPurge = $derived(
    this.activeWorkspace?.provider !== 'google_drive' && !isProtected(this.activeWorkspace)
  );

  /** Tells why nothing can be deleted for ever here, before anybody is asked whether he is sure. */
  refusePurge = () => checkPurgeScope(this, 'purge');

  async purgeItems(ids = this.selection.ids): Promise<BatchAnswer> {
    if (ids.length === 0) return { ok: false };
    const refusal = this.refusePurge() ?? this.#checkRights('purge', ids, remove);
    return refusal ?? purge(this, 'purge', ids, this.life.signal);
  }

  async emptyTrash(): Promise<BatchAnswer> {
    return checkPurgeScope(this, 'empty-trash') ?? purge(this, 'empty-trash', [], this.life.signal);
  }

  // ---- Uploads

  /**
   * The shown folder, for something that is to be put there; tells the user where nothing can. Right after the page has
   * opened it is known only in a moment.
   */
  async findTarget(): Promise<UploadTarget | undefined> {
    if (!this.hasPlace) await this.arrival.promise;
    // The service knows the rights on a folder whose record is still on its way.
    const isOnItsWay = this.currentNodeId !== null && this.folder === null;
    if (this.targetId && (this.canAdd || isOnItsWay))
      return { id: this.targetId, name: this.breadcrumb.at(-1)?.name ?? '' };
    reportError(this.isReadOnly ? 'drive.readOnlyDrive' : 'drive.openFolderToUpload');
    return undefined;
  }

  /** Into a given folder, else the one that is shown now. */
  async uploadFiles(
    files: Iterable<File> | Promise<FoundFiles>,
    { folder }: { folder?: DriveNode | UploadTarget } = {}
  ) {
    // Wherever the user goes meanwhile, they go to where he was.
    const finding = folder ? targetOf(folder) : this.findTarget();
    const found =
      files instanceof Promise ? await files.catch((error) => void reportFailure(error)) : filesOf(files);
    const target = await finding;
    if (!found || !target) return;
    try {
      await driveUploads.add(found, target);
      if (found.emptyFolders.length > 0) this.#showLater(target.id);
    } catch (error) {
      this.notices.fail('create-folder', error);
    }
  }

  /** A panel has changed a file: the list shows its new name and size. */
  follow(node: DriveNode) {
    if (this.isHere(node.parent_id)) this.put([node]);
  }

  #receive(arrived: { node: DriveNode; upload: { folder: string; target: UploadTarget } }[]) {
    this.put(arrived.flatMap(({ node }) => (this.isHere(node.parent_id) ? [node] : [])));
    for (const { node, upload } of arrived) {
      const folderId = node.parent_id;
      if (!upload.folder || !folderId || this.#knownFolders.has(folderId)) continue;
      // The service has made a folder for it, which may stand in the one that is shown.
      this.#knownFolders.add(folderId);
      const isNear =
        this.isHere(upload.target.id) || upload.folder.split('/').includes(this.folder?.name ?? '');
      if (isNear && !this.isHere(folderId)) this.#showLater(this.targetId!);
    }
  }

  readonly #knownFolders = new Set<string>();
  #showTimer?: ReturnType<typeof setTimeout>;

  /** Folders that come along with thousands of files shouldn't load the list thousands of times. */
  #showLater(folderId: string) {
    if (this.#showTimer) return;
    this.#showTimer = setTimeout(() => {
      this.#showTimer = undefined;
      this.foldersChanged += 1;
      if (this.isHere(folderId)) void this.reload();
    }, 1500);
  }

  // ---- Drives

  createWorkspace = (name: string, wish?: GoogleWish) => createWorkspace(this, name, wish);

  updateWorkspaceAppearance = (id: string, look: Look) => changeWorkspaceLook(this, id, look);

  async updateNodeAppearance(nodeId: string, look: Look) {
    try {
      const { node } = await apiClient.call(changeNodeAppearance, { params: { nodeId }, body: look });
      this.put([node].filter(({ id }) => this.nameOf(id)));
      this.foldersChanged += 1;
      return { ok: true as const };
    } catch (error) {
      this.notices.fail('appearance', error);
      return { ok: false as const, error };
    }
  }

  retryGoogleSync = (workspace = this.activeWorkspace) => syncWithGoogle(this, workspace);

  /** Only files can be copied, and only such that the user may read. */
  canCopy = (items: DriveNode[]) =>
    items.length > 0 && this.view !== 'trash' && items.every((item) => !item.isDir && this.may(item, read));
}

/** What is put onto another company's folder goes into that folder. */
const targetOf = (folder: DriveNode | UploadTarget): UploadTarget => ({
  id: ('source_node_id' in folder && folder.source_node_id) || folder.id,
  name: folder.name
});
const idsOf = (nodes: DriveNode[]) => nodes.map(({ id }) => id);
export const driveStore = new DriveStore();
