import { once } from 'node:events';
import { PassThrough } from 'node:stream';
import type { FastifyRequest } from 'fastify';
import { expect, test } from 'vitest';
import { readPdfSignatures } from '#contract/office.ts';
import { readForm } from './forms.ts';
import { useService } from './service.double.ts';

const { service } = useService();

test('the fields of forms take room, as bodies do, and their files take none', async () => {
  const send = async (part?: object & { file: PassThrough }) => {
    const raw = Object.assign(new PassThrough(), { socket: new PassThrough() });
    async function* parts() {
      const end = once(raw, 'end');
      if (part) yield part;
      await end;
    }
    const request = { raw, parts, method: 'POST', headers: {}, cookies: {}, ip: '192.0.2.1' };
    const outcome = readForm(
      service(),
      async (content) => {
        for await (const _piece of content);
        return { hash: '', size: 0 };
      },
      request as unknown as FastifyRequest,
      readPdfSignatures
    ).then(
      ({ uploads }) => uploads.length,
      ({ code }: { code: string }) => code
    );
    for (let piece = 0; piece < 25; piece++) {
      raw.write(Buffer.alloc(9 * 1024 ** 2));
      await new Promise(setImmediate);
    }
    part?.file.end();
    raw.end();
    return outcome;
  };
  expect(await send()).toBe('TOO_MUCH_AT_ONCE');
  expect(await send({ type: 'file', file: new PassThrough(), filename: 'a.pdf' } as never)).toBe(1);
});
