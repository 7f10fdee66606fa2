/*
 * Gathers what is known about a document apart from its content, and holds it as reactive state
 * for a view. One load clears the old facts, then asks for the insights and for the surrounding
 * context side by side. Insights are asked for repeatedly while the service still processes the
 * file; the context is fetched once. Each load belongs to an abort signal, and answers that arrive
 * after the abort are dropped.
 */
import { suggestNodeType, type TypeSuggestion } from '#contract/archive.ts';
import {
  getNodeInsights,
  listNodeTimeline,
  listRelatedNodes,
  type DocumentInsights
} from '#contract/drive-search.ts';
import { getNodeEmailContext } from '#contract/email.ts';
import { getReceivedInsights } from '#contract/share-received.ts';
import type { Answer } from '#contract/endpoint.ts';
import { addDocumentModalStore, mayArchive } from '#core/add-document-modals.ts';
import { apiClient } from '#core/http.ts';
import { nodeIdOf, readContent } from '../preview/content.ts';
import type { DocumentRecord } from '../record.ts';
import { toInsights, type AiInsights } from './extracted-fields.ts';

/** A file that was just uploaded is read within seconds. */
const pause = 3000;
/**
 * With the pause of 3 seconds this makes about a minute of waiting, plus the time of the calls
 * themselves.
 */
const mostAttempts = 20;

/** What is known about a document beside its content. Each part comes by itself, and may be missing. */
export class DocumentFacts {
  /**
   * Raw state reacts only to assignment, so these values have to be replaced as a whole. A change
   * inside one of them would not be noticed.
   */
  insights = $state.raw<AiInsights>();
  timeline = $state.raw<Answer<typeof listNodeTimeline>['timeline']>([]);
  relationships = $state.raw<Answer<typeof listRelatedNodes>['relationships']>([]);
  /** The message that brought it, where that is the user's own or was shared with him. */
  emailContext = $state.raw<Answer<typeof getNodeEmailContext>['email_context']>(null);
  /** The archive's type that it seems to be of. */
  suggestion = $state.raw<TypeSuggestion['sure']>();
  #record: DocumentRecord = {};
  isReading = $state(false);
  hasFailed = $state(false);

  /**
   * The caller has to abort the signal of an earlier load before starting another. Nothing else
   * keeps late answers about the previous record from overwriting the new ones.
   */
  async load(record: DocumentRecord, signal: AbortSignal) {
    Object.assign(this, {
      insights: undefined,
      suggestion: undefined,
      timeline: [],
      relationships: [],
      emailContext: null,
      hasFailed: false
    });
    // Kept for `archive`, which is called without arguments.
    this.#record = record;
    const nodeId = nodeIdOf(record);
    await Promise.all([
      this.#loadInsights(record, nodeId, signal),
      nodeId && this.#loadContext(nodeId, signal)
    ]);
  }

  async #loadInsights(record: DocumentRecord, nodeId: string | undefined, signal: AbortSignal) {
    // A node's own insights come first, then those of a received share. With neither id there is
    // nothing to ask: the result is undefined, and the loop below ends in its first round.
    const ask = (): Promise<DocumentInsights> | undefined => {
      if (nodeId) return apiClient.call(getNodeInsights, { params: { nodeId }, signal });
      const receivedId = record.received_share_id;
      return receivedId ? apiClient.call(getReceivedInsights, { params: { receivedId }, signal }) : undefined;
    };
    this.isReading = true;
    try {
      for (let attempt = 0; attempt < mostAttempts; attempt += 1) {
        const insights = await ask();
        // Checked after the wait, because the view may have moved on to another record meanwhile.
        if (signal.aborted) return;
        if (insights?.status === 'ready') this.insights = toInsights(insights);
        // Only 'processing' is worth another round; any other status, or no answer, ends the
        // reading.
        if (insights?.status !== 'processing') return;
        await new Promise((resolve) => setTimeout(resolve, pause));
      }
    } catch (error) {
      // Aborting usually makes the running call reject, which is no failure to show.
      if (signal.aborted) return;
      console.warn('The insights of a document could not be loaded', error);
      this.hasFailed = true;
    } finally {
      // After an abort the flag may already belong to the next load, which has set it to true.
      // Clearing it here would hide that one's progress.
      if (!signal.aborted) this.isReading = false;
    }
  }

  async #loadContext(nodeId: string, signal: AbortSignal) {
    const options = { params: { nodeId }, signal, skipErrorReportPrompt: true };
    // allSettled lets each part fail alone: a rejected one keeps the empty value that `load` gave
    // it. Who may not archive gets undefined in the last place, which leaves the suggestion unset.
    const [history, related, email, type] = await Promise.allSettled([
      apiClient.call(listNodeTimeline, options),
      apiClient.call(listRelatedNodes, options),
      apiClient.call(getNodeEmailContext, options),
      mayArchive() ? apiClient.call(suggestNodeType, options) : undefined
    ]);
    if (signal.aborted) return;
    if (history.status === 'fulfilled') this.timeline = history.value.timeline;
    if (related.status === 'fulfilled') this.relationships = related.value.relationships;
    if (email.status === 'fulfilled') this.emailContext = email.value.email_context;
    // A sure type is preferred, and a possible one serves where there is none.
    if (type.status === 'fulfilled') this.suggestion = type.value?.sure ?? type.value?.maybe;
  }

  /** Opens the archive's wizard, which takes a copy. */
  archive = async () => {
    const { name = '' } = this.#record;
    // The content is read only now, when the user asks for the wizard, and the new file takes over
    // its media type.
    const content = await readContent({ item: this.#record, newDocumentFile: null }, { download: true });
    addDocumentModalStore.openArchiveWithFile(new File([content], name, { type: content.type }));
  };
}
