import { pageOrigin } from './addresses.ts';
import { session } from './electron.ts';

/** Electron grants whatever a document asks for. Frames of strangers get nothing, and only the host starts other programs. */
export function limitPermissions(): void {
  const isGranted = (permission: string, address: string) =>
    permission !== 'openExternal' && `${address}/`.startsWith(`${pageOrigin}/`);
  const { defaultSession } = session;
  defaultSession.setPermissionRequestHandler((_page, permission, respond, { requestingUrl }) =>
    respond(isGranted(permission, requestingUrl))
  );
  // What was never asked for, such as the list of cameras, is only looked up.
  defaultSession.setPermissionCheckHandler((_page, permission, origin) => isGranted(permission, origin));
}

/** PDF and spreadsheet engines are WebAssembly, which a strict policy forbids unless it says otherwise. */
export function allowWasmInPages(): void {
  const documents = { urls: ['<all_urls>'], types: ['mainFrame' as const] };
  session.defaultSession.webRequest.onHeadersReceived(documents, ({ responseHeaders = {} }, respond) =>
    respond({ responseHeaders: addWasmEvalToCsp(responseHeaders) })
  );
}

type Headers = Record<string, string | string[]>;

export function addWasmEvalToCsp(headers: Headers): Headers {
  return Object.fromEntries(
    Object.entries(headers).map(([name, value]) => {
      if (name.toLowerCase() !== 'content-security-policy') return [name, value];
      return [name, Array.isArray(value) ? value.map(allowWasm) : allowWasm(value)];
    })
  );
}

const wasmSource = "'wasm-unsafe-eval'";

function allowWasm<Policy>(policy: Policy): Policy | string {
  if (typeof policy !== 'string') return policy;
  const directives = policy.split(/\s*;\s*/).filter((directive) => directive.trim());
  const find = (name: string) =>
    directives.findIndex((directive) => directive.trim().split(/\s+/)[0]!.toLowerCase() === name);

  const scripts = find('script-src');
  const others = find('default-src');
  if (scripts >= 0) {
    const sources = directives[scripts]!.toLowerCase().split(/\s+/);
    if (!sources.includes(wasmSource)) directives[scripts] += ` ${wasmSource}`;
  } else if (others >= 0) {
    const sources = directives[others]!.trim().split(/\s+/).slice(1);
    directives.push(['script-src', ...sources, wasmSource].join(' '));
  } else {
    directives.push(`script-src 'self' ${wasmSource}`);
  }
  return directives.join('; ');
}
