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
