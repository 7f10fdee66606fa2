/*
 * Checks how typed coordinates are read: a pair gives a place, blank text null, and the rest
 * undefined.
 */
import { expect, test } from 'vitest';
import { readCoordinates } from './coordinates.ts';

const belgrade = { latitude: 44.8163, longitude: 20.4712 };

// In "44,8163, 20,4712" the comma followed by a space parts the two numbers, and the others become
// decimal points.
test.each([
  ['44.8163, 20.4712', belgrade],
  ['44.8163 20.4712', belgrade],
  ['44,8163; 20,4712', belgrade],
  ['44,8163, 20,4712', belgrade],
  ['44.8163°, 20.4712°', belgrade],
  ['-33.9, 18.4', { latitude: -33.9, longitude: 18.4 }],
  [' ', null],
  ['44.8163', undefined],
  ['104.8163, 20.4712', undefined],
  ['44.8163, 20.4712, 3', undefined],
  ['Beograd', undefined]
])('"%s" is read as %j', (text, place) => expect(readCoordinates(text)).toEqual(place));
