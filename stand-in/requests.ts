import { chromium } from './chromium.ts';
import { mayLoad } from './chromium-window.ts';
import { toHostAddress, windowOrigins } from './page-address.ts';
import { changeHeaders } from './session.ts';

type Answer = Parameters<Electron.Protocol['handle']>[1];
type RequestFacts = { method: string; headers: object; postDataEntries?: { bytes?: string }[] };

let answerOfHost: Answer = () => new Response('Not found', { status: 404 });

export const protocol = {
  // An https address has these privileges by itself.
  registerSchemesAsPrivileged(_schemes: Electron.CustomScheme[]) {},
  handle(_scheme: string, answer: Answer) {
    answerOfHost = answer;
  }
};

/** Chromium waits with every document, and with all that belongs to the application, until it hears what to do. */
export async function watchRequests(): Promise<void> {
  chromium.on('Fetch.requestPaused', async ({ requestId, request, resourceType, frameId }) => {
    const address = toHostAddress(request.url);
    const isDocument = resourceType === 'Document';
    try {
      if (isDocument && !mayLoad(frameId, address)) {
        await chromium.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
      } else if (address === request.url) {
        await chromium.send('Fetch.continueRequest', { requestId });
      } else {
        const answer = await askHost(toRequest(address, request));
        const headers = isDocument ? await changeHeaders(answer.headers) : answer.headers;
        await chromium.send('Fetch.fulfillRequest', {
          requestId,
          responseCode: answer.status,
          responseHeaders: [...headers].map(([name, value]) => ({ name, value })),
          body: Buffer.from(await answer.arrayBuffer()).toString('base64')
        });
      }
    } catch {
      // The page has gone on meanwhile and waits no more.
    }
  });
  await chromium.send('Fetch.enable', {
    patterns: [{ urlPattern: `${windowOrigins}*` }, { resourceType: 'Document' }]
  });
}

async function askHost(request: Request) {
  try {
    return await answerOfHost(request);
  } catch (error) {
    console.error(`${request.url} could not be answered:`, error);
    return new Response(null, { status: 500 });
  }
}

function toRequest(address: string, { method, headers, postDataEntries = [] }: RequestFacts) {
  const pieces = postDataEntries.map(({ bytes = '' }) => Buffer.from(bytes, 'base64'));
  const body = pieces.length ? Buffer.concat(pieces) : undefined;
  return new Request(address, { method, headers: headers as Record<string, string>, body });
}
