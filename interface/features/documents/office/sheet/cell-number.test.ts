import { beforeAll, expect, test } from 'vitest';
import { language } from '#core/language.svelte.ts';
import { readCellNumber } from './cell-number.ts';

beforeAll(() => {
  language.code = 'sr';
});

test.each([
  ['1.234,50', { value: 1234.5, pattern: '#,##0.00' }],
  ['5.000', { value: 5000, pattern: '#,##0' }],
  ['1.5', { value: 1.5 }],
  ['1234.5', { value: 1234.5 }],
  ['5,0', { value: 5 }],
  ['12,5 %', { value: 0.125, pattern: '0.00%' }],
  // Dates, phones and accounts are no such numbers.
  ['15.3.2027.', undefined],
  ['064 123 456', undefined],
  ['265000000012345678', undefined]
])('"%s" in a cell', (text, number) => {
  expect(readCellNumber(text)).toEqual(number);
});
