import { expect, test } from 'vitest';
import { isPeriod, periodOf } from './sync-period.ts';

test.each([
  ['lastWeek', '2025-03-03', '2025-02-25', '2025-03-03'],
  ['thisMonth', '2025-03-01', '2025-03-01', '2025-03-01'],
  ['lastMonth', '2025-03-31', '2025-02-01', '2025-02-28'],
  ['lastMonth', '2025-01-05', '2024-12-01', '2024-12-31'],
  ['lastQuarter', '2025-05-31', '2025-02-28', '2025-05-31']
] as const)('"%s" on %s is %s to %s', (preset, today, from, to) => {
  expect(periodOf(preset, today)).toEqual({ from_date: from, to_date: to });
});

test.each([
  ['2025-03-01', '2025-03-01', true],
  ['2025-03-02', '2025-03-01', false],
  ['', '2025-03-01', false]
])('%s to %s: %s', (from, to, expected) => {
  expect(isPeriod({ from_date: from, to_date: to })).toBe(expected);
});
