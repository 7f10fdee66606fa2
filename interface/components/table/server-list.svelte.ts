import { untrack } from 'svelte';
import { buildErrorDiagnostics } from '#core/diagnostics.ts';
import { failureText, reportFailure, type FailureTexts } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';
import { Selection } from '#core/selection.svelte.ts';
import { countPages } from '../pagination.ts';
import type { RowId } from './cells.ts';
import { recallList, rememberList } from './list-memory.ts';
import type { TableNotice } from './NoticeRows.svelte';
import type { TableSort } from './row-handler.ts';

export type ListQuery = { page: number; perPage: number; search: string; sort?: TableSort };
export type ListAnswer<Row> = { rows: Row[]; total: number };

type Declaration<Row, Filters> = {
  /** Under this name the window remembers how the user left the list. */
  name?: string;
  /** Asks the service for one page. */
  load(query: ListQuery & { filters: Filters }, signal: AbortSignal): Promise<ListAnswer<Row>>;
  start?: Partial<ListQuery>;
  /** For lists that have filters: how these stand as long as nobody has chosen any. */
  noFilters?: Filters;
  /** The columns by which the service puts the list in order; the others have no arrow. */
  sorts?: readonly string[];
  failures?: FailureTexts;
};

/**
 * A list that the service searches, filters, sorts and cuts into pages. It knows what each change means for the page
 * number and lets no late answer replace a newer one:
 *
 *     const invoices = new ServerList({ load: (query, signal) => … });
 *     <DataTable {...invoices.table} header={…} />
 */
export class ServerList<Row extends object, Filters = undefined> {
  rows = $state.raw<Row[]>([]);
  total = $state(0);
  /** What the shown rows are the answer to. */
  query = $state.raw() as ListQuery & { filters: Filters };
  /** What stands in the search field; the list follows once the typing pauses. */
  searchText = $state('');
  /** As the list's controls show them. */
  filters = $state.raw() as Filters;
  /** What the user has ticked, on all pages. */
  readonly selection = new Selection<RowId, Omit<ListQuery, 'page' | 'perPage'> & { filters: Filters }>();
  /** The list stands as the user left it, whatever its address asked for at first. */
  isRecalled = false;
  /** True until the first answer; a reload keeps the old rows. */
  isLoading = $state(true);
  /** The rows answer an earlier question; what was asked last is on its way. */
  isOutdated = $state(false);
  /** The last answer didn't come: rows that are there are older than what was asked for. */
  hasFailed = $state(false);
  #error = $state.raw<TableNotice>();

  readonly #declaration: Declaration<Row, Filters>;
  readonly #noFilters: Filters;
  #asked: ListQuery;
  #running?: AbortController;

  constructor(declaration: Declaration<Row, Filters>) {
    this.#declaration = declaration;
    this.filters = this.#noFilters = declaration.noFilters as Filters;
    this.query = { page: 1, perPage: 25, search: '', ...declaration.start, filters: this.filters };
    // Whoever derives a list must not get a new one when the navigation to its page ends.
    untrack(() => this.#recall());
    this.#asked = this.query;
  }

  /** What a data table needs to show the list and to pass on what the user asks of it. */
  get table() {
    return {
      serverSide: true,
      data: this.rows,
      isLoading: this.isLoading,
      isOutdated: this.isOutdated,
      error: this.#error,
      serverTotalItems: this.total,
      serverPage: this.query.page,
      serverPerPage: this.query.perPage,
      serverSort: this.query.sort,
      sortable: this.#declaration.sorts ?? [],
      serverSearch: this.query.search,
      onserversearch: (search: string) => this.restart({ search }),
      onserversort: (sort: TableSort) => this.restart({ sort }),
      onserverperpagechange: (perPage: number) => this.restart({ perPage }),
      onpagechange: (page: number) => this.load({ page })
    };
  }

  /** Ticks all that is found, on pages too that nobody has seen. */
  selectAllFound = () => {
    const { search, sort, filters } = this.query;
    this.selection.selectSearch({ search, sort, filters }, this.total);
  };

  /** Whether the list may have more rows than those that were found. */
  get isNarrowed() {
    return this.query.search !== '' || JSON.stringify(this.filters) !== JSON.stringify(this.#noFilters);
  }

  narrow(change: Partial<Filters>) {
    this.filters = { ...this.filters, ...change };
    return this.restart();
  }

  /** Forgets the search and all filters but those given here. */
  reset({ search = '', filters = this.#noFilters }: { search?: string; filters?: Filters } = {}) {
    this.searchText = search;
    this.filters = filters;
    return this.restart({ search });
  }

  /** For whatever changes which rows belong to the list: what was on page 5 is gone. */
  restart(change: Partial<ListQuery> = {}) {
    return this.load({ ...change, page: 1 });
  }

  /** Looks for changes, without a word when that fails. What the user has asked for goes first. */
  async refresh() {
    if (!this.#running) await this.load({}, { isQuiet: true });
  }

  /** Loads the page again, or another one. */
  async load(change: Partial<ListQuery> = {}, { isQuiet = false } = {}): Promise<void> {
    this.#running?.abort();
    const { signal } = (this.#running = new AbortController());
    this.hasFailed &&= isQuiet;
    const asked = { ...this.#asked, ...change, filters: this.filters };
    this.#asked = asked;
    this.isOutdated = JSON.stringify(asked) !== JSON.stringify(this.query);
    try {
      const answer = await this.#declaration.load(asked, signal);
      if (signal.aborted) return;
      const lastPage = countPages(answer.total, asked.perPage);
      // The last row of the last page was deleted.
      if (asked.page > lastPage) return await this.load({ page: lastPage });
      if (this.selection.isWholeSearch && !findsTheSame(asked, this.query)) this.selection.clear();
      this.rows = answer.rows;
      this.total = answer.total;
      this.query = asked;
      if (this.#declaration.name) rememberList(this.#declaration.name, asked);
      this.#error = undefined;
      this.hasFailed = false;
    } catch (error) {
      if (signal.aborted || isQuiet) return;
      this.hasFailed = true;
      this.#asked = { ...asked, page: this.query.page };
      if (this.rows.length > 0) {
        // The old rows stay, and the filters must not say otherwise.
        this.filters = this.query.filters;
        reportFailure(error, this.#declaration.failures);
      } else this.#error = this.#describe(error);
    } finally {
      if (this.#running?.signal === signal) {
        this.#running = undefined;
        this.isOutdated = false;
      }
    }
    this.isLoading = false;
  }

  /** The page was left: nothing that is still on its way matters. */
  stop() {
    this.#running?.abort();
  }

  #recall() {
    const { name } = this.#declaration;
    const left = name && (recallList(name) as Partial<typeof this.query> | undefined);
    if (!left) return;
    this.isRecalled = true;
    const filters = this.#noFilters && { ...this.#noFilters, ...left.filters };
    this.query = { ...this.query, ...left, filters };
    this.filters = filters;
    this.searchText = this.query.search;
  }

  #describe(error: unknown): TableNotice {
    const reference = buildErrorDiagnostics(error).requestId;
    const why = failureText(error, this.#declaration.failures);
    return {
      title: translate('tables.notLoaded'),
      text: reference ? `${why} ${translate('errors.supportReference')}: ${reference}` : why,
      action: { label: translate('common.tryAgain'), onclick: () => this.load() }
    };
  }
}

const findsTheSame = (one: ListQuery & { filters: unknown }, other: ListQuery & { filters: unknown }) =>
  one.search === other.search && JSON.stringify(one.filters) === JSON.stringify(other.filters);
