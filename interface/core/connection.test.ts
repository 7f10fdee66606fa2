import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { connection } from './connection.svelte.ts';

beforeEach(() => {
  vi.useFakeTimers();
  vi.stubGlobal('fetch', async () => new Response());
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test('one address that fails while others answer is not asked again without a pause', async () => {
  connection.heard(false);
  connection.heard(true);
  expect(connection.state).toBe('online');

  connection.heard(false);
  connection.heard(true);
  expect(connection.state).toBe('unreachable');
  await vi.advanceTimersByTimeAsync(3000);
  expect(connection.state).toBe('online');
});

test('a call that waits on a dead line is given up, and nobody is said to be connected', async () => {
  const call = connection.watch(
    (lost) => new Promise((_, fail) => lost.addEventListener('abort', () => fail(new Error('lost'))))
  );
  const outcome = expect(call).rejects.toThrow('lost');
  await vi.advanceTimersByTimeAsync(60_000);
  expect(connection.state).toBe('online');

  vi.stubGlobal('fetch', () => Promise.reject(new TypeError('Nothing answers')));
  await vi.advanceTimersByTimeAsync(15_000);
  await outcome;
  expect(connection.state).toBe('unreachable');
});
