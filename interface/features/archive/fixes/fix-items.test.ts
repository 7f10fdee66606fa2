/*
 * Checks the order of the groups, and that long texts are cut by letters.
 */
import { expect, test } from 'vitest';
import { groupByIssue, shorten } from './fix-items.ts';

test('groups come in their order, without the empty ones', () => {
  const items = [
    { id: '1', issue: 'place' },
    { id: '2', issue: 'code' },
    { id: '3', issue: 'place' }
  ] as const;
  const groups = groupByIssue([...items], ['code', 'quantity', 'place']);
  expect(groups.map(({ issue, items: found }) => [issue, found.length])).toEqual([
    ['code', 1],
    ['place', 2]
  ]);
});

// An emoji takes two UTF-16 units, so a cut by units would leave 30 of the 61 and not 60.
test.each([
  ['', '-'],
  ['š'.repeat(60), 'š'.repeat(60)],
  ['😀'.repeat(61), `${'😀'.repeat(60)}…`]
])('%s is shown as %s', (text, shown) => {
  expect(shorten(text)).toBe(shown);
});
