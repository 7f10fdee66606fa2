import { AxiosError, AxiosHeaders } from 'axios';
import { afterEach, expect, test, vi } from 'vitest';
import { formatApDecimal } from './decimal.ts';
import { ApFailure, mapAccountsPayableError } from './failures.ts';
import { newApOperationId, Wishes } from './operation-id.ts';

function refusal(status?: number, code?: string) {
  const config = { headers: new AxiosHeaders() };
  const response = status ? { status, data: { code }, statusText: '', headers: {}, config } : undefined;
  return new AxiosError('', undefined, config, {}, response);
}

afterEach(() => vi.unstubAllGlobals());

test.each([
  [403, 'AP_CASE_NOT_FOUND', 'notFound'],
  [403, 'FORBIDDEN', 'forbidden'],
  [409, 'AP_OPERATION_BLOCKED', 'stale'],
  [413, undefined, 'tooLarge'],
  [500, 'INTERNAL_ERROR', 'unavailable'],
  [undefined, undefined, 'unavailable']
])('a failure with %s and %s means "%s"', (status, code, kind) => {
  expect(mapAccountsPayableError(refusal(status, code))).toBe(kind);
});

test.each([
  ['1234567.5', 'sr-Latn', 2, '1.234.567,50'],
  ['12.345', 'sr-Latn', 2, '12,345'],
  ['-999', 'en', 2, '-999.00'],
  ['90071992547409931.07', 'en', 0, '90,071,992,547,409,931.07'],
  ['12 kom', 'en', 2, '12 kom'],
  ['', 'en', 2, '-'],
  [undefined, 'en', 2, '-']
])('%s in %s is written exactly', (value, locale, digits, text) => {
  expect(formatApDecimal(value, locale, digits)).toBe(text);
});

test('operations are named by secure chance, or not at all', () => {
  expect(newApOperationId('case')).toMatch(/^case:[\da-f-]{36}$/);
  vi.stubGlobal('crypto', { getRandomValues: (words: Uint32Array) => words.fill(10) });
  expect(newApOperationId()).toBe(`ap:${'0000000a'.repeat(4)}`);
  vi.stubGlobal('crypto', { getRandomValues: (words: Uint32Array) => words });
  expect(() => newApOperationId()).toThrow('Secure random');
  vi.stubGlobal('crypto', undefined);
  expect(() => newApOperationId()).toThrow('Secure random');
});

test('a wish keeps its name until it is answered', async () => {
  const wishes = new Wishes();
  const ids: string[] = [];
  const ask = (error?: unknown) =>
    wishes
      .send('confirm', (id) => {
        ids.push(id);
        return error ? Promise.reject(new ApFailure(error)) : Promise.resolve();
      })
      .catch(() => {});
  await ask(refusal());
  await ask(refusal(502));
  await ask(refusal(409, 'AP_OPERATION_BLOCKED'));
  await ask();
  await ask();
  expect(new Set(ids.slice(0, 3)).size).toBe(1);
  expect(new Set(ids).size).toBe(3);
});
