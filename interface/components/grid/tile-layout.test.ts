import { expect, test } from 'vitest';
import { nextPlace, TileLayout } from './tile-layout.ts';

// Four folders as strips and seven files as tiles, three of either beside each other.
const layout = new TileLayout(
  [
    { count: 4, leastWidth: 100, height: 40 },
    { count: 7, leastWidth: 100, height: 200 }
  ],
  3 * 100 + 2 * 8
);

test('sections start on a row of their own', () => {
  expect(layout.rows.map(({ first, count, top }) => [first, count, top])).toEqual([
    [0, 3, 0],
    [3, 1, 48],
    [4, 3, 104],
    [7, 3, 312],
    [10, 1, 520]
  ]);
  expect(layout.height).toBe(720);
});

test.each([
  ['to the next row of the same column', 4, 'ArrowDown', 7],
  ['to the nearest one where the row below is shorter', 9, 'ArrowDown', 10],
  ['on the last row to the next in order, as far as there is one', 10, 'ArrowDown', 10],
  ['from the files up to the folders', 5, 'ArrowUp', 3],
  ['past the end of a row', 2, 'ArrowRight', 3],
  ['nowhere from the first tile', 0, 'ArrowLeft', 0],
  ['to the last tile', 0, 'End', 10]
])('a key leads %s', (_promise, place, key, target) => {
  expect(nextPlace(layout.rects, place, key)).toBe(target);
});

test('a drawn rectangle finds tiles that were never drawn', () => {
  expect(layout.placesWithin({ left: 110, top: 150, width: 150, height: 300 })).toEqual([5, 6, 8, 9]);
  expect(layout.placesWithin({ left: 101, top: 0, width: 6, height: 720 })).toEqual([]);
});

test('only rows in sight are drawn', () => {
  expect(layout.rowsBetween(100, 320).map(({ number }) => number)).toEqual([2, 3]);
  expect(layout.rowsBetween(2000, 2400)).toEqual([]);
});
