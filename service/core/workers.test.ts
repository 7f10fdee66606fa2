import { expect, test } from 'vitest';
import type * as double from './workers.double.ts';
import { inThreads } from './workers.ts';

const work = inThreads<typeof double>(new URL('./workers.double.ts', import.meta.url), { seconds: 5 });

test('a thread that is lost takes nobody along, and a refusal comes back as one', async () => {
  const lost = [work.end(undefined), ...Array.from({ length: 4 }, () => work.loseItself(undefined))].map(
    (result) => result.catch(() => 'lost')
  );
  // Whoever waits until a thread is free has all his time then.
  expect(await work.double(21)).toBe(42);
  await expect(work.refuse('It has no pages')).rejects.toMatchObject({
    status: 422,
    code: 'UNREADABLE',
    message: 'It has no pages'
  });
  expect(new Set(await Promise.all(lost))).toEqual(new Set(['lost']));
  expect(await work.double(4)).toBe(8);
});
