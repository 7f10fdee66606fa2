import { searchEmailContacts } from '#contract/email-drafts.ts';
import { apiClient } from '#core/http.ts';
import type { Suggestions } from '../entry/suggestion-keys.ts';
import { RemoteSearch } from '../select/remote-search.svelte.ts';

/** People whom the user writes to, and those of his address books: they needn't be typed. */
export class ContactSuggestions implements Suggestions {
  highlighted = $state(-1);
  #isWanted = $state(false);
  readonly #contacts = new RemoteSearch({
    search: async (q: string, signal) => {
      const found = await apiClient.call(searchEmailContacts, { query: { q, limit: 8 }, signal });
      return found.map((contact) => ({ ...contact, id: contact.email }));
    }
  });

  get found() {
    return this.#contacts.found;
  }
  get isOpen() {
    return this.#isWanted && this.found.length > 0;
  }
  set isOpen(isOpen) {
    this.#isWanted = isOpen;
  }
  get chosen() {
    return this.isOpen ? this.found[this.highlighted] : undefined;
  }

  move = (step: number) =>
    (this.highlighted = Math.max(-1, Math.min(this.highlighted + step, this.found.length - 1)));

  close() {
    this.#isWanted = false;
    this.highlighted = -1;
  }

  /** One letter says too little. */
  async search(typed: string) {
    this.highlighted = -1;
    this.#isWanted = typed.length > 1;
    if (this.#isWanted) await this.#contacts.search(typed);
  }
}
