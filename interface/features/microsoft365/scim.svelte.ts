import {
  createScimToken,
  getScimSettings,
  saveScimSettings,
  scimPath,
  type ScimSettings
} from '#contract/microsoft365.ts';
import { confirmDialog } from '#core/confirm.svelte.ts';
import { getApiBase } from '#core/config.ts';
import { reportFailedDeed } from '#core/failures.ts';
import { apiClient, publicApiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { microsoftFailures } from './failures.ts';

/** As the directory must be told it. */
export const scimAddress = () => new URL(getApiBase() + scimPath, location.origin).href;

/** The door by which the company's directory brings people and takes them away. */
export class Scim {
  /** Missing until the first answer. */
  settings = $state.raw<ScimSettings>();
  /** The newest one, for as long as the page is open: nobody gets to see it again. */
  token = $state('');
  isBusy = $state(false);
  test = $state<'idle' | 'testing' | 'success' | 'ready' | 'error'>('idle');
  readonly canTest = $derived(Boolean(this.settings?.configured && this.settings.enabled));

  load = async (signal?: AbortSignal) => {
    this.#merge((await apiClient.call(getScimSettings, { signal })).settings);
  };

  #merge(settings: ScimSettings) {
    this.settings = { ...this.settings, ...settings };
  }

  createToken = async () => {
    if (this.isBusy) return;
    const isAgreed =
      !this.settings?.configured ||
      (await confirmDialog({
        title: translate('microsoft365.renewQuestion'),
        message: translate('microsoft365.renewText'),
        confirmText: translate('microsoft365.renewToken')
      }));
    if (isAgreed) await this.#change('microsoft365.tokenError', this.#renew);
  };

  #renew = async () => {
    const { settings, token } = await apiClient.call(createScimToken);
    this.token = token;
    reportSuccess('microsoft365.tokenCreated');
    return settings;
  };

  turn = (enabled: boolean) =>
    this.#change(
      'microsoft365.provisioningSaveError',
      async () => (await apiClient.call(saveScimSettings, { body: { enabled } })).settings
    );

  async #change(
    failed: 'microsoft365.tokenError' | 'microsoft365.provisioningSaveError',
    change: () => Promise<ScimSettings>
  ) {
    if (this.isBusy) return;
    this.isBusy = true;
    try {
      this.#merge(await change());
      this.test = 'idle';
    } catch (error) {
      reportFailedDeed(failed, error, microsoftFailures);
    } finally {
      this.isBusy = false;
    }
  }

  runTest = async () => {
    if (!this.canTest || this.test === 'testing') return;
    this.test = 'testing';
    const { token } = this;
    try {
      if (token) {
        // As the directory does it: with the token alone, and without the user's session.
        await publicApiClient.get(`${scimPath}/ServiceProviderConfig`, {
          headers: { Authorization: `Bearer ${token}` },
          withCredentials: false
        });
        this.#end('success');
      } else {
        await this.load();
        this.#end(this.canTest ? 'ready' : 'error');
      }
    } catch {
      this.#end('error');
    }
  };

  /** What has changed meanwhile has begun a new one. */
  #end(outcome: 'success' | 'ready' | 'error') {
    if (this.test === 'testing') this.test = outcome;
  }
}
