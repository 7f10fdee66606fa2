import { createSubscriber } from 'svelte/reactivity';
import { countPages, pageRange } from '../pagination.ts';
import { cellOf, cellText, sortKeyOf } from './cells.ts';
import { foldLetters } from '#domain/search-text.ts';

export type TableSort = { column: string; direction: 'asc' | 'desc' };
export type SortValue = string | number;

/**
 * The rows of a table, with what the user made of them: found, filtered, sorted, on pages.
 * A template that reads from it changes along with it.
 */
export class RowHandler<Row extends object> {
  #rows: Row[] = [];
  #columns: string[] = [];
  #searchText = '';
  #filter?: (row: Row) => boolean;
  #sort?: TableSort;
  #sortValue?: (row: Row) => SortValue;
  #page = 1;
  #rowsPerPage = 25;

  // Kept between key presses, so that typing neither sorts nor reads the cells again.
  #sortedRows?: Row[];
  #foundRows?: Row[];
  #texts = new Map<Row, string>();

  readonly #compareTexts: (a: string, b: string) => number;
  readonly #listeners = new Set<() => void>();
  readonly #watch = createSubscriber((update) => this.onchange(update));

  constructor(locale: string) {
    this.#compareTexts = new Intl.Collator(locale, { numeric: true }).compare;
  }

  /** Hears of every change. Answers how to stop listening. */
  onchange(listener: () => void) {
    this.#listeners.add(listener);
    return () => void this.#listeners.delete(listener);
  }

  /** Takes the rows, and the columns that a search looks into. */
  setRows(rows: Row[], columns: string[]) {
    this.#rows = rows;
    this.#columns = columns;
    this.#texts.clear();
    this.#sortedRows = undefined;
    this.#foundRows = undefined;
    this.#announce();
  }

  /** The rows of the shown page. */
  get rows() {
    this.#watch();
    const end = this.page * this.#rowsPerPage;
    return this.#found().slice(end - this.#rowsPerPage, end);
  }

  /** The rows of all pages, in their order. */
  get found() {
    this.#watch();
    return this.#found();
  }

  get searchText() {
    this.#watch();
    return this.#searchText;
  }

  /** Reads the cells before the first key is pressed, so that the first letter is answered as fast as the others. */
  prepareSearch() {
    for (const row of this.#rows) this.#textOf(row);
  }

  search(text: string) {
    this.#searchText = text;
    this.#rearrange();
  }

  filter(passes: ((row: Row) => boolean) | undefined) {
    this.#filter = passes;
    this.#rearrange();
  }

  get sort() {
    this.#watch();
    return this.#sort;
  }

  /** All rows, in the order in which they came. */
  startOver() {
    this.#searchText = '';
    this.#filter = this.#sort = this.#sortValue = this.#sortedRows = undefined;
    this.#rearrange();
  }

  /** Sorts by a column's text, or by a value that is made from the row. */
  sortBy(sort: TableSort, value = (row: Row): SortValue => sortKeyOf(cellOf(row, sort.column))) {
    this.#sort = sort;
    this.#sortValue = value;
    this.#sortedRows = undefined;
    this.#rearrange();
  }

  /** Never beyond the last page, which may have gone together with its last row. */
  get page() {
    this.#watch();
    return Math.min(this.#page, this.pageCount);
  }

  get pageCount() {
    return countPages(this.#found().length, this.#rowsPerPage);
  }

  setPage(target: number | 'previous' | 'next') {
    const page = target === 'previous' ? this.page - 1 : target === 'next' ? this.page + 1 : target;
    if (page < 1 || page > this.pageCount || page === this.page) return;
    this.#page = page;
    this.#announce();
  }

  /** Puts back how the user left the list, before its rows have come. */
  restore(view: { search: string; page: number; rowsPerPage: number }) {
    this.#searchText = view.search;
    this.#rowsPerPage = view.rowsPerPage;
    this.#foundRows = undefined;
    this.#page = view.page;
    this.#announce();
  }

  get rowsPerPage() {
    this.#watch();
    return this.#rowsPerPage;
  }

  set rowsPerPage(count: number) {
    this.#rowsPerPage = count;
    this.#page = 1;
    this.#announce();
  }

  get rowCount() {
    this.#watch();
    const total = this.#found().length;
    const { from: start, to: end } = pageRange(this.page, this.#rowsPerPage, total);
    return { start, end, total };
  }

  #sorted() {
    const sort = this.#sort;
    const valueOf = this.#sortValue;
    if (!sort || !valueOf) return this.#rows;
    if (this.#sortedRows) return this.#sortedRows;
    const sign = sort.direction === 'asc' ? 1 : -1;
    const entries = this.#rows.map((row) => ({ row, value: valueOf(row) }));
    entries.sort((a, b) => sign * this.#compare(a.value, b.value));
    return (this.#sortedRows = entries.map((entry) => entry.row));
  }

  #compare(a: SortValue, b: SortValue) {
    if (typeof a === 'string' && typeof b === 'string') return this.#compareTexts(a, b);
    return a < b ? -1 : a > b ? 1 : 0;
  }

  #found() {
    if (this.#foundRows) return this.#foundRows;
    const words = foldLetters(this.#searchText).split(/\s+/).filter(Boolean);
    const filter = this.#filter;
    let rows = this.#sorted();
    if (filter) rows = rows.filter(filter);
    if (words.length > 0) {
      rows = rows.filter((row) => {
        const text = this.#textOf(row);
        return words.every((word) => text.includes(word));
      });
    }
    return (this.#foundRows = rows);
  }

  #textOf(row: Row) {
    let text = this.#texts.get(row);
    if (text === undefined) {
      text = foldLetters(this.#columns.map((column) => cellText(cellOf(row, column))).join('\n'));
      this.#texts.set(row, text);
    }
    return text;
  }

  #rearrange() {
    this.#foundRows = undefined;
    this.#page = 1;
    this.#announce();
  }

  #announce() {
    for (const listener of this.#listeners) listener();
  }
}
