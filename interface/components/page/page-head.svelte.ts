import { getContext, setContext, type Snippet } from 'svelte';

const key = Symbol('page head');

/** The head of a company page, where what lies in the page can place its actions. */
class PageHead {
  actions = $state.raw<Snippet>();
}

export const offerPageHead = () => setContext(key, new PageHead());
export const pageHead = () => getContext<PageHead>(key);
