import { expect, test, vi } from 'vitest';
import { changePreferences, getPreferences } from '#contract/user.ts';
import { apiClient } from './http.ts';
import { preferences } from './preferences.svelte.ts';

test('wishes that the service refuses go back to what it holds, also when several fail', async () => {
  const call = vi.spyOn(apiClient, 'call');
  call.mockImplementation(async (endpoint) => endpoint === getPreferences && { theme: 'light' });
  await preferences.load();

  call.mockRejectedValue(new Error('503'));
  const changes = [preferences.change({ theme: 'dark' }), preferences.change({ language: 'de' })];
  expect(preferences.current).toEqual({ theme: 'dark', language: 'de' });
  await Promise.allSettled(changes);
  expect(preferences.current).toEqual({ theme: 'light' });
  expect(call).toHaveBeenLastCalledWith(changePreferences, { body: { language: 'de' } });
});
