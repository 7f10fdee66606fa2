import { AxiosError, CanceledError } from 'axios';
import { beforeEach, expect, test, vi } from 'vitest';
import { failureText, reportFailure, type FailureTexts } from './failures.ts';
import { refused } from './refused-request.double.ts';
import { toastStore } from './toasts.svelte.ts';

const texts = {
  NAME_TAKEN: 'errors.saving',
  REVISION_CONFLICT: 'errors.contentRevisionConflict'
} satisfies FailureTexts;

beforeEach(() => {
  toastStore.shown = [];
  vi.spyOn(console, 'error').mockReturnValue();
});

test.each([
  ['the code decides', refused(409, { code: 'NAME_TAKEN', error: 'x' }), 'errors.saving'],
  [
    'a failure of our own may carry a code',
    Object.assign(new Error(), { code: 'REVISION_CONFLICT' }),
    'errors.contentRevisionConflict'
  ],
  ['else the status', refused(403, { code: 'OTHER' }), 'errors.noPermission'],
  ['somebody else was faster', refused(409, { code: 'VERSION_CONFLICT' }), 'errors.changedMeanwhile'],
  ['any other conflict is none of that kind', refused(409, { code: 'ROLE_IN_USE' }), 'errors.generic'],
  ['nor is one that has its own words', refused(409, { error: 'Already paid' }), 'errors.generic'],
  ['a broken service', refused(502, '<html>'), 'errors.serverFailed'],
  ['no answer', new AxiosError('Network Error', 'ERR_NETWORK'), 'errors.noConnection'],
  ['no answer to what may be sent again', refused(502, '', { method: 'put' }), 'errors.repeatIsSafe'],
  ['a fault in the page', new TypeError('x is undefined'), 'errors.generic']
])('%s', (_case, error, key) => {
  expect(failureText(error, texts)).toBe(key);
});

test('a cancelled request is no failure', () => {
  reportFailure(new CanceledError());
  reportFailure(new DOMException('Aborted', 'AbortError'));
  expect(toastStore.shown).toEqual([]);
});

test('an outage is told once, however many requests it fails', () => {
  for (let request = 0; request < 5; request += 1)
    reportFailure(new AxiosError('Network Error', 'ERR_NETWORK'));
  expect(toastStore.shown).toHaveLength(1);
});

test('gives the service’s reason where we have no words, and a reference where support can help', () => {
  const headers = { 'x-request-id': 'r-7' };
  reportFailure(refused(422, { error: 'The tax number is missing' }, { headers }));
  reportFailure(refused(500, { error: 'Internal' }, { headers }));
  expect(toastStore.shown).toMatchObject([
    { message: 'errors.generic', details: 'The tax number is missing', reference: '' },
    { message: 'errors.serverFailed', details: '', reference: 'r-7' }
  ]);
});
