import { expect, test } from 'vitest';
import { inLineOf } from './places.ts';
import { Refusal } from './refusal.ts';
import type * as double from './workers.double.ts';
import { inThreads } from './workers.ts';

const file = new URL('./workers.double.ts', import.meta.url);
const work = inThreads<typeof double>(file);
const short = inThreads<typeof double>(file, { seconds: 1 });
const as = <Result>(name: string, order: () => Result) => inLineOf({ line: name, holder: name }, order);

test('who loses threads takes nobody along, and a refusal comes back as one', async () => {
  const lost = as('a stranger', () => [
    work.end(undefined),
    ...Array.from({ length: 5 }, () => short.loseItself(undefined))
  ]).map((result) => result.catch(() => 'lost'));
  // Which thread is the faster one doesn't matter, but whose turn comes first.
  const order: string[] = [];
  const doubleFor = (name: string, value: number) =>
    as(name, () =>
      work.double(async () => {
        order.push(name);
        return value;
      })
    );
  const late = doubleFor('a stranger', 4);
  expect(await doubleFor('Ana', 21)).toBe(42);
  await expect(as('Ana', () => work.refuse('It has no pages'))).rejects.toMatchObject({
    status: 422,
    code: 'UNREADABLE',
    message: 'It has no pages'
  });
  expect(new Set(await Promise.all(lost))).toEqual(new Set(['lost']));
  expect(await late).toBe(8);
  expect(order).toEqual(['Ana', 'a stranger']);
});

test('a file is moved to its thread and back, so that nobody waits while it is copied', async () => {
  const file = new Uint8Array(1000).fill(7);
  const back = await work.giveBack(async () => ({ file }));
  expect(back).toEqual({ file: new Uint8Array(1000).fill(7), size: 1000 });
  expect(file).toHaveLength(0);
});

test('what only its caller waits for ends when he hangs up', async () => {
  const caller = new AbortController();
  const forCaller = inThreads<typeof double>(file, { forCaller: true });
  const line = { line: 'Ana', holder: 'Sava', gone: caller.signal };
  const lost = inLineOf(line, () => [forCaller.loseItself(undefined), forCaller.loseItself(undefined)]);
  setTimeout(() => caller.abort(new Refusal(499, 'CALLER_GONE', 'The caller has hung up')), 300);
  for (const work of lost) await expect(work).rejects.toMatchObject({ code: 'CALLER_GONE' });
  expect(await as('Ana', () => work.double(21))).toBe(42);
});
