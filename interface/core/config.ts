type RuntimeConfig = { apiBase?: string; wsBase?: string; publicInviteBase?: string; mcpUrl?: string };

declare global {
  interface Window {
    __VELMORA_CONFIG__?: RuntimeConfig;
  }
}

const runtimeConfig = (): RuntimeConfig => globalThis.window?.__VELMORA_CONFIG__ ?? {};
const trimmed = (address: string | undefined) => (address ?? '').trim().replace(/\/+$/, '');

export function getApiBase() {
  return trimmed(runtimeConfig().apiBase) || __API_URL__ || '/v1';
}

export function getWebSocketBase() {
  const configured = trimmed(runtimeConfig().wsBase);
  if (/^wss?:\/\//i.test(configured)) return configured;
  const isWebPage = location.protocol.startsWith('http');
  const address = isWebPage
    ? URL.parse(configured || getApiBase(), location.origin)
    : URL.parse(getApiBase());
  return address?.href.replace(/^http/i, 'ws') ?? __WS_URL__ + __API_URL__;
}

/** The origin that public invitation links begin with. */
export const getPublicInviteBase = () => trimmed(runtimeConfig().publicInviteBase) || location.origin;

export const getMcpUrl = () => trimmed(runtimeConfig().mcpUrl);
