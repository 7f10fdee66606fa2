import { expect, test } from 'vitest';
import { normalizeIsoDate, parseAmountWithCurrency } from './amount-text.ts';

test.each([
  ['1.234,56 eur', { amount: 1234.56, currency: 'EUR' }],
  ['1,234.56 USD', { amount: 1234.56, currency: 'USD' }],
  ['12,5EUR', { amount: 12.5, currency: 'EUR' }],
  ['1 500 RSD', { amount: 1500, currency: 'RSD' }],
  ['1234.56', undefined],
  ['1.234.567 RSD', undefined],
  [' , RSD', undefined]
])('"%s" is %o', (text, expected) => {
  expect(parseAmountWithCurrency(text)).toEqual(expected);
});

test.each([
  ['05.03.2024', '2024-03-05'],
  ['2024-03-05T10:00:00Z', '2024-03-05'],
  ['March 5, 2024', '2024-03-05'],
  ['uskoro', undefined],
  ['', undefined]
])('"%s" names the day %s', (text, expected) => {
  expect(normalizeIsoDate(text)).toBe(expected);
});
