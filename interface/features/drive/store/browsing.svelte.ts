import { isAxiosError } from 'axios';
import {
  drivePermission,
  getDriveBreadcrumb,
  getDriveNode,
  getDriveWorkspace,
  listDriveChildren,
  listDriveFavorites,
  listDriveRoot,
  listDriveTrash,
  listDriveWorkspaces,
  listRecentNodes,
  listSharedNodes,
  type DriveNode,
  type DriveWorkspace
} from '#contract/drive.ts';
import { listFolderShares } from '#contract/share-folders.ts';
import { foldLetters } from '#domain/search-text.ts';
import { currentRegion } from '#core/addresses.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { failureText } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { readOwn, writeOwn } from '#core/own-storage.ts';
import { Selection } from '#core/selection.svelte.ts';
import { driveFailures } from './failures.ts';
import { applyRememberedDriveLocation, type DriveScope, type RememberedLocation } from './location.ts';
import { DriveNotices } from './notices.svelte.ts';
import { driveViews, isProtected, sortDriveItems, type DriveSortKey, type DriveView } from './records.ts';
import { pause } from './upload-retry.ts';

export type Crumb = {
  id: string | null;
  name: string;
  unresolved?: true;
  /** One of this company's folders, in which that of another one has its place. */
  isAround?: true;
};
type Sort = { key: DriveSortKey; direction: 'asc' | 'desc' };

const usualSort: Partial<Record<DriveView, Sort>> = {
  recent: { key: 'accessed', direction: 'desc' },
  trash: { key: 'deleted', direction: 'desc' }
};
const byName: Sort = { key: 'name', direction: 'asc' };
const always = () => true;

/** The first rows of a large folder are there at once, the others follow. */
const firstPage = 200;
const furtherPages = 1000;
const sharedPage = 100;
const syncPause = 3000;

export const rootScope = {
  view: 'files',
  workspaceId: null,
  nodeId: null,
  sharedRootId: null,
  sharedWorkspaceId: null,
  mountReturnWorkspaceId: null,
  mountReturnNodeId: null
} satisfies DriveScope;

const rememberedName = 'drive-location';

/**
 * Where the user is in the drive, and what he sees there. Every move ends the loads of the one before, so that no
 * folder's files ever stand under another's name.
 */
export class DriveBrowsing {
  companyId = '';
  workspaces = $state.raw<DriveWorkspace[]>([]);
  /** The company's own too, but not offered: a folder in them opens where it is found. */
  #unlisted: DriveWorkspace[] = [];
  activeWorkspace = $state.raw<DriveWorkspace | null>(null);
  /** The company's drives are known. */
  initialized = $state(false);

  #scope = $state.raw<DriveScope>(rootScope);
  readonly view = $derived(this.#scope.view);
  /** The shown folder; none at a drive's root. */
  readonly currentNodeId = $derived(this.#scope.nodeId);
  /** The record of the shown folder, once it has come. */
  folder = $state.raw<DriveNode | null>(null);
  breadcrumb = $state.raw<Crumb[]>([]);

  items = $state.raw<DriveNode[]>([]);
  /** Each row of a list asks what may be done with its item. */
  protected readonly itemsById = $derived(new Map(this.items.map((item) => [item.id, item])));
  loading = $state(true);
  /** Why nothing can be shown. */
  error = $state<string>();
  /** Why a long folder isn't whole. */
  restError = $state<string>();

  /** In which order a folder is shown first. */
  usualOrder: Sort = byName;
  sort = $state.raw<Sort>(byName);
  searchQuery = $state('');
  /** What else an item must meet to be shown. */
  filter = $state.raw<(item: DriveNode) => boolean>(always);
  readonly selection = new Selection();
  renamingId = $state<string | null>(null);
  readonly notices = new DriveNotices();

  /** Grows when the drives take more or less room than before: figures of it load again. */
  roomChanged = $state(0);

  /** Ends with the company, with the place, and with each load of it. */
  protected life = new AbortController();
  #place = new AbortController();
  #load = new AbortController();
  #start?: Promise<boolean>;
  /** The first place in the company's drives is known. What the user begins on the page before that waits for it. */
  protected arrival = Promise.withResolvers<void>();
  #hasShown = false;

  /** What is shown, in its order. */
  readonly shown = $derived.by(() => {
    const words = foldLetters(this.searchQuery).split(/\s+/).filter(Boolean);
    const found = words.length
      ? this.items.filter(({ name }) => {
          const folded = foldLetters(name);
          return words.every((word) => folded.includes(word));
        })
      : this.items;
    return sortDriveItems(found.filter(this.filter), this.sort.key, this.sort.direction);
  });
  readonly shownIds = $derived(this.shown.map(({ id }) => id));
  readonly selected = $derived.by(() => {
    const ids = new Set(this.selection.ids);
    return ids.size > 0 ? this.shown.filter(({ id }) => ids.has(id)) : [];
  });

  readonly isShared = $derived(this.view === 'shared');
  readonly isReadOnly = $derived(
    this.isShared ? this.folder?.workspace.is_system !== false : isProtected(this.activeWorkspace)
  );
  /** Into which a new file goes. At the root that is the drive's own folder. */
  readonly targetId = $derived(
    this.currentNodeId ?? (this.view === 'files' ? (this.activeWorkspace?.root_node_id ?? null) : null)
  );
  /** The user's rights on what lies in the shown folder. */
  readonly childMask = $derived(
    this.currentNodeId ? (this.folder?.children_mask ?? 0) : (this.activeWorkspace?.allow_mask ?? 0)
  );
  /** The user may see the shown folder itself, but not what lies in it. */
  readonly hidesContent = $derived(
    !(this.childMask & drivePermission.read) && (this.currentNodeId === null || this.folder !== null)
  );
  /** Whether something can be put into the shown folder. */
  readonly canAdd = $derived(
    this.targetId !== null &&
      (this.view === 'files' || this.isShared) &&
      !this.isReadOnly &&
      !this.folder?.deleted_at &&
      Boolean(this.childMask & drivePermission.write)
  );

  get viewMode(): 'grid' | 'list' {
    return readOwn('drive-view-mode') === 'grid' ? 'grid' : 'list';
  }

  set viewMode(mode) {
    writeOwn('drive-view-mode', mode);
  }

  getScope = () => this.#scope;

  /** An address has led here: the user hasn't gone on by himself. */
  isLed = false;

  /** Other pages may have asked for the drives before the user has gone to any place in them. */
  get hasPlace() {
    return this.#scope !== rootScope;
  }

  /** The one place that both pages of the drive come back to. It begins as the company's own drive. */
  get remembered(): RememberedLocation {
    const kept = readOwn(rememberedName) as RememberedLocation | null;
    if (kept && this.workspaces.some(({ id }) => id === kept.workspaceId)) return kept;
    const own = this.workspaces.find((workspace) => !isProtected(workspace)) ?? this.workspaces[0];
    return { workspaceId: own?.id ?? null, nodeId: null };
  }

  /** Goes to the place that an address names, for the company that is active now. */
  async initDrive(scope: DriveScope = rootScope, { companyId = companyStore.id ?? '' } = {}) {
    if (!(await this.start(companyId))) return false;
    // Somebody of another company may have copied the address: what is shared with that one is this company's own.
    const own = scope.view === 'shared' && this.ownWorkspace(scope.sharedWorkspaceId ?? undefined);
    const named = own ? { ...rootScope, workspaceId: own.id, nodeId: scope.nodeId } : scope;
    const { signal } = this.life;
    const received = await this.#findReceived(named, signal);
    if (signal.aborted) return false;
    const place = received ?? applyRememberedDriveLocation(named, this.remembered);
    return this.navigate(place, { isRemembered: !scope.nodeId, isLed: true });
  }

  /** What is another company's own is shared with this one, if it may see it. */
  async #findReceived(
    { workspaceId, nodeId }: DriveScope,
    signal: AbortSignal
  ): Promise<DriveScope | undefined> {
    if (!workspaceId || !nodeId || this.ownWorkspace(workspaceId)) return;
    const options = { params: { nodeId }, signal, skipErrorReportPrompt: true };
    try {
      const [{ node }, path] = await Promise.all([
        apiClient.call(getDriveNode, options),
        apiClient.call(getDriveBreadcrumb, options)
      ]);
      return { ...this.scopeOf(node), sharedRootId: path[0]?.id ?? nodeId };
    } catch {
      // Where it leads nowhere, the drive says so.
      return (await this.#isOffered(workspaceId, signal)) ? { ...rootScope, view: 'shared' } : undefined;
    }
  }

  /** A folder of this drive waits for its place in the company's own: until then, nobody here can open it. */
  async #isOffered(workspaceId: string, signal: AbortSignal) {
    const query = { direction: 'offered', company_id: this.companyId } as const;
    const options = { query, signal, skipErrorReportPrompt: true };
    const shares = await apiClient.call(listFolderShares, options).catch(() => []);
    return shares.some(({ mounted, source_workspace_id: id }) => !mounted && id === workspaceId);
  }

  /** Knows the company's drives from here on. Whoever asks meanwhile gets the same answer. */
  async start(companyId = companyStore.id ?? '') {
    if (companyId !== this.companyId) this.#enter(companyId);
    if (this.initialized) return true;
    const { signal } = this.life;
    this.#start ??= this.loadWorkspaces();
    const isLoaded = await this.#start;
    if (signal.aborted) return false;
    this.#start = undefined;
    return isLoaded;
  }

  #enter(companyId: string) {
    this.life.abort();
    this.life = new AbortController();
    this.#place.abort();
    this.#start = undefined;
    this.arrival = Promise.withResolvers();
    this.#hasShown = false;
    this.companyId = companyId;
    this.initialized = false;
    this.workspaces = this.#unlisted = [];
    this.activeWorkspace = null;
    this.#scope = rootScope;
    this.#clear();
    this.searchQuery = '';
    this.loading = true;
    this.left();
  }

  /** Another company or drive: what belonged to the former one is over. */
  protected left() {}

  async loadWorkspaces() {
    const { signal } = this.life;
    try {
      const listed = await apiClient.call(listDriveWorkspaces, { signal });
      if (signal.aborted) return false;
      const isListed = ({ is_system }: DriveWorkspace) => !is_system || currentRegion() !== 'eu';
      this.workspaces = listed.filter(isListed);
      this.#unlisted = listed.filter((workspace) => !isListed(workspace));
      this.activeWorkspace =
        this.ownWorkspace(this.activeWorkspace?.id) ??
        this.workspaces.find(({ is_system }) => is_system) ??
        this.workspaces[0] ??
        null;
      this.initialized = true;
      this.error = undefined;
      for (const workspace of this.workspaces) void this.watchSync(workspace);
      return true;
    } catch (error) {
      if (signal.aborted) return false;
      this.error = failureText(error, driveFailures);
      this.loading = false;
      return false;
    }
  }

  async navigate(scope: DriveScope, { isRemembered = false, isLed = false } = {}): Promise<boolean> {
    if (!driveViews.includes(scope.view)) {
      this.notices.refuse('navigate', 'invalid-view', 'This Drive view is unavailable');
      return this.navigate({ ...scope, view: 'files' }, { isLed });
    }
    // Beside what others share stays the drive from which the user came, also when the page is loaded anew.
    const around = this.hasPlace ? this.activeWorkspace?.id : this.remembered.workspaceId;
    const wanted = scope.workspaceId ?? scope.mountReturnWorkspaceId ?? around;
    const workspace = this.ownWorkspace(String(wanted));
    if (scope.workspaceId && !workspace) {
      this.notices.refuse('navigate', 'workspace-not-found', 'The requested Drive workspace is unavailable');
      // What is shown stays; a page that was just opened shows the drive that there is.
      return this.loading
        ? this.navigate({ ...rootScope, ...this.remembered }, { isRemembered: true, isLed })
        : false;
    }
    if (workspace && workspace.id !== this.activeWorkspace?.id) {
      this.activeWorkspace = workspace;
      this.left();
    }
    this.isLed = isLed;
    return this.#goTo(scope, { isRemembered });
  }

  protected ownWorkspace(id: string | undefined) {
    return [...this.workspaces, ...this.#unlisted].find((workspace) => workspace.id === id);
  }

  selectWorkspace = (workspace: DriveWorkspace) => this.navigate({ ...rootScope, workspaceId: workspace.id });

  setView = (view: DriveView) => this.navigate({ ...rootScope, view });

  /** None is the root; in a folder of another company, the place from which the user entered it. */
  openFolder(id?: string | null) {
    const { mountReturnWorkspaceId, mountReturnNodeId, ...scope } = this.#scope;
    if (!this.isShared) return this.navigate({ ...rootScope, nodeId: id ?? null });
    if (id) return this.navigate({ ...this.#scope, sharedRootId: scope.sharedRootId ?? id, nodeId: id });
    if (!mountReturnWorkspaceId) return this.setView('shared');
    return this.navigate({ ...rootScope, workspaceId: mountReturnWorkspaceId, nodeId: mountReturnNodeId });
  }

  /** Where a folder leads that stands in any list. */
  scopeOf(item: DriveNode): DriveScope {
    if (item.is_shared_mount) {
      const home = this.ownWorkspace(item.workspace_id) ?? this.activeWorkspace;
      return {
        ...rootScope,
        view: 'shared',
        nodeId: item.source_node_id,
        sharedRootId: item.source_node_id,
        sharedWorkspaceId: item.source_workspace?.id ?? null,
        mountReturnWorkspaceId: home?.id ?? null,
        mountReturnNodeId: item.parent_id === home?.root_node_id ? null : item.parent_id
      };
    }
    if (!this.ownWorkspace(item.workspace_id)) {
      return {
        ...(this.isShared ? this.#scope : rootScope),
        view: 'shared',
        nodeId: item.id,
        sharedRootId: this.#scope.sharedRootId ?? item.id,
        sharedWorkspaceId: item.workspace_id
      };
    }
    return { ...rootScope, workspaceId: item.workspace_id, nodeId: item.id };
  }

  /** Where a step of the path leads. */
  scopeOfCrumb({ id, isAround }: Crumb): DriveScope {
    const { mountReturnWorkspaceId: around } = this.#scope;
    if (this.isShared && id && !isAround) return { ...this.#scope, nodeId: id };
    if (this.isShared && !around) return { ...rootScope, view: 'shared' };
    return { ...rootScope, workspaceId: around ?? this.activeWorkspace?.id ?? null, nodeId: id };
  }

  #clear() {
    this.items = [];
    this.folder = null;
    this.breadcrumb = [];
    this.error = this.restError = undefined;
    this.filter = always;
    this.renamingId = null;
    this.selection.clear();
    this.selection.activeId = null;
  }

  async #goTo(scope: DriveScope, { isRemembered = false } = {}): Promise<boolean> {
    this.#place.abort();
    this.#place = new AbortController();
    const known = this.items.find(({ id }) => id === scope.nodeId) ?? null;
    // On the way up, the names are known.
    const way = this.breadcrumb.slice(0, this.breadcrumb.findIndex(({ id }) => id === scope.nodeId) + 1);
    // What is typed before anything was shown is meant for what comes.
    if (this.#hasShown) this.searchQuery = '';
    this.#clear();
    this.#scope = {
      ...scope,
      workspaceId:
        scope.view === 'shared' || scope.view === 'sharedByMe' ? null : (this.activeWorkspace?.id ?? null)
    };
    this.folder = known;
    this.arrival.resolve();
    this.sort = usualSort[scope.view] ?? this.usualOrder;
    if (scope.view === 'files') {
      writeOwn(rememberedName, { workspaceId: this.#scope.workspaceId, nodeId: scope.nodeId });
    }
    this.loading = true;
    // Asked for first: the rows are what the user waits for.
    const filling = this.#fill(false);
    void this.#loadPath(way);
    const isLoaded = await filling;
    const isGone = isRemembered && scope.nodeId && this.error && this.#scope.nodeId === scope.nodeId;
    return isGone ? this.navigate({ ...scope, nodeId: null }, { isLed: true }) : isLoaded;
  }

  /** Loads what is shown again; until it has come, the old rows stay. */
  reload = () => this.#fill(!this.error);

  /** Ends when the whole list is there. */
  filled = Promise.resolve(true);
  #fill = (isReload: boolean) => (this.filled = this.#loadList(isReload));

  async #loadList(isReload: boolean) {
    this.#load.abort();
    this.#load = new AbortController();
    this.#meanwhile.clear();
    const signal = AbortSignal.any([this.life.signal, this.#place.signal, this.#load.signal]);
    const items: DriveNode[] = [];
    if (!isReload) this.loading = true;
    this.error = this.restError = undefined;
    try {
      for await (const page of this.#pages(signal)) {
        if (signal.aborted) return false;
        this.#hasShown = true;
        items.push(...page);
        if (isReload) continue;
        this.items = this.#asOfNow(items);
        this.loading = false;
      }
      if (signal.aborted) return false;
      this.items = this.#asOfNow(items);
      this.selection.keepOnly(this.items.map(({ id }) => id));
      return true;
    } catch (error) {
      if (signal.aborted) return false;
      const reason = failureText(error, driveFailures);
      if (items.length > 0 || (isReload && isAxiosError(error) && !error.response)) this.restError = reason;
      else {
        this.error = reason;
        this.items = [];
      }
      return false;
    } finally {
      if (!signal.aborted) this.loading = false;
    }
  }

  /** What came, changed or went while a list was on its way: its answer may be older. */
  readonly #meanwhile = new Map<string, DriveNode | undefined>();

  #asOfNow(items: DriveNode[]) {
    const known = new Map(items.map((item) => [item.id, item]));
    for (const [id, node] of this.#meanwhile) {
      if (node) known.set(id, node);
      else known.delete(id);
    }
    return [...known.values()];
  }

  async *#pages(signal: AbortSignal): AsyncGenerator<DriveNode[]> {
    const { view, nodeId } = this.#scope;
    const workspaceId = this.activeWorkspace?.id;
    const query = { workspace_id: workspaceId };
    if (view === 'recent') yield await apiClient.call(listRecentNodes, { query: { limit: 100 }, signal });
    else if (view === 'starred') yield await apiClient.call(listDriveFavorites, { signal });
    else if (view === 'trash')
      yield* pagesOf((page) => apiClient.call(listDriveTrash, { query: { ...query, ...page }, signal }));
    else if (view === 'shared' && !nodeId) yield* sharedFolders(signal);
    else if (nodeId) {
      yield* pagesOf((page) =>
        apiClient.call(listDriveChildren, { params: { nodeId }, query: page, signal })
      );
    } else if (view === 'files' && workspaceId) {
      yield* pagesOf((page) =>
        apiClient.call(listDriveRoot, { params: { workspaceId }, query: page, signal })
      );
    }
  }

  async #loadPath(way: Crumb[]) {
    const signal = AbortSignal.any([this.life.signal, this.#place.signal]);
    const { nodeId, sharedRootId, mountReturnWorkspaceId, mountReturnNodeId } = this.#scope;
    const home = this.isShared
      ? this.workspaces.find(({ id }) => id === mountReturnWorkspaceId)
      : this.activeWorkspace;
    const root: Crumb = {
      id: null,
      name: home?.name ?? translate(this.isShared ? 'drive.sharedWithMe' : 'drive.diskLabel')
    };
    this.breadcrumb = [root];
    if (!nodeId) return;
    const known = this.folder;
    if (known) this.breadcrumb = [root, { id: nodeId, name: known.name }];
    else if (way.length > 0) this.breadcrumb = way;
    const stepsTo = async (id: string) => {
      const path = await apiClient.call(getDriveBreadcrumb, { params: { nodeId: id }, signal });
      return path.filter((step) => step.id !== home?.root_node_id);
    };
    try {
      const [path, { node }, around] = await Promise.all([
        stepsTo(nodeId),
        apiClient.call(getDriveNode, { params: { nodeId }, signal }),
        mountReturnNodeId ? stepsTo(mountReturnNodeId).catch(() => []) : []
      ]);
      if (signal.aborted) return;
      this.folder = node;
      const top = this.isShared ? path.findIndex(({ id }) => id === sharedRootId) : 0;
      const steps = path.slice(Math.max(top, 0));
      this.breadcrumb = [
        root,
        ...around.map((step): Crumb => ({ ...step, isAround: true })),
        ...steps,
        ...(steps.at(-1)?.id === nodeId ? [] : [{ id: nodeId, name: node.name }])
      ];
    } catch {
      // The list says why, if it fails too; without its path the folder is still of use.
      if (!signal.aborted && this.breadcrumb.at(-1)?.id !== nodeId)
        this.breadcrumb = [root, { id: nodeId, name: '…', unresolved: true }];
    }
  }

  search(text: string) {
    this.searchQuery = text;
    // What the search hides must not be deleted along with the rest.
    this.selection.keepOnly(this.shownIds);
  }

  nameOf = (id: string) => this.itemsById.get(id)?.name;

  protected isHere(folderId: string | null | undefined) {
    return Boolean(folderId) && folderId === this.targetId;
  }

  /** What has changed or come, without loading the whole folder again. */
  protected put(nodes: DriveNode[]) {
    if (nodes.length === 0) return;
    const changed = new Map(nodes.map((node) => [node.id, node]));
    for (const [id, node] of changed) this.#meanwhile.set(id, node);
    const kept = this.items.map((item) => {
      const next = changed.get(item.id);
      changed.delete(item.id);
      return next ?? item;
    });
    this.items = [...kept, ...changed.values()];
  }

  protected drop(ids: string[]) {
    const gone = new Set(ids);
    for (const id of gone) this.#meanwhile.set(id, undefined);
    this.items = this.items.filter(({ id }) => !gone.has(id));
    this.selection.keepOnly(this.items.map(({ id }) => id));
  }

  changeWorkspace(id: string, change: Partial<DriveWorkspace>) {
    this.workspaces = this.workspaces.map((known) => (known.id === id ? { ...known, ...change } : known));
    if (this.activeWorkspace?.id === id) this.activeWorkspace = { ...this.activeWorkspace, ...change };
  }

  readonly #watched = new Set<string>();

  /** Follows a drive that Google is bringing up to date; five failures in a row are borne. */
  async watchSync({ id, sync_status }: DriveWorkspace) {
    if (sync_status !== 'syncing' || this.#watched.has(id)) return;
    const { signal } = this.life;
    this.#watched.add(id);
    try {
      for (let failures = 0; failures < 5;) {
        await pause(syncPause, signal);
        if (signal.aborted) return;
        try {
          const workspace = await apiClient.call(getDriveWorkspace, { params: { workspaceId: id }, signal });
          failures = 0;
          this.changeWorkspace(id, workspace);
          if (workspace.sync_status === 'syncing') continue;
          if (this.activeWorkspace?.id === id) await this.reload();
          return;
        } catch {
          failures += 1;
        }
      }
      if (!signal.aborted) this.changeWorkspace(id, { sync_status: 'error' });
    } finally {
      this.#watched.delete(id);
    }
  }
}

async function* pagesOf(ask: (page: { limit: number; after?: string }) => Promise<DriveNode[]>) {
  let after: string | undefined;
  for (let limit = firstPage; ; limit = furtherPages) {
    const page = await ask({ limit, ...(after && { after }) });
    yield page;
    if (page.length < limit) return;
    after = page.at(-1)!.id;
  }
}

async function* sharedFolders(signal: AbortSignal) {
  for (let page = 1; ; page += 1) {
    const answer = await apiClient.call(listSharedNodes, { query: { page, limit: sharedPage }, signal });
    yield answer.nodes;
    if (!answer.has_more) return;
  }
}
