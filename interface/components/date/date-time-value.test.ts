import { expect, test } from 'vitest';
import { joinDateTime, splitDateTime } from './date-time-value.ts';

test.each([
  ['2024-05-01T09:30:15', '2024-05-01T09:30'],
  ['2024-05-01 09:30', '2024-05-01T09:30'],
  ['2024-05-01', '2024-05-01T00:00'],
  ['T09:30', ''],
  ['', '']
])('a field that got %j keeps %j', (stored, kept) => {
  const { date, time } = splitDateTime(stored);
  expect(joinDateTime(date, time)).toBe(kept);
});
