import { expect, test } from 'vitest';
import { fiscalPeriodRange, isLatest, monthBeside } from './period.ts';

test.each([
  ['this_month', '2026-12-31', '2026-12-01', '2027-01-01'],
  ['last_month', '2026-01-15', '2025-12-01', '2026-01-01'],
  ['this_quarter', '2026-05-31', '2026-04-01', '2026-07-01'],
  ['last_quarter', '2026-02-28', '2025-10-01', '2026-01-01'],
  ['this_year', '2026-03-31', '2026-01-01', '2027-01-01'],
  ['all_time', '2026-03-31', '1970-01-01', '2100-01-01'],
  ['2025-04', '2026-03-31', '2025-04-01', '2025-05-01'],
  ['something else', '2026-03-31', '2026-03-01', '2026-04-01']
])('%s on %s', (period, today, from, to) => {
  expect(fiscalPeriodRange(period, today)).toEqual({ from, to });
});

test('one goes from month to month, but not into the future', () => {
  expect(monthBeside('this_month', -1, '2026-01-20')).toBe('2025-12');
  expect(monthBeside('2025-12', 1, '2026-01-20')).toBe('this_month');
  expect(monthBeside('last_quarter', 1, '2026-05-20')).toBe('2026-04');
  expect(isLatest('this_month', '2026-01-31')).toBe(true);
  expect(isLatest('2025-12', '2026-01-01')).toBe(false);
});
