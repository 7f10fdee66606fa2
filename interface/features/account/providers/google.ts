import { loadScriptOnce } from './load-script.ts';

type Moment = {
  isDismissedMoment: () => boolean;
  getDismissedReason: () => string;
  isNotDisplayed: () => boolean;
  isSkippedMoment: () => boolean;
};
type GoogleIdentity = {
  initialize: (options: {
    client_id: string;
    callback: (answer: { credential?: string }) => void;
    ux_mode: 'popup';
    auto_select: boolean;
    use_fedcm_for_prompt: boolean;
  }) => void;
  prompt: (report: (moment: Moment) => void) => void;
};
declare global {
  interface Window {
    google?: { accounts?: { id?: GoogleIdentity } };
  }
}

const clientId = () => String(import.meta.env.VITE_GOOGLE_CLIENT_ID ?? '');

async function loadGoogleIdentity() {
  if (!clientId()) throw new Error('Google OAuth is not configured (VITE_GOOGLE_CLIENT_ID)');
  await loadScriptOnce('https://accounts.google.com/gsi/client');
  const identity = window.google?.accounts?.id;
  if (!identity) throw new Error('The Google SDK loaded, but its identity interface is missing.');
  return identity;
}

/** Lets the user choose a Google account; answers the token that Google signs for it. */
export async function requestGoogleCredential() {
  const identity = await loadGoogleIdentity();
  return new Promise<string>((resolve, reject) => {
    identity.initialize({
      client_id: clientId(),
      callback: ({ credential }) =>
        credential ? resolve(credential) : reject(new Error('Google sign-in returned no credential.')),
      ux_mode: 'popup',
      auto_select: false,
      use_fedcm_for_prompt: false
    });
    identity.prompt((moment) => {
      if (moment.isDismissedMoment()) {
        if (moment.getDismissedReason() !== 'credential_returned') reject(new Error('GOOGLE_CANCELLED'));
      } else if (moment.isNotDisplayed() || moment.isSkippedMoment()) {
        // Google tells nobody but us that it shows nothing; the user would wait for ever.
        reject(new Error('Google has not shown its sign-in.'));
      }
    });
  });
}
