import { expect, test } from 'vitest';
import { moveSegment } from './segments.ts';

test.each([
  ['to the front', 2, 0, 'CABD'],
  ['to the end', 0, 4, 'BCDA'],
  ['forwards, before another', 0, 2, 'BACD'],
  ['to where it is', 1, 2, 'ABCD']
])('a part moves %s', (_where, from, to, result) => {
  expect(moveSegment([...'ABCD'], from, to).join('')).toBe(result);
});
