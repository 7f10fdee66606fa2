import { Resolver } from 'node:dns/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { expect, onTestFinished, test, vi } from 'vitest';
import { AddressRefused, isInside, lookUpOutside, readOutside } from './outside.ts';
import type { Service } from './service.ts';

test.each([
  ['93.184.215.14', false],
  ['8.8.8.8', false],
  ['2606:2800:21f:cb07:6820:80da:af6b:8b2c', false],
  ['127.0.0.1', true],
  ['10.0.0.5', true],
  ['172.31.0.1', true],
  ['169.254.169.254', true],
  ['::1', true],
  ['::ffff:10.0.0.5', true],
  ['fd00::1', true],
  ['2002:a00:1::', true]
])('%s lies inside: %s', (address, expected) => {
  expect(isInside(address)).toBe(expected);
});

test('what a stranger names is read up to its limit, and leads to no other host inside', async () => {
  const server = createServer(({ url }, answer) => {
    if (url === '/away') answer.writeHead(302, { Location: `http://127.0.0.2:${port}/` });
    else if (url === '/moved') answer.writeHead(302, { Location: '/' });
    answer.end('1234');
  });
  await new Promise<void>((done) => server.listen(0, '127.0.0.1', done));
  const { port } = server.address() as AddressInfo;
  const { VELMORA_INNER_HOSTS: known = '' } = process.env;
  process.env.VELMORA_INNER_HOSTS = `127.0.0.1:${port}`;
  onTestFinished(() => {
    process.env.VELMORA_INNER_HOSTS = known;
    server.close();
  });
  const read = (path: string, most = 4) =>
    readOutside({ port: 1 } as Service, `http://127.0.0.1:${port}${path}`, {
      most,
      patience: 5000,
      headers: {}
    });
  expect((await read('/moved'))?.content.toString()).toBe('1234');
  expect(await read('/', 3)).toBeUndefined();
  await expect(read('/away')).rejects.toBeInstanceOf(AddressRefused);
});

test.each([
  ['leads into the world', ['93.184.215.14'], [], '93.184.215.14'],
  [
    'is known there by its newer address alone',
    [],
    ['2606:2800:21f:cb07:6820:80da:af6b:8b2c'],
    '2606:2800:21f:cb07:6820:80da:af6b:8b2c'
  ],
  ['also leads inside', ['93.184.215.14', '10.0.0.5'], [], AddressRefused]
])('a name that %s', async (_what, four, six, expected) => {
  vi.spyOn(Resolver.prototype, 'resolve4').mockResolvedValueOnce(four as never);
  vi.spyOn(Resolver.prototype, 'resolve6').mockResolvedValueOnce(six as never);
  const lookUp = lookUpOutside({ port: 1 } as Service, 'https://erp.firma.rs/prijem');
  const found = await new Promise((resolve) =>
    lookUp('erp.firma.rs', {}, (error, address) => resolve(error?.constructor ?? address))
  );
  expect(found).toBe(expected);
});
