import { AxiosError } from 'axios';
import { expect, test, vi } from 'vitest';
import { apiClient } from '#core/http.ts';
import { ControlCenter } from './store.svelte.ts';

test('a home that is closed to the user shows nothing older, and one that he has left says nothing', async () => {
  const refusal = new AxiosError('Forbidden', undefined, undefined, undefined, { status: 403 } as never);
  const call = vi.spyOn(apiClient, 'call').mockResolvedValueOnce({});
  const home = new ControlCenter();
  const { signal } = new AbortController();
  await home.load('a', signal);
  expect(home.data).toBeDefined();

  call.mockRejectedValue(refusal);
  await home.load('a', AbortSignal.abort());
  expect(home).toMatchObject({ isClosed: false, hasFailed: false });
  await home.load('a', signal);
  expect(home).toMatchObject({ isClosed: true, hasFailed: false, data: undefined });
});
