import { changePreferences, getPreferences, type AccountPreferences } from '#contract/user.ts';
import { apiClient } from './http.ts';

/** How the user likes the workspace; kept with the account, so that every device looks the same. */
class Preferences {
  current = $state.raw<AccountPreferences | null>(null);
  #lastChange = 0;
  #sent: Promise<unknown> = Promise.resolve();

  async load(signal?: AbortSignal) {
    this.current = await apiClient.call(getPreferences, { signal });
  }

  /** Shows the wish at once, and sends one after the other: a slow one must not run over the next. */
  async change(changes: Partial<AccountPreferences>) {
    const before = this.current;
    const change = (this.#lastChange += 1);
    if (before) this.current = { ...before, ...changes };
    const answer = this.#sent.then(() => apiClient.call(changePreferences, { body: changes }));
    this.#sent = answer.catch(() => {});
    try {
      const saved = await answer;
      if (change === this.#lastChange || !before) this.current = saved;
    } catch (error) {
      if (change === this.#lastChange) this.current = before;
      throw error;
    }
  }
}

export const preferences = new Preferences();
