import { beforeAll, expect, test } from 'vitest';
import { language } from '#core/language.svelte.ts';
import { formatDate, formatMoney, writeMoney } from '#core/format.ts';
import { readCellNumber, setPlaces } from './cell-number.ts';
import { readTypedFormula, showFormula, signInFormula } from './typed-formula.ts';

beforeAll(() => {
  language.code = 'sr';
});

test.each([
  ['5', { value: 5 }],
  ['1.234,50', { value: 1234.5, pattern: '#,##0.00' }],
  ['5.000', { value: 5000, pattern: '#,##0' }],
  ['1.5', { value: 1.5 }],
  ['1234.5', { value: 1234.5 }],
  ['8.30', { value: 8.3, pattern: '0.00' }],
  ['5,0', { value: 5 }],
  ['12,5 %', { value: 0.125, pattern: '0.00%' }],
  // As English invoices have it, and accountants.
  ['1,234.50', { value: 1234.5, pattern: '#,##0.00' }],
  ['1,234,567', { value: 1_234_567, pattern: '#,##0' }],
  ['(1.234,50)', { value: -1234.5, pattern: '#,##0.00' }],
  ['$1,234.50', { value: 1234.5, pattern: '"$"#,##0.00' }],
  ['0,00 RSD', { value: 0, pattern: '#,##0.00 "RSD"' }],
  ['200 din.', { value: 200, pattern: '#,##0 "din."' }],
  ['12.500,00 дин.', { value: 12_500, pattern: '#,##0.00 "дин."' }],
  ['12.500,- RSD', { value: 12_500, pattern: '#,##0",-" "RSD"' }],
  ['50 000', { value: 50_000, pattern: '#,##0' }],
  ['15.3.2027.', { value: 46_461, pattern: 'd.m.yyyy.' }],
  ['15. 3. 2027', { value: 46_461, pattern: 'd. m. yyyy' }],
  ['15. mart 2027', { value: 46_461, pattern: 'd. mmmm yyyy' }],
  ['2027-03-15 12:00', { value: 46_461.5, pattern: 'yyyy-mm-dd hh:mm' }],
  ['7:30', { value: 0.3125, pattern: 'h:mm' }],
  ['36:00', { value: 1.5, pattern: '[h]:mm' }]
])('"%s" is a number', (text, number) => {
  expect(readCellNumber(text)).toEqual(number);
});

test.each([
  ...[
    '31.4.2027',
    '4.15.2',
    '1.234.56',
    '1.',
    '(1)',
    '1/2',
    '10-12',
    '1/2027',
    '12 3 45',
    '1-2-27',
    '12 A',
    '2E5'
  ],
  // Phones, accounts and identity numbers.
  ...['064 123 456', '641 234 567', '0641234567', '+381641234567', '265000000012345678', '265-1234-56', '007']
])('"%s" stays a text', (text) => {
  expect(readCellNumber(text)).toBeUndefined();
});

test.each([
  ['#,##0 "€";[Red]-#,##0 "€"', '#,##0.00 "€";[Red]-#,##0.00 "€"'],
  ['#,##0.0 [$€-407]', '#,##0.00 [$€-407]'],
  ['0%', '0.00%']
])('%s gets places for amounts above and below 0', (format, expected) => {
  expect(setPlaces(format, 2)).toBe(expected);
});

test.each(['sr', 'en', 'de', 'sl'] as const)('what our lists write in "%s" is read', (code) => {
  language.code = code;
  for (const currency of ['RSD', 'EUR', 'USD', 'BAM']) {
    const money = formatMoney({ amount: '-1234.5', currency })!;
    for (const text of [money, writeMoney('-1234.5', currency)])
      expect([text, readCellNumber(text)?.value]).toEqual([text, -1234.5]);
  }
  expect(readCellNumber(formatDate('2027-03-05'))?.value).toBe(46_451);
  language.code = 'sr';
});

test.each([
  ['=SUM(A1;B2*1,5)', '=SUM(A1,B2*1.5)'],
  ['=(A1+A2)*1,2', '=(A1+A2)*1.2'],
  ['=IF(A1>5;"da; 1,5";\'Maj;1,5\'!A1)', '=IF(A1>5,"da; 1,5",\'Maj;1,5\'!A1)'],
  // As others write them, and as the editor shows them again.
  ['=IF(A1>5,10,20)', '=IF(A1>5,10,20)'],
  ['=IF(A1>100.000;1.000,50;2)', '=IF(A1>100000,1000.5,2)'],
  ['=SUM(A1,2)*1.5+SUM({1;2})', '=SUM(A1,2)*1.5+SUM({1;2})'],
  ['=SUBTOTAL(9.B1:B5)', '=SUBTOTAL(9,B1:B5)']
])('the formula %s', (typed, formula) => {
  expect(readTypedFormula(typed)).toBe(formula);
});

test('keys write into a formula what files have there', () => {
  const type = (text: string) => [...text].reduce((before, key) => before + signInFormula(before, key), '');
  expect(type('=IF(A1,5;"da; 1,5";2,5)')).toBe('=IF(A1,5,"da; 1,5",2.5)');
  expect(showFormula('=IF(A1,5,"da; 1,5",2.5,STDEV.S(B1))')).toBe('=IF(A1;5;"da; 1,5";2,5;STDEV.S(B1))');
  expect(readTypedFormula(type('=SUM(1.000,50;2)*100.000+2.5'))).toBe('=SUM(1000.5,2)*100000+2.5');
  expect(type('=VLOOKUP("so",A:B,2,0)+2,5')).toBe('=VLOOKUP("so",A:B,2,0)+2.5');
  expect(type('Cena; 2,5')).toBe('Cena; 2,5');
});
