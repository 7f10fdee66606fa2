import { createRequestScope } from '#core/request-scope.ts';
import type { ListPage } from './session-pages.ts';

/** A list that grows page by page at its end. */
export class PagedList<Entry> {
  entries = $state.raw<Entry[]>();
  loadingMore = $state(false);
  #last = $state.raw({ page: 0, total_pages: 0 });
  readonly hasMore = $derived(this.#last.page < this.#last.total_pages);
  readonly #fetch: (page: number, signal?: AbortSignal) => Promise<ListPage<Entry>>;
  readonly #idOf: (entry: Entry) => string;
  readonly #requests = createRequestScope();

  constructor(
    fetch: (page: number, signal?: AbortSignal) => Promise<ListPage<Entry>>,
    idOf: (entry: Entry) => string
  ) {
    this.#fetch = fetch;
    this.#idOf = idOf;
  }

  load = async (signal?: AbortSignal) => {
    const { isCurrent } = this.#requests.begin();
    const first = await this.#fetch(1, signal);
    // What was ended since then would come back.
    if (!isCurrent()) return;
    this.#last = first;
    this.entries = first.entries;
  };

  async loadMore() {
    if (this.loadingMore) return;
    this.loadingMore = true;
    try {
      const next = await this.#fetch(this.#last.page + 1);
      this.#last = next;
      // What has come in meanwhile pushes known entries onto the next page.
      const known = new Set(this.entries?.map(this.#idOf));
      this.entries = [
        ...(this.entries ?? []),
        ...next.entries.filter((entry) => !known.has(this.#idOf(entry)))
      ];
    } finally {
      this.loadingMore = false;
    }
  }
}
