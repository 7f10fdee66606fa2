import { afterEach, expect, test } from 'vitest';
import {
  asHeadline,
  formatAmount,
  formatDate,
  formatDateTime,
  formatMoney,
  formatNumber,
  formatPrice,
  formatSize,
  stableStringify
} from './format.ts';
import { language, type LanguageCode } from './language.svelte.ts';

afterEach(() => {
  language.code = 'sr';
});

/** Formats part numbers and units by blanks that don't break. */
const plain = (text: string | null) => text?.replace(/\s/g, ' ');

test.each([
  ['sr', '1.248.300,50 RSD', '28.05.2025.', '28.05.2025. 11:40', '1,4 MB'],
  ['en', 'RSD 1,248,300.50', '28/05/2025', '28/05/2025, 11:40', '1.4 MB'],
  ['de', '1.248.300,50 RSD', '28.05.2025', '28.05.2025, 11:40', '1,4 MB'],
  ['sl', '1.248.300,50 RSD', '28. 05. 2025', '28. 05. 2025, 11:40', '1,4 MB']
] satisfies [LanguageCode, ...string[]][])('writes money, dates and sizes in "%s"', (code, ...expected) => {
  language.code = code;
  expect(
    [
      formatMoney({ amount: '1248300.5', currency: 'rsd' }),
      formatDate('2025-05-28'),
      formatDateTime(new Date(2025, 4, 28, 11, 40)),
      formatSize(1_468_006)
    ].map(plain)
  ).toEqual(expected);
});

test('groups thousands in every language', () => {
  language.code = 'sl';
  expect([formatAmount(1000), formatPrice(1000), formatNumber(1000)]).toEqual([
    '1.000,00',
    '1.000,00',
    '1.000'
  ]);
});

test('keeps every digit of an exact amount', () => {
  expect(formatAmount('123456789012345678.91')).toBe('123.456.789.012.345.678,91');
});

test.each([
  ['no record', 12],
  ['a list', [12, 'EUR']],
  ['a currency of four letters', { amount: 1, currency: 'EURO' }],
  ['an empty amount', { amount: ' ', currency: 'EUR' }],
  ['an amount that is no number', { amount: '12,5', currency: 'EUR' }]
])('%s is no money', (_case, value) => {
  expect(formatMoney(value)).toBeNull();
});

test.each([
  [0, '0 B'],
  [1023, '1.023 B'],
  [1_048_575, '1 MB'],
  [100 * 1024 ** 3, '100 GB'],
  [null, '']
])('%s bytes are "%s"', (bytes, text) => {
  expect(plain(formatSize(bytes))).toBe(text);
});

test('equal values give equal JSON, whatever the order of their keys', () => {
  expect(stableStringify({ b: 1, a: [2, { d: 1, c: 2 }] })).toBe('{"a":[2,{"c":2,"d":1}],"b":1}');
});

test.each([
  ['Partneri nisu učitani.', 'Partneri nisu učitani'],
  ['Dodata je firma Sava d.o.o.', 'Dodata je firma Sava d.o.o.'],
  ['Nije uspelo. Pokušajte ponovo.', 'Nije uspelo. Pokušajte ponovo.']
])('as a headline "%s" is "%s"', (text, headline) => {
  expect(asHeadline(text)).toBe(headline);
});
