import { expect, test } from 'vitest';
import { periodLabel, stepPeriod } from './period.ts';

test('a label names its period in the language of the page', () => {
  expect(periodLabel('month', '2025-05-28', 'en-GB')).toBe('May 2025');
  expect(periodLabel('day', '2025-05-28', 'en-GB')).toMatch(/^Wednesday,? 28 May 2025$/);
  expect(periodLabel('week', '2025-12-30', 'en-GB'), 'the year of its last day').toBe('29 Dec - 4 Jan, 2026');
  expect(periodLabel('month', '2025-05-28', 'sr-Latn-RS')).toBe('maj 2025.');
});

test('a step from the end of a long month stays in the next one', () => {
  expect(stepPeriod('month', '2025-01-31', 1)).toBe('2025-02-28');
  expect(stepPeriod('week', '2025-01-01', -1)).toBe('2024-12-25');
  expect(stepPeriod('day', '2024-02-28', 1)).toBe('2024-02-29');
});
