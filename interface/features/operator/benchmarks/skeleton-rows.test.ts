import { expect, test } from 'vitest';
import { skeletonRows } from './skeleton-rows.ts';

test.each([
  [6, 6],
  [20, 8],
  [-2, 1],
  [0, 3],
  ['many', 3]
])('%s rows show %i bars', (rows, bars) => expect(skeletonRows(rows)).toBe(bars));
