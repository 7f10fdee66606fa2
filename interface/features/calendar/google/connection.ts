import { platformProvider } from '#platform/provider.ts';

const channelName = 'velmora:connections';

/** What an outside system sends back with its answer, so that the answer finds the button that waits for it. */
export function newConnectionState(oauth: string, provider: string) {
  const { runtime } = platformProvider;
  return new URLSearchParams({ oauth, provider, request_id: crypto.randomUUID(), runtime }).toString();
}

/**
 * Waits for the answer to `state`: from another window of the browser, or by a link from the system's browser
 * to the desktop application. Answers how to stop waiting.
 */
export function waitForConnection(state: string, take: (answer: { code?: string }) => void) {
  const expected = new URLSearchParams(state);
  const read = (link: string) => {
    const answer = URL.parse(link);
    const belongs = [...expected].every(([name, value]) => answer?.searchParams.get(name) === value);
    if (answer?.host !== 'open' || !belongs) return;
    take({ code: answer.searchParams.get('connection_id') ?? undefined });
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
