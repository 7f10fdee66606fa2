import { changePreferences, getPreferences, type AccountPreferences } from '#contract/user.ts';
import { apiClient } from './http.ts';

/** How the user likes the workspace; kept with the account, so that every device looks the same. */
class Preferences {
  current = $state.raw<AccountPreferences | null>(null);
  /** As the service last told; `current` may be ahead of it. */
  #saved: AccountPreferences | null = null;
  #lastChange = 0;
  #sent: Promise<unknown> = Promise.resolve();

  async load(signal?: AbortSignal) {
    const change = this.#lastChange;
    this.#accept(await apiClient.call(getPreferences, { signal }), change);
  }

  /** Shows the wish at once, and sends one after the other: a slow one must not run over the next. */
  async change(changes: Partial<AccountPreferences>) {
    const change = (this.#lastChange += 1);
    if (this.current) this.current = { ...this.current, ...changes };
    const answer = this.#sent.then(() => apiClient.call(changePreferences, { body: changes }));
    this.#sent = answer.catch(() => {});
    try {
      this.#accept(await answer, change);
    } catch (error) {
      if (change === this.#lastChange) this.current = this.#saved;
      throw error;
    }
  }

  /** What was wished since the service was asked stays as shown. */
  #accept(saved: AccountPreferences, change: number) {
    this.#saved = saved;
    if (change === this.#lastChange || !this.current) this.current = saved;
  }
}

export const preferences = new Preferences();
