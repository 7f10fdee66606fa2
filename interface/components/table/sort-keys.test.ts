import { expect, test } from 'vitest';
import { dateSortKey, numberSortKey } from './sort-keys.ts';

const local = (...parts: [number, number, number, number?, number?]) => new Date(...parts).getTime();

test.each([
  ['2024-05-01', Date.UTC(2024, 4, 1)],
  ['2024-05-01T10:00:00', local(2024, 4, 1, 10)],
  ['2024-13-77', -Infinity],
  ['01.02.2024.', local(2024, 1, 1)],
  ['1/2/2024 9:05', local(2024, 1, 1, 9, 5)],
  ['28.05.2025. 11:40', local(2025, 4, 28, 11, 40)],
  ['08. 05. 2025, 11:40', local(2025, 4, 8, 11, 40)],
  ['01.02/2024', local(2024, 1, 1)],
  ['01.02.2024T10:00', local(2024, 1, 1)],
  ['31.2.2024', local(2024, 2, 2)],
  ['soon', -Infinity],
  ['   ', -Infinity],
  [null, -Infinity],
  [new Date(5), 5]
])('reads the date %s', (value, key) => {
  expect(dateSortKey(value)).toBe(key);
});

test.each([
  ['1.248.300,00 RSD', 'sr-Latn-RS', 1248300],
  ['1.248', 'sr-Latn-RS', 1248],
  ['1.248', 'en-GB', 1.248],
  ['1,248,300.50', 'en-GB', 1248300.5],
  ['0.85', 'sr-Latn-RS', 0.85],
  ['1234.567', 'de-DE', 1234.567],
  ['−12,5 %', 'sl-SI', -12.5],
  ['1 248 300,5', 'sr-Latn-RS', 1248300.5],
  [0, 'sr-Latn-RS', 0],
  ['—', 'sr-Latn-RS', -Infinity]
])('reads the number %s in %s', (value, locale, key) => {
  expect(numberSortKey(value, locale)).toBe(key);
});
