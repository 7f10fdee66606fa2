import { changePreferences, getPreferences, type AccountPreferences } from '#contract/user.ts';
import { apiClient } from './http.ts';

/** How the user likes the workspace; kept with the account, so that every device looks the same. */
class Preferences {
  current = $state.raw<AccountPreferences | null>(null);

  async load(signal?: AbortSignal) {
    this.current = await apiClient.call(getPreferences, { signal });
  }

  async change(changes: Partial<AccountPreferences>) {
    this.current = await apiClient.call(changePreferences, { body: changes });
  }
}

export const preferences = new Preferences();
