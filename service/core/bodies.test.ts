import { PassThrough } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import { setTimeout as pause } from 'node:timers/promises';
import type { FastifyRequest } from 'fastify';
import { afterEach, expect, test, vi } from 'vitest';
import { Body } from './bodies.ts';
import { useService } from './service.double.ts';

const { person, service } = useService();
afterEach(() => vi.useRealTimers());

const large = Buffer.alloc(9 * 1024 ** 2);

/** What somebody sends, of which a part has arrived. */
function send(sender: { headers?: object; ip?: string }, part: Uint8Array) {
  const raw = Object.assign(new PassThrough(), { socket: new PassThrough() });
  const request = {
    raw,
    method: 'POST',
    headers: {},
    cookies: {},
    ip: '192.0.2.1',
    routeOptions: { bodyLimit: 10 * 1024 ** 2 },
    ...sender
  };
  const body = new Body(service(), request as unknown as FastifyRequest);
  const outcome = buffer(body).then(
    ({ length }) => length,
    ({ code }: { code: string }) => code
  );
  raw.write(part);
  return { raw, outcome };
}

test('bodies that never end shut nobody out, neither behind the same address nor with larger saves', async () => {
  const known = async (login: string) => ({
    headers: { authorization: (await person(login, 'Sava')).headers.Authorization }
  });
  const milica = await known('milica.saric');
  // Has no company, as those who have just registered.
  const free = await known('operator');
  const slow = send(milica, large);
  // It has been on its way for long when all the others come at once.
  await pause(500);
  const endless = Array.from({ length: 40 }, () => send(free, large));
  const small = Array.from({ length: 40 }, () => send({}, Buffer.alloc(50_000)));
  const all = [send({}, Buffer.alloc(100)), send(milica, large), slow];
  for (const { raw } of all) raw.end();
  expect(await Promise.all(all.map(({ outcome }) => outcome))).toEqual([100, large.length, large.length]);
  expect(await endless[0]!.outcome).toBe('TOO_MUCH_AT_ONCE');
  for (const { raw, outcome } of [...endless, ...small]) {
    raw.end();
    await outcome;
  }
});

test('of a body that outgrows its limit nothing more is kept, however much follows', async () => {
  const { raw, outcome } = send({}, Buffer.alloc(11 * 1024 ** 2));
  for (let piece = 0; piece < 5; piece++) raw.write(large);
  raw.end();
  expect(await outcome).toBe(11 * 1024 ** 2);
});

test('a body that stands still is dropped, and a slow one is not', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  const [slow, still] = [send({}, Buffer.alloc(10)), send({}, Buffer.alloc(10))];
  await new Promise(setImmediate);
  for (let minute = 0; minute < 5; minute++) {
    vi.advanceTimersByTime(20_000);
    slow.raw.write(Buffer.alloc(10));
    await new Promise(setImmediate);
  }
  slow.raw.end();
  expect(await still.outcome).toBe('REQUEST_STOPPED');
  expect(await slow.outcome).toBe(60);
});
