/*
 * Keeps the findings about files of equal content and lets somebody search anew, delete a copy or
 * see both files side by side. Loading and searching lead into each other: scan starts a job,
 * #follow asks for its status until it completes and then loads, and load follows a job that its
 * answer still names. They share isScanning, while the list shown is derived from the findings and
 * the filter.
 */
import {
  listDuplicates,
  scanForDuplicates,
  type duplicateKinds,
  type DuplicateFile,
  type DuplicateFinding
} from '#contract/archive-duplicates.ts';
import { deleteDriveNode } from '#contract/drive.ts';
import { getJob } from '#contract/jobs.ts';
import { Action } from '#core/action.svelte.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { documentPanels } from '#features/documents/index.ts';

export type DuplicateFilter = 'all' | (typeof duplicateKinds)[number];
/**
 * Milliseconds between two questions about a running job.
 */
const pause = 700;

/** Files of equal content, as the last search has found them. */
export class Duplicates {
  /**
   * Raw state notices only an assignment, so the list has to be replaced and not changed in place.
   */
  findings = $state.raw<DuplicateFinding[]>([]);
  hasMore = $state(false);
  scannedAt = $state<string | null>(null);
  isLoading = $state(true);
  isScanning = $state(false);
  filter = $state<DuplicateFilter>('all');
  readonly shown = $derived(
    this.findings.filter(({ kind }) => this.filter === 'all' || kind === this.filter)
  );

  /** Also follows a search that somebody has started before. */
  load = async (signal?: AbortSignal) => {
    const { findings, has_more, scanned_at, job_id } = await apiClient.call(listDuplicates, { signal });
    this.findings = findings;
    this.hasMore = has_more;
    this.scannedAt = scanned_at;
    this.isLoading = false;
    if (job_id) await this.#follow(job_id, signal);
  };

  scan = async (signal?: AbortSignal) => {
    // Also refuses a search while load follows one that was started elsewhere.
    if (this.isScanning) return;
    this.isScanning = true;
    try {
      const { job_id } = await apiClient.call(scanForDuplicates, { signal });
      await this.#follow(job_id, signal);
    } finally {
      this.isScanning = false;
    }
  };

  async #follow(jobId: string, signal?: AbortSignal) {
    this.isScanning = true;
    try {
      for (;;) {
        const { status, logs } = await apiClient.call(getJob, { params: { jobId }, signal });
        if (status === 'completed') break;
        // The last line of the log says why; without one the bare status does.
        if (status === 'failed' || status === 'cancelled') throw new Error(logs.at(-1)?.message ?? status);
        await new Promise((resolve) => setTimeout(resolve, pause));
        // The pause doesn't hear the signal, so an abort during it is thrown here, before another
        // request goes out.
        signal?.throwIfAborted();
      }
    } finally {
      this.isScanning = false;
    }
    // Stands after the finally, so it runs only once the job has completed, and isScanning is
    // false by then.
    await this.load(signal);
  }

  readonly deleteCopy = new Action<DuplicateFinding>({
    label: 'features.duplicates.deleteCopy',
    icon: 'lucide:trash-2',
    question: ({ copy }) => ({
      title: translate('features.duplicates.deleteQuestion', { values: { name: copy.name } }),
      message: translate('features.duplicates.deleteText'),
      tone: 'danger'
    }),
    run: ({ copy }) => apiClient.call(deleteDriveNode, { params: { nodeId: copy.node_id } }),
    success: 'features.duplicates.deleted',
    refreshes: () => this.load()
  });
}

/**
 * A file without a document goes by its node id. The size comes from the finding, which has one
 * for both files.
 */
const recordOf = ({ document_id, node_id, file_name, mime_type }: DuplicateFile, size: number) => ({
  id: document_id ?? node_id,
  node_id,
  document_id,
  name: file_name,
  mime_type,
  size_bytes: size
});

/** Both beside each other. */
export const compare = ({ document, copy, size_bytes: size }: DuplicateFinding) =>
  documentPanels.open(recordOf(document, size), 'document', {
    readOnly: true,
    compareWith: recordOf(copy, size)
  });
