import type { EntityProposal, ProposedDocumentLink } from '#contract/assurance-documents.ts';
import { isCancelled, statusOf } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';
import { reportError } from '#core/toasts.svelte.ts';
import { assetAssuranceClient, operationKey } from '../client.ts';
import { explainDeed, mapAssetAssuranceError } from '../failures.ts';
import { announcePortfolioChange } from '../frame/portfolios.svelte.ts';
import { fieldOfValue, type ReviewField } from './fields.ts';

/** As many values as a reviewer has before him at once; after them come the next. */
const mostValues = 200;

export type QueueItem = {
  id: string;
  /** The place of a value, or what else it is about: such items stand together, under a heading. */
  group: string;
  heading: string;
  /** It was decided here, and can be decided anew. */
  isDone?: boolean;
} & (
  | { kind: 'value'; field: ReviewField }
  | { kind: 'link'; link: ProposedDocumentLink; decision?: 'confirm' | 'reject' }
  | { kind: 'place'; proposal: EntityProposal }
);

/** What has become of an item by a decision. */
type Outcome =
  { field: ReviewField } | { link: ProposedDocumentLink; decision: 'confirm' | 'reject' } | undefined;

/**
 * The list after it was loaded anew: what was decided here, and what the reviewer has before him, stays at its place.
 * What others have settled goes, and what has come stands with its group.
 */
export function mergeQueue(shown: QueueItem[], loaded: QueueItem[], currentId: string | undefined) {
  const fresh = new Map(loaded.map((item) => [item.id, item]));
  const merged = shown.flatMap((item) => {
    const next = fresh.get(item.id);
    fresh.delete(item.id);
    if (next) return [JSON.stringify(next) === JSON.stringify(item) ? item : next];
    return item.isDone || item.id === currentId ? [item] : [];
  });
  for (const item of fresh.values()) {
    const place = merged.findLastIndex(({ group }) => group === item.group);
    merged.splice(place < 0 ? merged.length : place + 1, 0, item);
  }
  return merged;
}

/** All of a portfolio that waits for a person: values first, since confirming one settles its paper's link, too. */
export class ReviewQueue {
  items = $state.raw<QueueItem[]>([]);
  #currentId = $state<string>();
  /** Of the service, for what hasn't been loaded yet. */
  waiting = $state(0);
  isLoading = $state(true);
  error = $state('');
  /** Links and places are there, and the values aren't. */
  lacksValues = $state(false);
  isBusy = $state(false);
  decisionError = $state('');
  message = $state('');

  readonly portfolioId: string;
  #loading?: AbortController;
  /** What the last answer held. */
  #waiting = new Set<string>();

  constructor(portfolioId: string) {
    this.portfolioId = portfolioId;
  }

  readonly current = $derived(this.items.find(({ id }) => id === this.#currentId));
  readonly position = $derived(this.items.findIndex(({ id }) => id === this.#currentId) + 1);
  readonly left = $derived(this.items.filter(({ isDone }) => !isDone).length);
  /** Where more waits than is loaded, the list goes on after it. */
  readonly total = $derived(this.items.length + Math.max(0, this.waiting - this.left));

  open = (id: string | undefined) => {
    this.#currentId = id;
    [this.decisionError, this.message] = ['', ''];
  };

  move = (step: 1 | -1) => {
    const next = this.items[this.position - 1 + step];
    if (next) this.open(next.id);
  };

  /** The next one that waits, also from the beginning again. */
  get next() {
    const after = [...this.items.slice(this.position), ...this.items.slice(0, this.position)];
    return after.find(({ isDone, id }) => !isDone && id !== this.#currentId);
  }

  /** The reviewer goes on at once; what follows from his decision comes after. */
  decided = (id: string, after?: Outcome) => {
    this.#finish(id, after);
    void this.load();
  };

  #finish(id: string, after?: Outcome) {
    // Who has gone on by himself stays where he is.
    const next = id === this.#currentId ? this.next : undefined;
    this.items = this.items.map((item) =>
      item.id === id ? ({ ...item, ...after, isDone: true } as QueueItem) : item
    );
    if (next) this.open(next.id);
  }

  /** Decides about a link or a place. What somebody else has settled meanwhile is loaded first, then said. */
  async decide({ id, title }: { id: string; title: string }, work: () => Promise<Outcome>) {
    if (this.isBusy) return;
    this.isBusy = true;
    [this.decisionError, this.message] = ['', ''];
    try {
      const after = await work();
      announcePortfolioChange(this.portfolioId);
      this.decided(id, after);
    } catch (error) {
      const isConflict = statusOf(error) === 409 || statusOf(error) === 404;
      if (isConflict) await this.load();
      if (isConflict && !this.error && !this.#waiting.has(id)) {
        this.#finish(id);
        this.message = translate('assetAssurance.review.settledMeanwhile', { values: { name: title } });
      } else if (id === this.#currentId) this.decisionError = explainDeed(error);
      else reportError({ text: title, details: explainDeed(error) });
    } finally {
      this.isBusy = false;
    }
  }

  /** Whoever comes back to a link that he has decided about may change his mind. */
  decideLink = (link: ProposedDocumentLink, decision: 'confirm' | 'reject') =>
    this.decide({ id: link.id, title: link.document_title }, async () => {
      const note = decision === 'confirm' ? 'confirmedNote' : 'rejectedNote';
      await assetAssuranceClient.decideDocumentLink(
        this.portfolioId,
        link.id,
        {
          decision,
          review_note: translate(`assetAssurance.review.${note}`),
          expected_version: link.version
        },
        operationKey(`review-link-${decision}`)
      );
      return { link: { ...link, version: link.version + 1 }, decision };
    });

  load = async () => {
    this.#loading?.abort();
    const { signal } = (this.#loading = new AbortController());
    const { portfolioId } = this;
    try {
      const [links, proposals, values] = await Promise.all([
        assetAssuranceClient.documentLinks(portfolioId, { state: 'proposed', limit: 100, signal }),
        assetAssuranceClient.entityProposals(portfolioId, { signal }),
        assetAssuranceClient
          .reviewValues(portfolioId, { limit: mostValues, signal })
          .catch((error: unknown) => {
            if (isCancelled(error)) throw error;
          })
      ]);
      if (signal.aborted) return;
      this.lacksValues = !values;
      const { counts } = proposals;
      this.waiting = counts.document_links + counts.entity_proposals + counts.field_claims;
      const loaded = [
        ...(values?.items ?? []).map((value): QueueItem => {
          const field = fieldOfValue(value);
          return { kind: 'value', id: field.id, group: field.entityId, heading: field.entityName, field };
        }),
        // Whoever may not see a paper can't say what it is about.
        ...links.items
          .filter((link) => link.document_title)
          .map((link): QueueItem => {
            const heading = translate('assetAssurance.review.links');
            return { kind: 'link', id: link.id, group: 'links', heading, link };
          }),
        ...proposals.items.map((proposal): QueueItem => {
          const heading = translate('assetAssurance.review.places');
          return { kind: 'place', id: proposal.id, group: 'places', heading, proposal };
        })
      ];
      this.#waiting = new Set(loaded.map(({ id }) => id));
      this.items = mergeQueue(this.items, loaded, this.#currentId);
      this.error = '';
      if (!this.current) this.open(this.items.find(({ isDone }) => !isDone)?.id);
    } catch (error) {
      if (!signal.aborted && !isCancelled(error)) this.error = translate(mapAssetAssuranceError(error));
    } finally {
      if (!signal.aborted) this.isLoading = false;
    }
  };

  stop() {
    this.#loading?.abort();
  }
}
