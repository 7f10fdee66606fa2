/*
 * Checks the borders between the groups of deadlines and the badge that goes with each, against a
 * fixed today.
 */
import { expect, test } from 'vitest';
import { dateCell, groupOf } from './words.ts';

const today = '2026-12-30';

// Seven days ahead, 6 January, is still red and the eighth is yellow. The last row is 31 days
// away, one past the limit, so it gets a plain date.
test.each([
  ['2026-12-29', 'late', 'late', 'red'],
  ['2026-12-30', 'soon', 'daysLeft', 'red'],
  ['2027-01-06', 'soon', 'daysLeft', 'red'],
  ['2027-01-07', 'near', 'daysLeft', 'yellow'],
  ['2027-01-30', 'later', undefined, undefined]
])('%s is %s', (date, group, text, color) => {
  const deadline = { date, state: 'open' } as const;
  expect(groupOf(deadline, today)).toContain(`groups.${group}`);
  const cell = dateCell(deadline, today);
  if (!text) return expect(cell).toBeTypeOf('string');
  expect(cell).toMatchObject({ text: expect.stringContaining(text), props: { color } });
});

test('what is settled presses nobody', () => {
  const deadline = { date: '2026-12-01', state: 'completed' } as const;
  expect(groupOf(deadline, today)).toContain('groups.settled');
  expect(dateCell(deadline, today)).toBeTypeOf('string');
});
