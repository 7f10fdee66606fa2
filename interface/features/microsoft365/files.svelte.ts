import {
  disconnectMicrosoftFiles,
  findMicrosoftSites,
  importMicrosoftFile,
  listMicrosoftDrives,
  listMicrosoftFilesConnections,
  listMicrosoftItems,
  type MicrosoftDrive,
  type MicrosoftFilesConnection,
  type MicrosoftItem,
  type MicrosoftSite
} from '#contract/microsoft365.ts';
import { GrowingList } from '#components/table/growing-list.svelte.ts';
import { Action } from '#core/action.svelte.ts';
import { codeOf, reportFailedDeed, type PlainMessageKey } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { Operation } from '#core/operation.ts';
import { microsoftFailures } from './failures.ts';

type Folder = Pick<MicrosoftItem, 'id' | 'name'>;
type Place = { driveId: string; path: Folder[] };
/** The account and the library may have changed before the user has found a folder for it. */
export type ChosenFile = { connectionId: string; driveId: string; file: Pick<MicrosoftItem, 'id' | 'name'> };

const minSearchLetters = 2;

/** The way from a connected account to one of its files. */
export class MicrosoftFiles {
  /** Missing until the first answer. */
  connections = $state.raw<MicrosoftFilesConnection[]>();
  connectionId = $state('');
  readonly connection = $derived(this.connections?.find(({ id }) => id === this.connectionId));

  /** None: the account's own drives. */
  site = $state.raw<MicrosoftSite>();
  siteQuery = $state('');
  /** Missing until somebody has searched. */
  sites = $state.raw<MicrosoftSite[]>();

  drives = $state.raw<MicrosoftDrive[]>([]);
  driveId = $state('');
  /** The folders that were entered, the outermost first. */
  path = $state.raw<Folder[]>([]);
  isLoadingDrives = $state(false);
  test = $state<'idle' | 'testing' | 'success' | 'error'>('idle');

  /** What the list is on its way to; the page shows it only once it is there. */
  #place: Place = { driveId: '', path: [] };
  readonly items = new GrowingList<MicrosoftItem>({
    load: async (after, signal) => {
      // More is asked of the folder that is shown, also while another one opens.
      if (after) this.#place = { driveId: this.driveId, path: this.path };
      const { driveId, path } = this.#place;
      try {
        const { items, next } = await apiClient.call(listMicrosoftItems, {
          params: { microsoftConnectionId: this.connectionId },
          query: { drive_id: driveId, parent_id: path.at(-1)?.id ?? '', ...(after && { after }) },
          signal
        });
        if (!signal.aborted) this.path = path;
        return { rows: items, next };
      } catch (error) {
        if (!signal.aborted && !after && this.items.rows.length > 0) {
          this.#fail('microsoft365.filesLoadError', error);
          // The folder before it stays on screen, and may have more to show.
          this.#place = { driveId, path: this.path };
        }
        throw error;
      }
    },
    failures: microsoftFailures
  });

  #loading = new AbortController();
  #searching = new AbortController();

  /** Only the newest of them may show its answer. */
  #beginLoading() {
    this.#loading.abort();
    this.#loading = new AbortController();
    return this.#loading.signal;
  }

  stop = () => {
    this.#loading.abort();
    this.#searching.abort();
    this.items.stop();
  };

  load = async (signal?: AbortSignal) => {
    const { connections } = await apiClient.call(listMicrosoftFilesConnections, { signal });
    this.connections = connections;
    if (this.connection) return;
    const next = connections.find((one) => !one.is_signed_out) ?? connections[0];
    await this.choose(next?.id ?? '');
  };

  choose = async (connectionId: string) => {
    this.#beginLoading();
    this.isLoadingDrives = false;
    this.connectionId = connectionId;
    this.site = undefined;
    this.endSearch();
    this.test = 'idle';
    this.#show([]);
    if (connectionId) await this.#loadDrives();
  };

  openSite = async (site: MicrosoftSite | undefined) => {
    this.endSearch();
    await this.#loadDrives(site);
  };

  async #askDrives(site: MicrosoftSite | undefined, signal: AbortSignal) {
    try {
      const { drives } = await apiClient.call(listMicrosoftDrives, {
        params: { microsoftConnectionId: this.connectionId },
        query: site && { site_id: site.id },
        signal
      });
      if (!signal.aborted) this.#noteState(false);
      return drives;
    } catch (error) {
      if (!signal.aborted && codeOf(error) === 'MICROSOFT_FILES_REFUSED') this.#noteState(true);
      throw error;
    }
  }

  #noteState(isSignedOut: boolean) {
    this.connections = this.connections?.map((one) =>
      one.id === this.connectionId ? { ...one, is_signed_out: isSignedOut } : one
    );
  }

  async #loadDrives(site?: MicrosoftSite) {
    const signal = this.#beginLoading();
    this.isLoadingDrives = true;
    try {
      const drives = await this.#askDrives(site, signal);
      if (signal.aborted) return;
      this.site = site;
      this.#show(drives);
    } catch (error) {
      if (!signal.aborted) this.#fail('microsoft365.drivesError', error);
    } finally {
      if (!signal.aborted) this.isLoadingDrives = false;
    }
  }

  #show(drives: MicrosoftDrive[]) {
    this.drives = drives;
    this.openDrive(drives[0]?.id ?? '');
  }

  openDrive = (driveId: string) => {
    this.driveId = driveId;
    this.path = [];
    this.items.stop();
    this.items.rows = [];
    this.items.failure = undefined;
    this.items.isLoading = Boolean(driveId);
    if (driveId) void this.#open({ driveId, path: [] });
  };

  async #open(place: Place) {
    this.#place = place;
    await this.items.load({ quietly: true });
  }

  /** Of the path, or of the list. */
  openFolder = ({ id, name }: Folder) => {
    const place = this.path.findIndex((folder) => folder.id === id);
    const path = place < 0 ? [...this.path, { id, name }] : this.path.slice(0, place + 1);
    return this.#open({ driveId: this.driveId, path });
  };
  openRoot = () => this.#open({ driveId: this.driveId, path: [] });

  endSearch = () => {
    this.#searching.abort();
    this.sites = undefined;
    this.siteQuery = '';
  };

  search = async () => {
    this.#searching.abort();
    const q = this.siteQuery.trim();
    if (!this.connectionId || q.length < minSearchLetters) {
      this.sites = undefined;
      return;
    }
    this.#searching = new AbortController();
    const { signal } = this.#searching;
    try {
      const { sites } = await apiClient.call(findMicrosoftSites, {
        params: { microsoftConnectionId: this.connectionId },
        query: { q },
        signal
      });
      if (!signal.aborted) this.sites = sites;
    } catch (error) {
      if (!signal.aborted) this.#fail('microsoft365.sitesError', error);
    }
  };

  runTest = async () => {
    if (!this.connectionId || this.test === 'testing') return;
    this.test = 'testing';
    const signal = this.#beginLoading();
    this.isLoadingDrives = false;
    try {
      const drives = await this.#askDrives(undefined, signal);
      if (signal.aborted) return void (this.test = 'idle');
      this.site = undefined;
      this.#show(drives);
      this.test = 'success';
    } catch {
      this.test = signal.aborted ? 'idle' : 'error';
    }
  };

  #fail(text: PlainMessageKey, error: unknown) {
    reportFailedDeed(text, error, microsoftFailures);
  }

  /** One for each file and folder: after a lost answer the same choice copies nothing twice. */
  readonly #copies = new Map<string, Operation<string>>();

  readonly copy = new Action<ChosenFile & { folderId: string }>({
    label: 'microsoft365.copy',
    icon: 'lucide:hard-drive-download',
    success: (_, { file: { name } }) => translate('microsoft365.fileImported', { values: { name } }),
    failed: 'microsoft365.fileImportError',
    failures: microsoftFailures,
    run: ({ connectionId, driveId, file, folderId }) => {
      const wish = `${driveId} ${file.id} ${folderId}`;
      const operation = this.#copies.get(wish) ?? new Operation();
      this.#copies.set(wish, operation);
      return operation.send(folderId, (parentId, operationId) =>
        apiClient.call(importMicrosoftFile, {
          params: { microsoftConnectionId: connectionId },
          body: {
            drive_id: driveId,
            item_id: file.id,
            parent_node_id: parentId,
            operation_id: operationId
          }
        })
      );
    }
  });

  readonly disconnect = new Action<MicrosoftFilesConnection>({
    label: 'microsoft365.disconnect',
    icon: 'lucide:unlink',
    question: ({ google_email: name }) => ({
      title: translate('microsoft365.disconnectQuestion', { values: { name } }),
      message: translate('microsoft365.disconnectText'),
      danger: true
    }),
    success: 'microsoft365.filesDisconnected',
    failed: 'microsoft365.filesDisconnectError',
    failures: microsoftFailures,
    run: async ({ id }) => {
      await apiClient.call(disconnectMicrosoftFiles, { params: { microsoftConnectionId: id } });
      await this.choose('');
    },
    refreshes: () => this.load()
  });
}
