import { translate } from '#core/language.svelte.ts';

const channelName = 'velmora:microsoft-sign-in';
const returnPath = '/login/microsoft';

/** Lets the user sign in in a window of Microsoft's, which comes back to `returnPath` with a token. */
export async function requestMicrosoftToken() {
  const clientId = String(import.meta.env.VITE_MICROSOFT_CLIENT_ID ?? '');
  if (!clientId) {
    console.error('Microsoft OAuth is not configured (VITE_MICROSOFT_CLIENT_ID)');
    throw new Error(translate('auth.oauth.errors.microsoftFailed'));
  }
  const state = crypto.randomUUID();
  const nonce = crypto.randomUUID();
  const address = new URL('https://login.microsoftonline.com/common/oauth2/v2.0/authorize');
  address.search = new URLSearchParams({
    client_id: clientId,
    response_type: 'id_token',
    response_mode: 'fragment',
    redirect_uri: location.origin + returnPath,
    scope: 'openid email profile',
    prompt: 'select_account',
    state,
    nonce
  }).toString();

  const popup = window.open(address, 'velmora-microsoft', 'popup,width=520,height=640');
  if (!popup) throw new Error(translate('auth.oauth.errors.popupBlocked'));
  const answer = await waitForAnswer(popup);
  if (answer.get('error') === 'access_denied') throw new Error('MICROSOFT_CANCELLED');
  const idToken = answer.get('id_token');
  if (!idToken || answer.get('state') !== state) {
    throw new Error(translate('auth.oauth.errors.microsoftFailed'));
  }
  return { id_token: idToken, nonce };
}

async function waitForAnswer(popup: Window) {
  const channel = new BroadcastChannel(channelName);
  let watch: ReturnType<typeof setInterval> | undefined;
  try {
    return await new Promise<URLSearchParams>((resolve, reject) => {
      channel.onmessage = ({ data }) => resolve(new URLSearchParams(String(data)));
      watch = setInterval(() => {
        // The answer may still be on its way when the window is gone.
        if (popup.closed) setTimeout(() => reject(new Error('MICROSOFT_CANCELLED')), 500);
      }, 500);
    });
  } finally {
    clearInterval(watch);
    channel.close();
  }
}

/** Runs in Microsoft's window once it is back at our own address. */
export function handBackMicrosoftAnswer() {
  const channel = new BroadcastChannel(channelName);
  channel.postMessage(location.hash.slice(1));
  channel.close();
  window.close();
}
