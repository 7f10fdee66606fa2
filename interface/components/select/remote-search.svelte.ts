import { isCancelled } from '#core/failures.ts';
import type { Option } from './options.ts';

type Found<Item> = Item[] | { items: Item[]; hasMore: boolean };

type Declaration<Item> = {
  /** Asks the service; `known` is how many of the same text are there already, where more are wanted. */
  search(text: string, signal: AbortSignal, known: number): Promise<Found<Item>>;
  toOption?: (item: Item) => Option;
  /** Said while the last search has no answer. */
  errorText?: () => string;
};

/**
 * What a select finds in the service. It lets no late answer replace a newer one, and tells loading, failed and none
 * apart:
 *
 *     const units = new RemoteSearch({ search: (text, signal) => …, toOption: (unit) => … });
 *     <SearchableSelect {...units.select} bind:value />
 */
export class RemoteSearch<Item> {
  found = $state.raw<Item[]>([]);
  /** True until the answer to the newest text has come. */
  isSearching = $state(false);
  hasFailed = $state(false);
  isLoadingMore = $state(false);
  hasMore = $state(false);

  readonly #declaration: Declaration<Item>;
  #text = '';
  #running?: AbortController;

  constructor(declaration: Declaration<Item>) {
    this.#declaration = declaration;
  }

  /** The properties of a `SearchableSelect` that searches remotely. */
  get select() {
    const { toOption, errorText } = this.#declaration;
    return {
      remoteSearch: true,
      options: toOption ? this.found.map(toOption) : [],
      searchLoading: this.isSearching,
      loadingMore: this.isLoadingMore,
      hasMore: this.hasMore,
      remoteErrorText: this.hasFailed ? errorText?.() : undefined,
      onsearch: this.search,
      onloadmore: this.loadMore,
      onretry: this.retry
    };
  }

  search = async (text: string) => {
    this.#text = text;
    this.isSearching = true;
    this.hasFailed = false;
    await this.#ask(0);
  };

  retry = () => this.search(this.#text);

  loadMore = async () => {
    this.isLoadingMore = true;
    await this.#ask(this.found.length);
  };

  /** The page was left: nothing that is still on its way matters. */
  stop = () => this.#running?.abort();

  async #ask(known: number) {
    this.#running?.abort();
    const mine = (this.#running = new AbortController());
    try {
      const answer = await this.#declaration.search(this.#text, mine.signal, known);
      if (mine.signal.aborted) return;
      const { items, hasMore } = Array.isArray(answer) ? { items: answer, hasMore: false } : answer;
      this.found = known > 0 ? [...this.found, ...items] : items;
      this.hasMore = hasMore;
    } catch (error) {
      if (mine.signal.aborted || isCancelled(error)) return;
      this.hasFailed = true;
      if (known === 0) this.found = [];
    }
    this.isSearching = false;
    this.isLoadingMore = false;
  }
}
