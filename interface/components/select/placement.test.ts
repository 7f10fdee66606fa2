import { expect, test } from 'vitest';
import { placeDropdown } from './placement.ts';

const viewport = { width: 1000, height: 800 };
const trigger = (place: { above?: number; below?: number; left?: number; width?: number }) => ({
  top: (place.above ?? 100) + 12,
  bottom: viewport.height - (place.below ?? 600) - 12,
  left: place.left ?? 100,
  width: place.width ?? 300
});

test.each([
  ['opens upwards where only that gives room', { below: 200, above: 500 }, { maxHeight: 360, bottom: 292 }],
  [
    'stays below while there is still less room above',
    { below: 200, above: 150 },
    { maxHeight: 200, top: 592 }
  ],
  ['opens downwards with room enough', { below: 240, above: 500 }, { maxHeight: 240, top: 552 }],
  ['is never wider than the window', { left: -50, width: 1200 }, { left: 8, width: 984 }],
  ['moves in from the right edge', { left: 900 }, { left: 692, width: 300 }],
  ['has no negative height outside the window', { above: -100, below: -50 }, { maxHeight: 0 }]
])('a drop-down %s', (_promise, place, expected) => {
  expect(placeDropdown(trigger(place), viewport)).toMatchObject(expected);
});
