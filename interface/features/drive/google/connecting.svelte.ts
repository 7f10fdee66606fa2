import { startGoogleConnection } from '#contract/drive-google.ts';
import { accessDenied, waitForConnection, type ConnectionAnswer } from '#core/connections.ts';
import { failureText, type FailureTexts } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { platformProvider } from '#platform/provider.ts';

const failures = { GOOGLE_NOT_CONFIGURED: 'googleDrive.notConfigured' } satisfies FailureTexts;

/** The way to a Google account and back: the user signs in outside, and a link brings the new connection's id. */
export class GoogleConnecting {
  connecting = $state(false);
  error = $state('');
  readonly #onconnected: (connectionId: string) => unknown;
  #stopWaiting = () => {};
  #watching?: ReturnType<typeof setInterval>;

  constructor(onconnected: (connectionId: string) => unknown) {
    this.#onconnected = onconnected;
  }

  /** For a new drive, or for one whose connection was lost. */
  start = async (workspaceId?: string) => {
    this.stop();
    this.connecting = true;
    this.error = '';
    const request_id = crypto.randomUUID();
    const state = new URLSearchParams({ oauth: 'drive', provider: 'google_drive', request_id });
    this.#stopWaiting = waitForConnection(state.toString(), this.#finish);
    try {
      const { authorization_url: address } = await apiClient.call(startGoogleConnection, {
        body: { request_id, workspace_id: workspaceId }
      });
      const popup = window.open(address, 'velmora-google-drive', 'popup,width=520,height=680');
      // The desktop application opens the system's browser instead, and has no window to show for it.
      if (popup) this.#watch(popup);
      else if (platformProvider.runtime === 'web') this.#end(translate('connections.popupBlocked'));
    } catch (error) {
      this.#end(failureText(error, failures));
    }
  };

  #finish = (answer: ConnectionAnswer) => {
    if ('code' in answer) {
      this.#end();
      void this.#onconnected(answer.code);
    } else if (answer.error === accessDenied) this.#end(translate('connections.declined'));
    else if (answer.error) this.#end(translate('connections.refused', { values: { reason: answer.error } }));
    else this.#end(translate('connections.failed'));
  };

  #end(text = '') {
    this.stop();
    this.error = text;
  }

  #watch(popup: Window) {
    clearInterval(this.#watching);
    this.#watching = setInterval(() => {
      if (!popup.closed) return;
      clearInterval(this.#watching);
      this.letTryAgain();
    }, 500);
  }

  /** Whoever comes back without an answer has perhaps closed the window; an answer is still taken. */
  letTryAgain = () => (this.connecting = false);

  stop = () => {
    this.#stopWaiting();
    clearInterval(this.#watching);
    this.connecting = false;
  };
}
