import { platformProvider } from '#platform/provider.ts';

/** The code of a consent, or why there is none; the reason may be empty. */
export type ConnectionAnswer = { code: string } | { error: string };

const channelName = 'velmora:connections';

/** The user himself has said no. */
export const accessDenied = 'access_denied';

/** What an outside system sends back with its answer, so that the answer finds the button that waits for it. */
export function newConnectionState(oauth: string, provider: string) {
  const { runtime } = platformProvider;
  return new URLSearchParams({ oauth, provider, request_id: crypto.randomUUID(), runtime }).toString();
}

/**
 * Waits for the answer to `state`: from another window of the browser, or by a link from the system's browser
 * to the desktop application. Answers how to stop waiting.
 */
export function waitForConnection(state: string, take: (answer: ConnectionAnswer) => void) {
  const expected = new URLSearchParams(state);
  const read = (link: string) => {
    const answer = URL.parse(link);
    if (answer?.protocol !== 'velmora:' || answer.host !== 'open') return;
    const said = answer.searchParams;
    if (![...expected].every(([name, value]) => said.get(name) === value)) return;
    const code = said.get('status') !== 'error' && said.get('connection_id');
    take(code ? { code } : { error: said.get('error') ?? '' });
  };
  const channel = new BroadcastChannel(channelName);
  channel.onmessage = ({ data }) => read(String(data));
  const stopListening = platformProvider.handedOver.onDeepLink(({ link }) => read(link));
  return () => {
    channel.close();
    stopListening();
  };
}

/** Runs at the address to which the outside system returns, and passes its answer on. */
export function handBackConnection() {
  const answer = new URLSearchParams(location.search);
  const state = new URLSearchParams(answer.get('state') ?? '');
  const code = answer.get('code');
  state.set('status', code ? 'success' : 'error');
  if (code) state.set('connection_id', code);
  else state.set('error', refusalIn(answer));
  const link = `velmora://open?${state}`;
  if (state.get('runtime') === 'electron') {
    location.replace(link);
    return;
  }
  const channel = new BroadcastChannel(channelName);
  channel.postMessage(link);
  channel.close();
  window.close();
}

/** The provider's own words, except for the one refusal that has a name of its own everywhere. */
function refusalIn(answer: URLSearchParams) {
  const error = answer.get('error') ?? '';
  return error === accessDenied ? error : answer.get('error_description') || error;
}
