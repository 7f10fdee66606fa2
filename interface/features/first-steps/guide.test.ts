import { expect, test, vi } from 'vitest';
import { apiClient } from '#core/http.ts';
import { refused } from '#core/refused-request.double.ts';
import { Guide } from './guide.svelte.ts';

test('a save that succeeds only on retry still goes on', async () => {
  const record = { active: true };
  vi.spyOn(apiClient, 'call').mockRejectedValueOnce(refused(503)).mockResolvedValueOnce(record);
  const guide = new Guide();
  const goOn = vi.fn();
  await guide.save({ active: true }, goOn);
  expect(guide.error).toBeTruthy();
  expect(goOn).not.toHaveBeenCalled();
  await guide.retry();
  expect(guide).toMatchObject({ error: undefined, busy: false, record });
  expect(goOn).toHaveBeenCalledOnce();
});
