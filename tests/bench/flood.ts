import { request } from 'node:http';
import { text } from 'node:stream/consumers';

export type Flood = {
  address: string;
  headers: Record<string, string>;
  body: string;
  /** How often the body repeats that. */
  times?: number;
  count: number;
};

// Sends the same on thousands of connections at once, in a process of its own: it must hold up nobody but the service.
const { address, headers, body, times = 1, count } = JSON.parse(await text(process.stdin)) as Flood;
const sent = Buffer.from(body.repeat(times));
const options = {
  method: 'POST',
  agent: false,
  headers: { ...headers, 'Content-Type': 'application/json', 'Content-Length': sent.length }
} as const;
const statuses = await Promise.all(
  Array.from(
    { length: count },
    () =>
      new Promise<number | undefined>((resolve) => {
        request(address, options, (answer) => {
          resolve(answer.statusCode);
          answer.resume().once('error', () => {});
        })
          // Whoever sends too much may be cut off.
          .once('error', () => resolve(undefined))
          .end(sent);
      })
  )
);
console.log(JSON.stringify(statuses));
process.exit();
