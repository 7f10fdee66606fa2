import { expect, test } from 'vitest';
import { withPlaces } from './formats.ts';

test.each([
  ['#,##0 "€";[Red]-#,##0 "€"', '#,##0.00 "€";[Red]-#,##0.00 "€"'],
  ['#,##0 [$€-407]', '#,##0.00 [$€-407]']
])('%s gets places for amounts above and below 0', (format, expected) => {
  expect(withPlaces(format, 18.75)).toBe(expected);
});
