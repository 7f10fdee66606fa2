import { once } from 'node:events';
import { createServer } from 'node:http';
import { connect, type AddressInfo } from 'node:net';
import { expect, test } from 'vitest';
import { readInTurns, watchConnections } from './connections.ts';

test('of many who send at once some are read from at a time, and all get their answers', async () => {
  let round = 0;
  const begun: number[] = [];
  const server = createServer(({ socket }, response) => {
    readInTurns(socket, { line: 'somebody', holder: '' });
    begun[round] = (begun[round] ?? 0) + 1;
    response.end();
  });
  watchConnections(server);
  await once(server.listen(0, '127.0.0.1'), 'listening');
  const { port } = server.address() as AddressInfo;
  const sockets = [];
  for (let count = 0; count < 400; count++) {
    const arrived = once(server, 'connection');
    sockets.push(connect(port, '127.0.0.1'));
    await arrived;
  }
  let next = setImmediate(function count() {
    round++;
    next = setImmediate(count);
  });
  const answers = sockets.map((socket) => once(socket, 'data'));
  for (const socket of sockets) socket.write('GET / HTTP/1.1\r\nHost: x\r\n\r\n');
  await Promise.all(answers);
  clearImmediate(next);
  expect(Math.max(...begun.filter(Boolean))).toBeLessThan(150);
  for (const socket of sockets) socket.destroy();
  server.close();
});
