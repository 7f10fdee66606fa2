import { mkdtemp, rm } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import type { TimestampRelay } from '#contract/signer.ts';
import { openTimestampAuthority } from './authority.ts';

/** For tests of programs that need certificates and a time-stamp authority, but no service. */
export async function startTestRelay() {
  const folder = await mkdtemp(join(tmpdir(), 'velmora-signing-'));
  const certificates = join(folder, 'certificates');
  const authority = await openTimestampAuthority(certificates);

  const server = createServer(async (request, response) => {
    if (request.headers.authorization !== 'Bearer access') {
      response.writeHead(401).end();
    } else {
      response.end(await authority(await buffer(request)));
    }
  });
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const address = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;

  return {
    /** Free for the test's own files. */
    folder,
    certificates,
    relay: [address, 'access', 'refresh'] satisfies TimestampRelay,
    async stop() {
      server.closeAllConnections();
      server.close();
      await rm(folder, { recursive: true });
    }
  };
}
