import {
  downloadDataExport,
  listDataExports,
  startDataExport,
  type CompanyDataExport
} from '#contract/data-export.ts';
import { Action } from '#core/action.svelte.ts';
import { apiClient } from '#core/http.ts';
import { localDay } from '#core/format.ts';
import { Operation } from '#core/operation.ts';
import { createRequestScope } from '#core/request-scope.ts';
import { saveToComputer } from '#core/save-to-computer.ts';

const pollingPause = 1500;

/** The company's data as files: those that were made, and the one that is being made. */
export class DataExports {
  /** Missing until the first answer. */
  history = $state.raw<CompanyDataExport[]>();
  readonly isRunning = $derived(
    this.history?.some(({ status }) => status === 'pending' || status === 'running') ?? false
  );
  #timer?: ReturnType<typeof setTimeout>;
  readonly #operation = new Operation<undefined>();
  #isGone = false;
  readonly #requests = createRequestScope();

  load = async (signal?: AbortSignal) => {
    const { isCurrent } = this.#requests.begin();
    const history = await apiClient.call(listDataExports, { signal });
    // An answer from before the start knows nothing of the export that is to be followed.
    if (!isCurrent()) return;
    this.history = history;
    this.#follow();
  };

  readonly start = new Action({
    label: 'dataExport.start',
    icon: 'lucide:package-plus',
    success: 'dataExport.started',
    failed: 'dataExport.notStarted',
    failures: { EXPORT_RUNNING: 'dataExport.running' },
    run: () =>
      this.#operation.send(undefined, (_, operation_id) =>
        apiClient.call(startDataExport, { body: { operation_id } })
      ),
    refreshes: () => this.load()
  });

  readonly download = new Action<CompanyDataExport>({
    label: 'dataExport.download',
    icon: 'lucide:external-link',
    failed: 'dataExport.notDownloaded',
    run: async ({ id: exportId, created_at }) => {
      const file = await apiClient.call(downloadDataExport, { params: { exportId } });
      await saveToComputer(file, `velmora-${localDay(new Date(created_at))}.zip`);
    }
  });

  stop = () => {
    this.#isGone = true;
    clearTimeout(this.#timer);
  };

  /** It goes on without the page; the page only wants to show how far it is. */
  #follow() {
    clearTimeout(this.#timer);
    if (!this.isRunning || this.#isGone) return;
    this.#timer = setTimeout(() => this.load().catch(() => this.#follow()), pollingPause);
  }
}
