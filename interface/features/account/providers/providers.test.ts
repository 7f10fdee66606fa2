import { beforeEach, expect, test, vi } from 'vitest';
import { requestAppleAuthorization } from './apple.ts';
import { requestGoogleCredential } from './google.ts';

/** Whether the next outside script loads. */
let network: 'up' | 'down';

beforeEach(() => {
  network = 'up';
  vi.stubEnv('VITE_GOOGLE_CLIENT_ID', 'velmora-page');
  vi.stubEnv('VITE_APPLE_SERVICES_ID', 'velmora-page');
  vi.stubEnv('VITE_APPLE_REDIRECT_URI', 'https://velmora.example');
  vi.stubGlobal('window', globalThis);
  vi.stubGlobal('document', {
    createElement: () => ({ dataset: {}, remove: () => {} }),
    head: {
      append: (script: HTMLScriptElement) =>
        queueMicrotask(() =>
          network === 'up' ? script.onload?.(new Event('load')) : script.onerror?.(new Event('error'))
        )
    }
  });
});

/** Google's script, whose prompt ends as told. */
function stubGoogle(moment: { dismissed?: string; notDisplayed?: boolean }, credential?: string) {
  let callback = (_answer: object) => {};
  vi.stubGlobal('google', {
    accounts: {
      id: {
        initialize: (options: { callback: typeof callback }) => (callback = options.callback),
        prompt: (report: (moment: object) => void) => {
          report({
            isDismissedMoment: () => moment.dismissed !== undefined,
            getDismissedReason: () => moment.dismissed,
            isNotDisplayed: () => moment.notDisplayed ?? false,
            isSkippedMoment: () => false
          });
          if (credential) callback({ credential });
        }
      }
    }
  });
}

test('a script that could not be loaded is tried again at the next press', async () => {
  stubGoogle({ dismissed: 'credential_returned' }, 'signed by Google');
  network = 'down';
  await expect(requestGoogleCredential()).rejects.toThrow('Failed to load https://accounts.google.com/');
  network = 'up';
  expect(await requestGoogleCredential()).toBe('signed by Google');
});

test.each([
  ['the user who closes it', { dismissed: 'cancel_called' }, 'GOOGLE_CANCELLED'],
  ['a browser that shows nothing', { notDisplayed: true }, 'Google has not shown its sign-in.']
])("Google's prompt is ended by %s", async (_who, moment, message) => {
  stubGoogle(moment);
  await expect(requestGoogleCredential()).rejects.toThrow(message);
});

test('an answer of Apple counts only with the state that was sent along', async () => {
  let sent = { state: '', nonce: '' };
  const signIn = vi.fn();
  vi.stubGlobal('AppleID', { auth: { init: (options: typeof sent) => (sent = options), signIn } });

  signIn.mockImplementation(async () => ({ authorization: { id_token: 'signed', state: sent.state } }));
  expect(await requestAppleAuthorization()).toEqual({
    id_token: 'signed',
    first_name: '',
    last_name: '',
    nonce: sent.nonce
  });
  signIn.mockResolvedValue({ authorization: { id_token: 'signed', state: 'of another attempt' } });
  await expect(requestAppleAuthorization()).rejects.toThrow('Apple sign-in state validation failed.');
  signIn.mockRejectedValue({ error: 'popup_closed_by_user' });
  await expect(requestAppleAuthorization()).rejects.toThrow('APPLE_CANCELLED');
});
