import { expect, test } from 'vitest';
import { formatSpendingAmount } from './amount.ts';
import { monthsOf, periodDays } from './period.ts';

test('a period ends with the current month, whose next one is no longer in it', () => {
  expect(periodDays('1', '2026-01-31')).toEqual({ date_from: '2026-01-01', date_to: '2026-02-01' });
  expect(periodDays('12', '2026-01-31').date_from).toBe('2025-02-01');
  expect(monthsOf('3', '2026-01-31')).toEqual(['2025-11', '2025-12', '2026-01']);
});

test.each([
  [undefined, 'RSD', /^-$/],
  [0, 'EUR', /^0,00\sEUR$/],
  ['1234.5', undefined, /^1\.234,50\sRSD$/],
  [1234.5, 'euro', /^1\.234,50 euro$/]
])('%j in %j is written as an amount', (value, currency, text) => {
  expect(formatSpendingAmount(value, currency)).toMatch(text);
});
