import { failureText, reportFailure, type FailureTexts } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';
import type { TableNotice } from './NoticeRows.svelte';

export type ListPart<Row, Mark> = {
  rows: Row[];
  /** Where the next part begins; null at the end of the list. */
  next: Mark | null;
  /** How many there are altogether, where the service counts them. */
  total?: number;
};

type Declaration<Row, Mark> = {
  /** Asks for one part: the first one, or the one that begins at a mark. */
  load: (from: Mark | undefined, signal: AbortSignal) => Promise<ListPart<Row, Mark>>;
  failures?: FailureTexts;
};

/**
 * A list without page numbers, which grows by "load more". Rows that moved into the next part meanwhile aren't shown
 * twice, and no late answer replaces a newer one:
 *
 *     const versions = new GrowingList({ load: (from, signal) => … });
 *     <DataTable {...versions.table} header={…}>
 *       {#snippet pager()}<MoreRows list={versions} />{/snippet}
 *     </DataTable>
 */
export class GrowingList<Row extends { id: string | number }, Mark = string> {
  rows = $state.raw<Row[]>([]);
  total = $state<number>();
  /** True until the first answer; a reload keeps the old rows. */
  isLoading = $state(true);
  /** The rows may answer an earlier question; what was asked last is on its way. */
  isOutdated = $state(false);
  isLoadingMore = $state(false);
  /** Why the part that was asked for last didn't come. */
  failure = $state<string>();

  readonly #declaration: Declaration<Row, Mark>;
  #next = $state.raw<Mark | null>(null);
  #running?: AbortController;

  constructor(declaration: Declaration<Row, Mark>) {
    this.#declaration = declaration;
  }

  /** What a data table needs to show the list. */
  get table() {
    const error: TableNotice | undefined =
      this.failure && this.rows.length === 0
        ? {
            title: translate('tables.notLoaded'),
            text: this.failure,
            action: { label: translate('common.tryAgain'), onclick: () => void this.load() }
          }
        : undefined;
    return {
      serverSide: true,
      data: this.rows,
      isLoading: this.isLoading,
      isOutdated: this.isOutdated,
      error,
      serverTotalItems: this.total ?? this.rows.length
    };
  }

  get hasMore() {
    return this.#next !== null;
  }

  /** Loads the list from its start. `quietly`: nobody has asked for it, so what is shown simply stays when it fails. */
  async load({ quietly = false } = {}) {
    // What the user waits for stays his question, whoever asks it anew meanwhile.
    const isAwaited = !quietly || this.isOutdated;
    const signal = this.#begin();
    this.isOutdated = isAwaited;
    try {
      const part = await this.#declaration.load(undefined, signal);
      if (signal.aborted) return;
      this.rows = part.rows;
      this.#take(part);
    } catch (error) {
      if (signal.aborted) return;
      if (this.rows.length === 0) this.#fail(error);
      else if (isAwaited) reportFailure(error, this.#declaration.failures);
    }
    this.isLoading = false;
    this.isOutdated = false;
  }

  async loadMore() {
    const from = this.#next;
    // The next part of an earlier question would end the load of what was asked since.
    if (from === null || this.isLoadingMore || this.isOutdated) return;
    const signal = this.#begin();
    this.isLoadingMore = true;
    try {
      const part = await this.#declaration.load(from, signal);
      if (signal.aborted) return;
      const known = new Set(this.rows.map(({ id }) => id));
      this.rows = [...this.rows, ...part.rows.filter(({ id }) => !known.has(id))];
      this.#take(part);
    } catch (error) {
      if (signal.aborted) return;
      this.#fail(error);
    }
    this.isLoadingMore = false;
  }

  /** The page was left: nothing that is still on its way matters. */
  stop() {
    this.#running?.abort();
    this.isOutdated = false;
  }

  #begin() {
    this.stop();
    this.#running = new AbortController();
    this.isLoadingMore = false;
    this.failure = undefined;
    return this.#running.signal;
  }

  #take({ next, total }: ListPart<Row, Mark>) {
    this.#next = next;
    this.total = total;
  }

  #fail(error: unknown) {
    this.failure = failureText(error, this.#declaration.failures);
  }
}
