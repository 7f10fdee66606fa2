import { getReceivedSummary } from '#contract/share-received.ts';
import { CompanyRecord } from '#core/company-record.svelte.ts';
import { coreApi } from '#core/core-api.ts';
import { apiClient } from '#core/http.ts';
import { notificationStore } from '#features/notifications/index.ts';

/** What other companies have sent to the active one. All places that show it share an answer until there may be news. */
class ReceivedNews {
  /** Goes up when a document was looked at, since several places count the new ones. */
  changes = $state(0);
  /** Goes up with each copy. */
  saved = $state(0);
  /** How many are announced now: the home tells of the others only. */
  announced = $state(0);
  readonly #summary = new CompanyRecord(
    (company_id) =>
      apiClient.call(getReceivedSummary, { query: { company_id }, skipErrorReportPrompt: true }),
    'Received documents could not be counted'
  );
  #asked = '';

  /** Null for who doesn't work with documents, and where it can't be loaded: nobody is told of that. */
  async summary() {
    if (!coreApi.hasPermission('archive-document')) return null;
    const asked = [this.changes, notificationStore.changes, notificationStore.looks].join();
    const mayBeOld = asked !== this.#asked;
    this.#asked = asked;
    return this.#summary.get(mayBeOld);
  }
}

export const receivedNews = new ReceivedNews();
