import { expect, test } from 'vitest';
import { taxCategoryForRate } from './tax.ts';

test.each([
  ['20', 'E', 'S20'],
  [10, undefined, 'S10'],
  ['8', '', 'S'],
  ['0', 'oe', 'OE'],
  ['0', 'S20', 'Z'],
  ['', 'N', 'N'],
  ['-5', 'K', 'K'],
  ['dvadeset', undefined, 'Z']
])('a rate of "%s" on a line of category "%s" makes it %s', (rate, current, category) => {
  expect(taxCategoryForRate(rate, current)).toBe(category);
});
