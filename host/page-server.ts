import { readFile } from 'node:fs/promises';
import { extname, join, sep } from 'node:path';
import { pageOrigin, serviceAddress } from './addresses.ts';
import { protocol } from './electron.ts';
import { applicationFolder } from './folders.ts';

/** The folders behind the hosts of the scheme. */
const folders: Record<string, string> = {
  velmora: join(applicationFolder, 'build'),
  updater: join(applicationFolder, 'host', 'update-window')
};

const mediaTypes: Record<string, string> = {
  '.html': 'text/html; charset=utf-8',
  '.js': 'text/javascript; charset=utf-8',
  '.mjs': 'text/javascript; charset=utf-8',
  '.css': 'text/css; charset=utf-8',
  '.json': 'application/json',
  '.webmanifest': 'application/manifest+json',
  '.svg': 'image/svg+xml',
  '.png': 'image/png',
  '.jpg': 'image/jpeg',
  '.webp': 'image/webp',
  '.ico': 'image/x-icon',
  '.woff2': 'font/woff2',
  '.ttf': 'font/ttf',
  '.wasm': 'application/wasm',
  '.pdf': 'application/pdf',
  '.webm': 'video/webm',
  '.vtt': 'text/vtt; charset=utf-8'
};

/** Must run before the application is ready. */
export function registerPageScheme(): void {
  protocol.registerSchemesAsPrivileged([
    {
      scheme: 'app',
      privileges: { standard: true, secure: true, supportFetchAPI: true, corsEnabled: true, stream: true }
    }
  ]);
}

export function servePage(): void {
  protocol.handle('app', answerPageRequest);
}

export async function answerPageRequest(request: Request): Promise<Response> {
  const { host, pathname } = new URL(request.url);
  if (`app://${host}` === pageOrigin && pathname === '/config.js') return respond('.js', pageConfiguration());

  const folder = folders[host];
  const path = folder && pathInside(folder, pathname);
  if (!path) return notFound();
  // A path without an extension is one of the page's own addresses, and the page finds its way itself.
  const file = extname(path) ? path : join(folder, 'index.html');
  try {
    return respondInPart(request, extname(file), await readFile(file));
  } catch {
    return notFound();
  }
}

const notFound = () => new Response('Not found', { status: 404 });

function pathInside(folder: string, pathname: string) {
  try {
    const path = join(folder, decodeURIComponent(pathname));
    return path.startsWith(folder + sep) ? path : undefined;
  } catch {
    return undefined;
  }
}

function respond(extension: string, body: string | Uint8Array<ArrayBuffer>, init: ResponseInit = {}) {
  const type = mediaTypes[extension.toLowerCase()] ?? 'application/octet-stream';
  return new Response(body, { ...init, headers: { ...init.headers, 'content-type': type } });
}

/** Only where a part can be had does a video let the user jump. */
function respondInPart(request: Request, extension: string, file: Uint8Array<ArrayBuffer>) {
  const [, first, last] = /^bytes=(\d+)-(\d*)$/.exec(request.headers.get('range') ?? '') ?? [];
  if (first === undefined || Number(first) >= file.length) return respond(extension, file);
  const part = file.subarray(Number(first), last ? Number(last) + 1 : undefined);
  const headers = {
    'content-range': `bytes ${first}-${Number(first) + part.length - 1}/${file.length}`,
    'content-length': String(part.length)
  };
  return respond(extension, part, { status: 206, headers });
}

function pageConfiguration() {
  const { origin } = new URL(serviceAddress);
  const configuration = {
    apiBase: serviceAddress,
    wsBase: serviceAddress.replace(/^http/, 'ws'),
    publicInviteBase: origin,
    mcpUrl: `${serviceAddress}/mcp`,
    isDesktop: true
  };
  return `window.__VELMORA_CONFIG__ ??= ${JSON.stringify(configuration)};`;
}
