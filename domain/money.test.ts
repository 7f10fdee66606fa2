import { expect, test } from 'vitest';
import { exact, minus, moneyText, percentOf, plus, readExact, rounded, times, withoutTax } from './money.ts';

test.each([
  ['1234.56', '1234.56'],
  ['1.234,56', '1234.56'],
  ['1,234.56', '1234.56'],
  ['12,5', '12.50'],
  ['-0.005', '-0.01'],
  [' 19.99 kom', '19.99'],
  [1e21, '1000000000000000000000.00'],
  [1.5e-7, '0.00'],
  ['.5', '0.50']
])('reads %s as %s', (typed, money) => expect(moneyText(typed)).toBe(money));

test.each(['', 'abc', null, undefined, '-', Number.NaN])('%s is no number', (value) =>
  expect(readExact(value)).toBeUndefined()
);

test('halves go away from zero, also where a binary fraction lies just below them', () => {
  expect([1.005, 2.675, -1.005, 8.345].map(rounded)).toEqual([1.01, 2.68, -1.01, 8.35]);
});

test('a long sum keeps every cent', () => {
  const sum = plus(...Array.from({ length: 1000 }, () => exact(0.1)));
  expect(moneyText(minus(sum, exact(100)))).toBe('0.00');
  expect(moneyText(percentOf(times(exact('19.99'), exact(3)), exact(10)))).toBe('6.00');
});

test('the part without tax', () => {
  expect(moneyText(withoutTax(120, '20'))).toBe('100.00');
  expect(moneyText(withoutTax('100.00', '8.5'))).toBe('92.17');
  expect(moneyText(withoutTax(50, 0))).toBe('50.00');
});
