import type { Component } from 'svelte';

/** What the shell gives to the head of every page, so that no page needs to know the features behind it. */
class HeadParts {
  /** Loads the search through everything, which goes on with what was typed meanwhile. Without it, there is none. */
  loadSearch = $state.raw<() => Promise<Component<{ typed: string }>>>();
  isSearching = $state(false);
  /** The buttons that open the panels beside the page. */
  sidePanelActions = $state.raw<Component>();

  openSearch = () => (this.isSearching = Boolean(this.loadSearch));
  closeSearch = () => (this.isSearching = false);
}

export const headParts = new HeadParts();
