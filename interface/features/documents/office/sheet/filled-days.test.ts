import { numfmt } from '@univerjs/presets';
import { expect, test } from 'vitest';
import { nextMonths } from './filled-days.ts';

test.each([
  [['2027-01-31', '2027-02-28'], '2027-03-31 2027-04-30'],
  [['2027-01-15', '2027-04-15'], '2027-07-15 2027-10-15'],
  [['2027-01-30', '2027-02-28', '2027-03-30'], '2027-04-30 2027-05-30'],
  [['2027-01-01', '2027-01-08'], undefined]
])('%s go on by whole months', (dates, expected) => {
  const days = dates.map((date) => Number(numfmt.parseDate(date)!.v));
  expect(
    nextMonths(days, 2)
      ?.map((day) => numfmt.format('yyyy-mm-dd', day))
      .join(' ')
  ).toBe(expected);
});
