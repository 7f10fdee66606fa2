/*
 * Holds what the Peppol page shows and carries out what is done there. Loading asks for status,
 * participants and documents side by side, and the status tells which setup step is left and so
 * which view opens first. Connecting, activating, retrying, refreshing and downloading share one
 * lock, `busy`, whose holder also reports their failures. Status and participants catch their own
 * failures when loading and keep the text beside the data.
 */
import { fillPath, type Endpoint } from '#contract/endpoint.ts';
import {
  activatePeppol,
  configurePeppol,
  disconnectPeppol,
  getPeppolContent,
  getPeppolEvidence,
  getPeppolStatus,
  listOwnParticipants,
  listPeppolDocuments,
  refreshPeppolDocument,
  retryPeppolDocument,
  type PeppolDocument,
  type PeppolDocumentDetail,
  type PeppolStatus
} from '#contract/peppol.ts';
import type { Participant, PeppolDocumentStatus } from '#domain/peppol.ts';
import { ServerList } from '#components/table/server-list.svelte.ts';
import { companyModulesStore } from '#core/company-modules.svelte.ts';
import { coreApi } from '#core/core-api.ts';
import { apiClient } from '#core/http.ts';
import { saveToComputer } from '#core/save-to-computer.ts';
import { reportError, reportSuccess } from '#core/toasts.svelte.ts';
import { disconnection } from '#features/integrations/index.ts';
import { explainFailure } from './failures.ts';
import { nextStep, sentFileName } from './words.ts';

export type DocumentAction = 'retry' | 'refresh';
/**
 * An empty string stands for no filter.
 */
type Filters = { direction: '' | PeppolDocument['direction']; status: '' | PeppolDocumentStatus };

/** The company's place in the network, and what it has sent and received there. */
export class PeppolStore {
  view = $state<'documents' | 'settings'>('documents');
  isLoading = $state(true);
  /**
   * Raw state is reactive only as a whole: assign a new answer, since changing a field in place
   * updates nothing.
   */
  status = $state.raw<PeppolStatus>();
  statusError = $state('');
  /** The numbers under which the company can take part; missing until they are known. */
  participants = $state.raw<Participant[]>();
  participantsError = $state('');
  /** What is being done: one thing at a time. */
  busy = $state('');

  readonly documents = new ServerList<PeppolDocument, Filters>({
    noFilters: { direction: '', status: '' },
    load: async ({ page, perPage, search, filters }, signal) => {
      const { documents, total_items: total } = await apiClient.call(listPeppolDocuments, {
        query: { page, per_page: perPage, q: search, ...filters },
        signal
      });
      return { rows: documents, total };
    }
  });

  readonly step = $derived(this.status && nextStep(this.status));
  /**
   * A missing step alone isn't enough: it is also undefined while the status is unknown.
   */
  readonly isReady = $derived(this.status !== undefined && this.step === undefined);

  async load() {
    this.isLoading = true;
    // Read before the status is asked for. After a failed first load the status is still missing,
    // so the next load counts as the first again.
    const isFirst = !this.status;
    // Started before the status is awaited, so that the three requests run side by side.
    const others = Promise.all([this.#loadParticipants(), this.documents.restart()]);
    await this.loadStatus();
    // At once: later the user may have chosen a view himself.
    if (isFirst && this.status && !this.isReady) this.view = 'settings';
    await others;
    this.isLoading = false;
  }

  async loadStatus() {
    this.statusError = '';
    try {
      // When the call fails, nothing is assigned and the last known status stays.
      this.status = await apiClient.call(getPeppolStatus);
    } catch (error) {
      this.statusError = explainFailure(error);
      reportError(this.statusError);
    }
  }

  /**
   * Unlike loadStatus, this shows no toast: the failure is only kept in participantsError.
   */
  async #loadParticipants() {
    this.participantsError = '';
    try {
      this.participants = (await apiClient.call(listOwnParticipants)).participants;
    } catch (error) {
      this.participantsError = explainFailure(error);
    }
  }

  /** Does nothing while something else is being done. Answers whether it went well. */
  async work(key: string, deed: () => Promise<unknown>) {
    // Nothing is awaited between this check and taking the lock, so two quick clicks can't both
    // pass. The key must not be empty, or it wouldn't lock. A caller gets the same false here as
    // after a failure.
    if (this.busy) return false;
    this.busy = key;
    try {
      await deed();
      return true;
    } catch (error) {
      reportError(explainFailure(error));
      return false;
    } finally {
      this.busy = '';
    }
  }

  /** Takes part under this number. */
  connect = ({ scheme, id }: Participant) =>
    this.work('activate', async () => {
      // Kept before activation starts: should that fail, the page already holds the answer to the
      // new configuration.
      this.status = await apiClient.call(configurePeppol, {
        body: { participant_scheme: scheme, participant_id: id }
      });
      // The public activate would go through work again, find `busy` set by this very deed and do
      // nothing.
      await this.#activate();
    });

  activate = () => this.work('activate', () => this.#activate());

  async #activate() {
    this.status = await apiClient.call(activatePeppol);
    reportSuccess('peppol.messages.activated');
    // Not awaited, so the lock doesn't wait for the modules.
    void companyModulesStore.refresh();
  }

  readonly disconnect = disconnection('peppol', {
    text: 'peppol.setup.disconnectText',
    run: () => apiClient.call(disconnectPeppol),
    refreshes: () => this.loadStatus()
  });

  /**
   * The key names both action and document, as in "retry:d1", so `busy` tells which one is
   * running.
   */
  act = ({ id }: Pick<PeppolDocument, 'id'>, action: DocumentAction) =>
    this.work(`${action}:${id}`, async () => {
      const params = { peppolDocumentId: id };
      await apiClient.call(action === 'retry' ? retryPeppolDocument : refreshPeppolDocument, { params });
      // Part of the deed, so the lock holds until the list has been asked for again.
      await this.documents.load();
    });

  downloadXml = ({ id, document_reference: name }: PeppolDocumentDetail['document']) =>
    this.work(`download:${id}`, () => download(getPeppolContent, id, `${name || 'peppol-document'}.xml`));

  /**
   * Without evidence no request is made and the lock isn't touched.
   */
  downloadEvidence = ({ id, document_reference: name, ...document }: PeppolDocumentDetail['document']) =>
    document.evidence_available &&
    this.work(`evidence:${id}`, () =>
      download(getPeppolEvidence, id, `${name || 'peppol-document'}-evidence.json`)
    );
}

/**
 * Takes only the path from the endpoint and fetches it as a Blob with plain `get`, because the
 * response headers are needed for the file name.
 */
async function download({ path }: Endpoint, id: string, usualName: string) {
  const address = fillPath(path, { companyId: coreApi.getCompanyID() ?? '', peppolDocumentId: id });
  const { data, headers } = await apiClient.get<Blob>(address, { responseType: 'blob' });
  // The name sent by the service wins; the usual one serves when the header is missing or holds
  // none.
  await saveToComputer(data, sentFileName(headers['content-disposition']) ?? usualName);
}
