import { loadScriptOnce } from './load-script.ts';

type AppleAnswer = {
  authorization?: { id_token?: string; state?: string };
  user?: { name?: { firstName?: string; lastName?: string } };
};
type AppleAuth = { init: (options: object) => void; signIn: () => Promise<AppleAnswer> };
declare global {
  interface Window {
    AppleID?: { auth?: AppleAuth };
  }
}

const address = 'https://appleid.cdn-apple.com/appleauth/static/jsapi/appleid/1/en_US/appleid.auth.js';
const cancellations = ['popup_closed_by_user', 'user_cancelled_authorize', 'user_trigger_new_signin_flow'];

const settings = () => ({
  clientId: String(import.meta.env.VITE_APPLE_SERVICES_ID ?? ''),
  redirectURI: String(import.meta.env.VITE_APPLE_REDIRECT_URI ?? '')
});

async function loadAppleAuth() {
  const { clientId, redirectURI } = settings();
  if (!clientId || !redirectURI) {
    throw new Error('Apple OAuth is not configured (VITE_APPLE_SERVICES_ID, VITE_APPLE_REDIRECT_URI)');
  }
  await loadScriptOnce(address);
  const auth = window.AppleID?.auth;
  if (!auth) throw new Error('The Apple SDK loaded, but its authorisation interface is missing.');
  return auth;
}

/** Lets the user sign in with Apple. Apple tells the name only the first time, if at all. */
export async function requestAppleAuthorization() {
  const auth = await loadAppleAuth();
  const state = crypto.randomUUID();
  const nonce = crypto.randomUUID();
  auth.init({ ...settings(), scope: 'name email', state, nonce, usePopup: true });
  const { authorization, user } = await auth.signIn().catch((failure: unknown) => {
    throw isCancellation(failure) ? new Error('APPLE_CANCELLED') : failure;
  });
  if (!authorization?.id_token) throw new Error('Apple sign-in returned no id_token.');
  if (authorization.state !== state) throw new Error('Apple sign-in state validation failed.');
  return {
    id_token: authorization.id_token,
    first_name: user?.name?.firstName ?? '',
    last_name: user?.name?.lastName ?? '',
    nonce
  };
}

const isCancellation = (failure: unknown) =>
  typeof failure === 'object' &&
  failure !== null &&
  'error' in failure &&
  cancellations.includes(String(failure.error));
