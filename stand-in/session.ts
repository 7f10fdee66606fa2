import { anyPage } from './chromium-window.ts';

type HeadersListener = (
  details: Pick<Electron.OnHeadersReceivedListenerDetails, 'responseHeaders'>,
  respond: (changed: Electron.HeadersReceivedResponse) => void
) => void;

let onHeadersReceived: HeadersListener = (_details, respond) => respond({});

export const session = {
  defaultSession: {
    cookies: {
      async get({ url = '', name }: Electron.CookiesGetFilter): Promise<Electron.Cookie[]> {
        const found = await anyPage()?.send('Network.getCookies', { urls: [url] });
        const cookies = found?.cookies ?? [];
        return cookies
          .filter((cookie) => name === undefined || cookie.name === name)
          .map((cookie) => ({ ...cookie, sameSite: 'unspecified' }));
      }
    },
    /** Chromium asks the user itself, and no frame can start other programs without him. */
    setPermissionRequestHandler(_handler: Parameters<Electron.Session['setPermissionRequestHandler']>[0]) {},
    setPermissionCheckHandler(_handler: Parameters<Electron.Session['setPermissionCheckHandler']>[0]) {},
    webRequest: {
      /** The host asks for the headers of windows' documents alone, so the filter says nothing new. */
      onHeadersReceived(_documents: Electron.WebRequestFilter, listener: HeadersListener) {
        onHeadersReceived = listener;
      }
    }
  }
};

/** Lets the host change what it has answered itself, as Electron does. */
export function changeHeaders(headers: Headers): Promise<Headers> {
  const responseHeaders = Object.fromEntries([...headers].map(([name, value]) => [name, [value]]));
  return new Promise((resolve) =>
    onHeadersReceived({ responseHeaders }, (changed) => {
      const entries = Object.entries(changed.responseHeaders ?? responseHeaders);
      resolve(new Headers(entries.map(([name, value]) => [name, String(value)])));
    })
  );
}
