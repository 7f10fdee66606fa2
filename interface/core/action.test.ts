import { beforeEach, expect, test, vi } from 'vitest';
import { Action } from './action.svelte.ts';
import { confirmState } from './confirm.svelte.ts';
import { refused } from './refused-request.double.ts';
import { toastStore } from './toasts.svelte.ts';

const run = vi.fn<(name: string) => Promise<unknown>>();
const refreshes = vi.fn();
const declaration = {
  label: 'common.delete',
  icon: 'lucide:trash-2',
  success: 'common.done',
  failures: { IN_USE: 'errors.saving' },
  refreshes,
  run
} as const;
const messages = () => toastStore.shown.map((toast) => toast.message);

beforeEach(() => {
  vi.clearAllMocks();
  vi.spyOn(console, 'error').mockReturnValue();
  run.mockResolvedValue(undefined);
  toastStore.shown = [];
});

test('does the deed, says so and loads the list again', async () => {
  expect(await new Action(declaration).start('a')).toBe(true);
  expect(messages()).toEqual(['common.done']);
  expect(refreshes).toHaveBeenCalledWith('a');
});

test('a second press does nothing while the first one works; another row goes on', async () => {
  const action = new Action(declaration);
  const first = action.start('a');
  expect(action.isBusy('a')).toBe(true);
  expect(await action.start('a')).toBe(false);
  expect(await action.start('b')).toBe(true);
  await first;
  expect(run.mock.calls).toEqual([['a'], ['b']]);
  expect(action.isBusy('a')).toBe(false);
});

test('a refusal is told by its code, and nothing is loaded again', async () => {
  run.mockRejectedValue(refused(409, { code: 'IN_USE' }));
  const action = new Action(declaration);
  expect(await action.start('a')).toBe(false);
  expect(messages()).toEqual(['errors.saving']);
  expect(refreshes).not.toHaveBeenCalled();
  expect(action.isBusy('a')).toBe(false);

  run.mockResolvedValue(undefined);
  await action.start('a');
  expect(messages()).toEqual(['common.done']);
});

test('that it is done to one record takes back nothing that was said of another', async () => {
  const action = new Action({
    ...declaration,
    run: ({ id }: { id: string }) => run(id),
    refreshes: undefined
  });
  run.mockRejectedValueOnce(refused(409, { code: 'IN_USE' }));
  await action.start({ id: 'a' });
  await action.start({ id: 'b' });
  expect(messages()).toEqual(['errors.saving', 'common.done']);
  await action.start({ id: 'a' });
  expect(messages()).toEqual(['common.done', 'common.done']);
});

test('what somebody else has deleted meanwhile leaves the list', async () => {
  run.mockRejectedValue(refused(404));
  expect(await new Action(declaration).start('a')).toBe(false);
  expect(refreshes).toHaveBeenCalledWith('a');
});

test('a list that fails to load doesn’t undo the success', async () => {
  refreshes.mockRejectedValueOnce(refused(503));
  expect(await new Action(declaration).start('a')).toBe(true);
  expect(messages()).toEqual(['common.done', 'errors.serverFailed']);
});

test('asks first, and keeps the question open while the deed is refused', async () => {
  const action = new Action({ ...declaration, question: (name) => ({ title: `Delete ${name}?` }) });
  const started = action.start('a');
  expect(confirmState.title).toBe('Delete a?');
  expect(run).not.toHaveBeenCalled();

  run.mockRejectedValueOnce(refused(409, { code: 'IN_USE' }));
  await confirmState.confirm();
  expect(confirmState).toMatchObject({ open: true, error: 'errors.saving' });
  run.mockRejectedValueOnce(refused(422, { code: 'ELSEWHERE', error: 'PIB kupca nije aktivan' }));
  await confirmState.confirm();
  expect(confirmState.error).toBe('PIB kupca nije aktivan');

  await confirmState.confirm();
  expect(await started).toBe(true);
  expect(messages()).toEqual(['common.done']);
});

test('a declined question changes nothing', async () => {
  const action = new Action({ ...declaration, question: () => ({ title: 'Delete?' }) });
  const started = action.start('a');
  await confirmState.decline();
  expect(await started).toBe(false);
  expect(run).not.toHaveBeenCalled();
  expect(refreshes).not.toHaveBeenCalled();
});
