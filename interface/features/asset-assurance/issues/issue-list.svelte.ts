import { SvelteSet } from 'svelte/reactivity';
import type { issueViews, PortfolioIssue } from '#contract/assurance-issues.ts';
import { isCancelled } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';
import { assetAssuranceClient } from '../client.ts';
import { mapIssueQueueError } from './failures.ts';
import { isUrgent } from './words.ts';

export type IssueView = (typeof issueViews)[number];
type Place = { view: IssueView; entityId: string };

/** So many stand at once; the others follow in larger parts. */
const firstPart = 200;
const nextParts = 500;

/** The tasks of one view, and what the user narrows them to. */
export class IssueList {
  readonly #portfolioId: string;
  issues = $state.raw<PortfolioIssue[]>([]);
  counts = $state.raw<{ open: number; deadlines: number; completed: number }>();
  /** Without requirements nothing can be missing, and an empty list says little. */
  hasRequirements = $state(true);
  isLoading = $state(true);
  error = $state('');
  /** More are on their way, or didn't come. */
  isPartial = $state(false);

  onlyUrgent = $state(false);
  onlyBlockers = $state(false);
  onlyMine = $state(false);
  readonly hiddenTypes = new SvelteSet<string>();

  #shown = '';

  constructor(portfolioId: string) {
    this.#portfolioId = portfolioId;
  }

  readonly urgent = $derived(this.issues.filter(isUrgent));
  readonly blockers = $derived(this.issues.filter((issue) => issue.is_blocking));

  narrow(currentUserId: string) {
    return this.issues.filter(
      (issue) =>
        (!this.onlyUrgent || isUrgent(issue)) &&
        (!this.onlyBlockers || issue.is_blocking) &&
        (!this.onlyMine || issue.owner_id === currentUserId) &&
        !this.hiddenTypes.has(issue.issue_type)
    );
  }

  get isNarrowed() {
    return this.onlyUrgent || this.onlyBlockers || this.onlyMine || this.hiddenTypes.size > 0;
  }

  clearFilters = () => {
    this.onlyUrgent = this.onlyBlockers = this.onlyMine = false;
    this.hiddenTypes.clear();
  };

  /** The same place again keeps its rows until the new ones are there. */
  async load(place: Place, signal: AbortSignal) {
    const subject = `${place.view}:${place.entityId}`;
    const isAgain = subject === this.#shown;
    if (!isAgain) {
      this.issues = [];
      this.isLoading = true;
    }
    this.error = '';
    const found = new Map<string, PortfolioIssue>();
    try {
      for (let cursor = '', isFirst = true; isFirst || cursor; isFirst = false) {
        const { items, next_cursor: next, counts, ...more } = await this.#ask(place, cursor, signal);
        if (signal.aborted) return;
        for (const issue of items) found.set(issue.id, issue);
        cursor = next;
        this.counts = counts;
        this.hasRequirements = more.has_requirements;
        this.isPartial = Boolean(next);
        // Thousands are drawn twice, and not with each part.
        if (!next || (isFirst && !isAgain)) this.issues = [...found.values()];
        this.#shown = subject;
        this.isLoading = false;
      }
    } catch (error) {
      if (signal.aborted || isCancelled(error)) return;
      this.isLoading = false;
      // What has come is of use, and says that it isn't all.
      if (found.size > this.issues.length) this.issues = [...found.values()];
      if (this.issues.length > 0) this.isPartial = true;
      else this.error = translate(mapIssueQueueError(error));
    }
  }

  #ask({ view, entityId }: Place, cursor: string, signal: AbortSignal) {
    return assetAssuranceClient.dailyIssues(this.#portfolioId, {
      view,
      entity_id: entityId || undefined,
      cursor: cursor || undefined,
      limit: cursor ? nextParts : firstPart,
      signal
    });
  }

  /** After a change of one: its row follows at once, before the list is loaded again. */
  replace = (issue: PortfolioIssue) => {
    this.issues = this.issues.map((known) => (known.id === issue.id ? issue : known));
  };
}
