import { getContext, setContext, type Snippet } from 'svelte';

const key = Symbol('page head');

/** The head of a company page, where what lies in the page can place its actions. */
class PageHead {
  actions = $state.raw<Snippet>();
  /** The same, since an effect that ends still sees the state from before. */
  #placed: Snippet | undefined;

  /** Answers what takes them away again, unless the next view has placed its own meanwhile. */
  place(actions: Snippet) {
    this.actions = this.#placed = actions;
    return () => {
      if (this.#placed === actions) this.actions = this.#placed = undefined;
    };
  }
}

export const offerPageHead = () => setContext(key, new PageHead());
export const pageHead = () => getContext<PageHead>(key);
