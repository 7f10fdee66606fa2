import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { language } from '#core/language.svelte.ts';
import { readCellNumber } from './cell-number.ts';
import { readTypedFormula, signInFormula } from './typed-formula.ts';

beforeAll(() => {
  language.code = 'sr';
  vi.useFakeTimers({ now: new Date(2027, 5, 15) });
});
afterAll(() => vi.useRealTimers());

test.each([
  ['1.234,50', { value: 1234.5, pattern: '#,##0.00' }],
  ['5.000', { value: 5000, pattern: '#,##0' }],
  ['1.5', { value: 1.5 }],
  ['1234.5', { value: 1234.5 }],
  ['5,0', { value: 5 }],
  ['12,5 %', { value: 0.125, pattern: '0.00%' }],
  // The day comes first, as in whole dates.
  ['1/2', { value: 46_419, pattern: 'd/m' }],
  ['4/13', undefined],
  // Dates, phones and accounts are no such numbers.
  ['15.3.2027.', undefined],
  ['064 123 456', undefined],
  ['265000000012345678', undefined]
])('"%s" in a cell', (text, number) => {
  expect(readCellNumber(text)).toEqual(number);
});

test.each([
  ['=SUM(A1;B2*1,5)', '=SUM(A1,B2*1.5)'],
  ['=(A1+A2)*1,2', '=(A1+A2)*1.2'],
  ['=IF(A1>5;"da; 1,5";\'Maj;1,5\'!A1)', '=IF(A1>5,"da; 1,5",\'Maj;1,5\'!A1)'],
  // As others write them, and as the editor shows them again.
  ['=IF(A1>5,10,20)', '=IF(A1>5,10,20)'],
  ['=SUM(A1,2)*1.5+SUM({1;2})', '=SUM(A1,2)*1.5+SUM({1;2})']
])('the formula %s', (typed, formula) => {
  expect(readTypedFormula(typed)).toBe(formula);
});

test('keys write into a formula what files have there', () => {
  const type = (text: string) => [...text].reduce((before, key) => before + signInFormula(before, key), '');
  expect(type('=IF(A1,5;"da; 1,5";2,5)')).toBe('=IF(A1,5,"da; 1,5",2.5)');
  expect(type('Cena; 2,5')).toBe('Cena; 2,5');
});
