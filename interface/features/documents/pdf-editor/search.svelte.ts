import type { SearchResult } from '@embedpdf/models';
import type { Viewer } from './viewer.ts';

/** The words that somebody looks for in the open PDF. */
export class Search {
  isFinding = $state(false);
  searched = $state('');
  isSearching = $state(false);
  matches = $state.raw<SearchResult[]>([]);
  currentMatch = $state(0);
  readonly #place: () => { viewer?: Viewer; page: number };

  constructor(place: () => { viewer?: Viewer; page: number }) {
    this.#place = place;
  }

  find(text: string) {
    this.endSearch();
    const { viewer, page } = this.#place();
    this.searched = text;
    if (!viewer || !text.trim()) return;
    viewer.search.startSearch();
    this.isSearching = true;
    const isCurrent = () => this.searched === text;
    viewer.search.searchAllPages(text.trim()).wait(
      ({ results }) => {
        if (!isCurrent()) return;
        this.isSearching = false;
        this.matches = results;
        const next = results.findIndex(({ pageIndex }) => pageIndex + 1 >= page);
        this.showMatch(Math.max(0, next));
      },
      () => isCurrent() && (this.isSearching = false)
    );
  }

  /** Goes round at the ends. */
  showMatch(place: number) {
    const count = this.matches.length;
    if (count === 0) return;
    this.currentMatch = (place + count) % count;
    const { pageIndex, rects } = this.matches[this.currentMatch]!;
    const { search, scroll } = this.#place().viewer!;
    search.goToResult(this.currentMatch);
    scroll.scrollToPage({
      pageNumber: pageIndex + 1,
      pageCoordinates: rects[0]?.origin,
      alignY: 40,
      behavior: 'instant'
    });
  }

  endSearch() {
    this.#place().viewer?.search.stopSearch();
    Object.assign(this, { searched: '', isSearching: false, matches: [], currentMatch: 0 });
  }
}
