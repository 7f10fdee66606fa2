/*
 * Pins how values of each data type read, from money and dates down to the fallback for an empty
 * one.
 */
import { expect, test } from 'vitest';
import { formatReviewValue } from './value-text.ts';

test.each<[unknown, string, string]>([
  [{ amount: 1150, currency: 'EUR' }, 'money', '1.150,00 EUR'],
  ['2027-06-15', 'date', '15.06.2027.'],
  [{ date: '2027-06-15' }, 'date', '15.06.2027.'],
  ['2027-6-5', 'date', '2027-6-5'],
  [1964, 'integer', '1964'],
  [12_500.5, 'decimal', '12.500,5'],
  ['90 dana', 'integer', '90 dana'],
  [0, 'integer', '0'],
  [false, 'boolean', 'common.no'],
  [{ a: 1 }, 'json', '{"a":1}'],
  ['C', 'string', 'C'],
  ['', 'string', '-'],
  [null, 'money', '-']
])('%j as "%s" reads %s', (value, dataType, text) => {
  // The text may hold no-break spaces, so they become plain ones before the comparison.
  expect(formatReviewValue(value, dataType, '-').replaceAll('\u00A0', ' ')).toBe(text);
});
