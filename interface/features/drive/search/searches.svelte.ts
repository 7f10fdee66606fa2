import { askDrive, searchDrive, type AiSearchHit, type DriveSearchHit } from '#contract/drive-search.ts';
import { failureText, isCancelled, statusOf } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { pause } from '../store/upload-retry.ts';
import { filterChips, type AiFilterChip } from './filter-chips.ts';

/** Fewer letters are in nearly every document. */
export const shortestText = 2;
const typingPause = 200;
/** A failure is said where the hits would be; a dialog about it would take the field from who types. */
const inPlace = { skipErrorReportPrompt: true };

type Parsed = { filter: string; sort: string; words: string };

/** At most one request is on its way, and only its answer counts. */
abstract class Search<Hit> {
  results = $state.raw<Hit[]>([]);
  total = $state(0);
  loading = $state(false);
  /** Why there is nothing to see; empty while nothing went wrong. */
  error = $state('');
  /** The hit that Enter opens; -1 for none. */
  highlighted = $state(-1);
  #request = new AbortController();

  /** Up from the first hit none is chosen, so that Enter goes by the text again. */
  move(by: 1 | -1) {
    this.highlighted = Math.min(Math.max(this.highlighted + by, -1), this.results.length - 1);
  }

  protected async ask(work: (signal: AbortSignal) => Promise<{ results: Hit[]; total: number } | undefined>) {
    this.stop();
    const { signal } = (this.#request = new AbortController());
    this.loading = true;
    this.error = '';
    // Enter right after typing must not open a hit of the former text.
    this.highlighted = -1;
    try {
      const answer = await work(signal);
      if (!signal.aborted && answer) this.show(answer);
    } catch (error) {
      if (signal.aborted || isCancelled(error)) return;
      this.show({ results: [], total: 0 });
      this.error = this.explain(error);
    } finally {
      if (!signal.aborted) this.loading = false;
    }
  }

  protected show({ results, total }: { results: Hit[]; total: number }) {
    this.results = results;
    this.total = total;
    this.highlighted = -1;
  }

  protected abstract explain(error: unknown): string;

  stop() {
    this.#request.abort();
    this.loading = false;
  }
}

/** What the user types is looked for in names and texts. */
export class DocumentSearch extends Search<DriveSearchHit> {
  mode = $state<'' | 'content' | 'names'>('');
  /** The text to which the hits belong. */
  answered = $state('');

  async find(text: string) {
    if (text.length < shortestText) {
      this.stop();
      this.show({ results: [], total: 0 });
      this.error = this.answered = '';
      return;
    }
    await this.ask(async (signal) => {
      await pause(typingPause, signal);
      if (signal.aborted) return;
      const answer = await apiClient.call(searchDrive, {
        query: { q: text, limit: 6 },
        signal,
        ...inPlace
      });
      this.mode = answer.mode;
      this.answered = text;
      return answer;
    });
  }

  protected explain(error: unknown) {
    return `${translate('globalSearch.failed')} ${failureText(error)}`;
  }
}

/** A question in the user's own words. The service says how it was understood. */
export class AiSearch extends Search<AiSearchHit> {
  query = $state('');
  searched = $state(false);
  loosened = $state.raw<string[]>([]);
  sort = $state('');
  chips = $state.raw<AiFilterChip[]>([]);

  async search(text = this.query) {
    const query = text.trim();
    if (!query) return;
    this.query = query;
    this.searched = true;
    this.#understand();
    this.show({ results: [], total: 0 });
    await this.ask(async (signal) => {
      const answer = await apiClient.call(askDrive, { body: { query }, signal, ...inPlace });
      if (!signal.aborted) this.#understand(answer.parsed, answer.loosened);
      return answer;
    });
  }

  #understand(parsed?: Parsed, loosened: string[] = []) {
    this.chips = filterChips(parsed?.filter);
    this.sort = parsed?.sort ?? '';
    this.loosened = loosened;
  }

  protected explain(error: unknown) {
    return statusOf(error) === 403 ? translate('globalSearch.aiNotAvailable') : failureText(error);
  }
}
