import { AxiosError } from 'axios';
import { expect, test } from 'vitest';
import { reportFailedDeed } from './failures.ts';
import { Operation } from './operation.ts';
import { refused } from './refused-request.double.ts';
import { toastStore } from './toasts.svelte.ts';

const lost = new AxiosError('Network Error', 'ERR_NETWORK', {
  data: JSON.stringify({ name: 'Ulje', operation_id: 'o1' })
} as never);

test.each([
  ['a lost answer leaves open whether it was stored', lost, 'Ulje'],
  ['so does a proxy that answers for the service', refused(502, '<html>'), 'Ulje'],
  ['a refusal says that it was not', refused(409, { code: 'NAME_TAKEN' }), undefined]
])('%s', async (_case, error, unanswered) => {
  const operation = new Operation<string>();
  await expect(operation.send('Ulje', () => Promise.reject(error))).rejects.toBe(error);
  expect(operation.unanswered).toBe(unanswered);
  await operation.send('Ulje', () => Promise.resolve());
  expect(operation.unanswered).toBeUndefined();
});

test('after a lost answer nobody claims that nothing was saved', () => {
  reportFailedDeed('errors.saving', lost);
  expect(toastStore.shown).toMatchObject([
    { message: 'errors.resultUnknown', details: 'errors.repeatIsSafe' }
  ]);
});
