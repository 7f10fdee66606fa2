import { beforeAll, expect, test, vi } from 'vitest';
import { confirmDialog, confirmState } from './confirm.svelte.ts';

beforeAll(() => vi.spyOn(console, 'error').mockImplementation(() => {}));

test('a failed deed keeps its question open, and a second try can succeed', async () => {
  const onConfirm = vi
    .fn()
    .mockRejectedValueOnce(new Error('No connection'))
    .mockResolvedValueOnce(undefined);
  const answer = confirmDialog({ title: 'Delete?', onConfirm });

  await confirmState.confirm();
  expect([confirmState.open, confirmState.error]).toEqual([true, 'No connection']);

  await confirmState.confirm();
  expect(confirmState.open).toBe(false);
  await expect(answer).resolves.toBe(true);
});

test('a second question answers the first with no', async () => {
  const first = confirmDialog({ title: 'First?' });
  const second = confirmDialog({ title: 'Second?', text: 'Sure?', danger: true });
  await expect(first).resolves.toBe(false);
  expect([confirmState.message, confirmState.tone]).toEqual(['Sure?', 'danger']);

  await confirmState.confirm();
  await expect(second).resolves.toBe(true);
});

test('declining closes the question even when its undoing fails', async () => {
  const answer = confirmDialog({ title: 'Leave?', onCancel: () => Promise.reject(new Error('gone')) });
  await confirmState.decline();
  await expect(answer).resolves.toBe(false);
  expect(confirmState.open).toBe(false);
});
