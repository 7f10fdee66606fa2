import { expect, test } from 'vitest';
import { buildMonthGrid, weekOf } from './month-grid.ts';

test.each([
  ['a 28-day February from Monday on', '2027-02-10', 5, '2027-02-01', '2027-03-07'],
  ['a month that starts on Sunday', '2025-06-30', 6, '2025-05-26', '2025-07-06'],
  ['31 days from Saturday on', '2025-03-01', 6, '2025-02-24', '2025-04-06'],
  ['30 days from Saturday on', '2024-06-15', 5, '2024-05-27', '2024-06-30']
])('%s', (_month, day, weeks, first, last) => {
  const grid = buildMonthGrid(day);
  const cells = grid.flat();
  expect(grid.map((week) => week.length)).toEqual(Array(weeks).fill(7));
  expect([cells[0]?.date, cells.at(-1)?.date]).toEqual([first, last]);
  expect(cells.every(({ date, currentMonth }) => currentMonth === date.startsWith(day.slice(0, 7)))).toBe(
    true
  );
});

test('a week runs from Monday to Sunday, over the new year as well', () => {
  expect(weekOf('2026-01-04')).toEqual([
    '2025-12-29',
    '2025-12-30',
    '2025-12-31',
    '2026-01-01',
    '2026-01-02',
    '2026-01-03',
    '2026-01-04'
  ]);
});
