import {
  deleteIncomingCandidate,
  listInvoiceMailboxes,
  type IncomingInvoiceCandidate,
  type InvoiceMailbox
} from '#contract/incoming-invoices.ts';
import { Action } from '#core/action.svelte.ts';
import { codeOf, failureText, reportFailedDeed } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { usableFiles } from './file-choice.ts';
import { incomingImportApi } from './import-api.ts';

export type Notice = { text: string; tone: 'green' | 'neutral' | 'orange' | 'red' };

const daysBack = 90;
/** The whole queue, however many people fill it. */
const mostListed = 200;

/** The documents that wait to become invoices, and the ways by which more of them come. */
export class IncomingQueue {
  candidates = $state.raw<IncomingInvoiceCandidate[]>([]);
  /** Undefined until they are known. */
  mailboxes = $state.raw<InvoiceMailbox[]>();
  notice = $state.raw<Notice>();
  isLoaded = $state(false);
  isScanning = $state(false);
  isUploading = $state(false);
  /** Whether somebody sees the notices. */
  isShown = false;

  readonly waiting = $derived(this.candidates.filter(({ status }) => status === 'needs_review'));
  readonly isReading = $derived(this.candidates.some(({ status }) => status === 'processing'));

  #asked = 0;
  #shown = 0;
  /** An answer that was on its way may still name them. */
  readonly #gone = new Set<string>();

  async load() {
    const request = (this.#asked += 1);
    const { candidates } = await incomingImportApi.listIncomingCandidates({ limit: mostListed });
    if (request < this.#shown) return;
    this.#shown = request;
    // It may also have been sent before something was saved here.
    const own = new Map(this.candidates.map((candidate) => [candidate.id, candidate]));
    this.candidates = candidates
      .filter(({ id }) => !this.#gone.has(id))
      .map((listed) => {
        const known = own.get(listed.id);
        return known && known.version > listed.version ? known : listed;
      });
    this.isLoaded = true;
  }

  /** What has come stays said, whether or not the list can be loaded. */
  async refresh() {
    await this.load().catch((error: unknown) => reportFailedDeed('purchases.listNotLoaded', error));
  }

  async loadMailboxes() {
    this.mailboxes = await apiClient.call(listInvoiceMailboxes);
  }

  replace(candidate: IncomingInvoiceCandidate) {
    this.candidates = this.candidates.map((other) => (other.id === candidate.id ? candidate : other));
  }

  drop(id: string) {
    this.#gone.add(id);
    this.candidates = this.candidates.filter((other) => other.id !== id);
  }

  #fail(error: unknown) {
    if (this.isShown) this.notice = { text: failureText(error), tone: 'red' };
    else reportFailedDeed('invoices.importFailed', error);
  }

  async scan() {
    if (this.isScanning || !this.mailboxes?.length) return;
    this.isScanning = true;
    this.notice = undefined;
    try {
      const inboxIds = this.mailboxes.map(({ id }) => id);
      const { created_count: created, existing_count: existing } =
        await incomingImportApi.scanIncomingMailboxes({ inboxIds, daysBack });
      const text = translate('invoices.incomingImport.scanResult', { values: { created, existing } });
      this.notice = { text, tone: created > 0 ? 'green' : 'neutral' };
      await this.refresh();
      reportSuccess(text);
    } catch (error) {
      this.#fail(error);
    } finally {
      this.isScanning = false;
    }
  }

  /** What was left out and what has come is said together. */
  async upload(chosen: File[]) {
    if (chosen.length === 0 || this.isUploading) return;
    const files = usableFiles(chosen);
    const leftOut = files.length < chosen.length ? translate('invoices.incomingImport.invalidFiles') : '';
    this.notice = leftOut ? { text: leftOut, tone: 'orange' } : undefined;
    if (files.length === 0) return;
    this.isUploading = true;
    try {
      const answer = await incomingImportApi.uploadIncomingFiles(files);
      // Somebody may have taken it off the list, and now brings it again.
      for (const { id } of answer.candidates) this.#gone.delete(id);
      const existing = answer.existing_count;
      const values = {
        created: Math.max(0, answer.candidates.length - existing),
        existing,
        imported: answer.already_imported_count
      };
      const result = translate('invoices.incomingImport.uploadResult', { values });
      this.notice = { text: `${result} ${leftOut}`.trim(), tone: leftOut ? 'orange' : 'green' };
      await this.refresh();
    } catch (error) {
      this.#fail(error);
    } finally {
      this.isUploading = false;
    }
  }

  readonly remove = new Action<IncomingInvoiceCandidate>({
    label: 'purchases.removeCandidate',
    icon: 'lucide:trash-2',
    question: ({ file_name: name }) => ({
      title: translate('purchases.removeQuestion', { values: { name } }),
      message: translate('purchases.removeNote'),
      danger: true
    }),
    failed: 'purchases.notRemoved',
    failures: { CANDIDATE_IMPORTED: 'purchases.importedMeanwhile' },
    run: async ({ id }) => {
      try {
        await apiClient.call(deleteIncomingCandidate, { params: { candidateId: id } });
      } catch (error) {
        // Removed already: by somebody else, or here, when the answer got lost.
        if (codeOf(error) !== 'NOT_FOUND') throw error;
      }
      this.drop(id);
    }
  });
}
