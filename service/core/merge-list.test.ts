import { expect, test } from 'vitest';
import { mergeList } from './merge-list.ts';

test.each([
  ['a colleague has added stays', ['a', 'b', 'new'], ['a', 'c'], ['a', 'b'], ['a', 'new', 'c']],
  ['a colleague has removed stays away', ['b'], ['a', 'b', 'c'], ['a', 'b'], ['b', 'c']],
  ['both have added is there once', ['a', 'c'], ['a', 'c'], ['a'], ['a', 'c']],
  ['somebody sends without what he knew replaces all', ['a', 'b'], ['c'], undefined, ['c']]
])('what %s', (_what, stored, wanted, known, merged) => {
  expect(mergeList(stored, wanted, known)).toEqual(merged);
});
