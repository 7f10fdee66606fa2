/*
 * Checks how properties get from their data to markers: placing, fitting the view, gathering near
 * ones and looking up addresses. All but the last test call pure functions with real coordinates;
 * the last runs Locating with a resolver that fails midway.
 */
import { expect, test } from 'vitest';
import { gather, zoomThatParts } from './clusters.ts';
import { Locating } from './locating.svelte.ts';
import { placeProperties, type Location, type Property } from './placing.ts';
import { boundsOf, fit, flatten, toWindow } from './projection.ts';

/**
 * Has neither coordinates nor city, so a test names just what it is about.
 */
const property = (more: Partial<Property>): Property => ({
  id: 'a',
  display_name: 'A',
  address: '',
  city: '',
  country_code: 'RS',
  latitude: null,
  longitude: null,
  ...more
});
/**
 * The key is the default id of property, so this location belongs to it unless a test changes the
 * id.
 */
const located = (more: Partial<Location>) =>
  new Map([['a', { status: 'located', latitude: 44.9, longitude: 20.1, precision: 'address', ...more }]]);
const belgrade = { lat: 44.804, lng: 20.465, approximate: true, precision: 'city' };

// The rows follow the order in which placing falls back: own coordinates, found address, town,
// nothing. Latitude 89 counts as no place because the flat map is cut off at 85 degrees.
test.each<[string, Partial<Property>, ReadonlyMap<string, Location>, object | undefined]>([
  [
    'at its own coordinates, whatever its address was found to be',
    { latitude: 44.5, longitude: 20.5, city: 'Beograd' },
    located({}),
    { lat: 44.5, lng: 20.5, approximate: false, precision: 'coordinates' }
  ],
  ['where its address was found', { city: 'Beograd' }, located({}), { lat: 44.9, approximate: false }],
  [
    'roughly where only its area was found',
    {},
    located({ precision: 'city' }),
    { lat: 44.9, approximate: true }
  ],
  [
    'in its town, where the address has no place on a map',
    { city: 'beograd' },
    located({ latitude: 89 }),
    belgrade
  ],
  [
    'in its town, where the address was not found',
    { city: 'Beograd' },
    located({ status: 'unknown' }),
    belgrade
  ],
  ['in the town that a part of it belongs to', { city: 'Beograd-Palilula' }, new Map(), belgrade],
  [
    'in a town that people call by its first name',
    { city: 'Krems', country_code: 'AT' },
    new Map(),
    { lat: 48.409 }
  ],
  ['nowhere, if its town is not known', { city: 'Atlantida' }, new Map(), undefined]
])('a property stands %s', (_where, given, locations, point) => {
  const [placed] = placeProperties([property(given)], locations);
  // Only the fields that a row names are compared, so a row may leave out the rest.
  if (point) expect(placed).toMatchObject(point);
  else expect(placed).toBeUndefined();
});

test('places on both sides of the date line are neighbours', () => {
  const bounds = boundsOf([
    { lat: 10, lng: 179 },
    { lat: 12, lng: -179 }
  ]);
  // -179 is turned to 181, which leaves gaps of 2 and 358 degrees. The range leaves out the wider
  // gap, so it runs from 179 to 181 and not around the world.
  expect(bounds).toEqual({ south: 10, north: 12, west: 179, east: 181 });
});

test('the view that was fitted shows all places, with a margin', () => {
  const size = { width: 980, height: 372 };
  const spots = [
    { lat: 44.8163, lng: 20.4712 },
    { lat: 44.8594, lng: 20.6402 },
    { lat: 44.8741, lng: 20.0916 }
  ];
  const view = fit(boundsOf(spots), size);
  for (const spot of spots) {
    const { left, top } = toWindow(flatten(spot), view, size);
    // The default margin of fit is 48 pixels, and the outermost places can lie exactly on it; 47
    // leaves one pixel for rounding.
    expect(left).toBeGreaterThan(47);
    expect(left).toBeLessThan(size.width - 47);
    expect(top).toBeGreaterThan(47);
    expect(top).toBeLessThan(size.height - 47);
  }
});

test('near properties share a marker until the map is close enough', () => {
  const near = placeProperties([
    property({ id: 'a', latitude: 44.8438, longitude: 20.4094 }),
    property({ id: 'b', latitude: 44.8462, longitude: 20.4155 })
  ]);
  // At zoom 13 the two lie about 41 pixels apart, below the reach of 44, and at zoom 14 about 81,
  // so they part at 14.
  const parts = zoomThatParts(near, 18);
  expect([gather(near, parts - 1).length, gather(near, parts).length]).toEqual([1, 2]);
});

test('addresses are looked up one by one, never without need, and what was found outlives a failure', async () => {
  const asked: string[] = [];
  const locating = new Locating();
  const properties = ['a', 'b', 'c', 'd'].map((id) => property({ id }));
  // This one has coordinates and must be skipped, which is why a is missing from what was asked.
  properties[0] = property({ id: 'a', latitude: 44, longitude: 20 });
  const resolve = (id: string) => {
    asked.push(id);
    // Thrown at once rather than as a rejected promise; run catches both, since the call itself is
    // inside its try.
    if (id === 'c') throw new Error('down');
    return Promise.resolve({ status: 'located', latitude: 45, longitude: 20, precision: 'address' });
  };
  await locating.run(properties, resolve, new AbortController().signal);
  // The failure at c ends the whole loop, so d is never asked.
  expect(asked).toEqual(['b', 'c']);
  // What was found is stored after each answer, so b stays although c failed.
  expect([...locating.found.keys()]).toEqual(['b']);
  expect([locating.hasFailed, locating.isRunning]).toEqual([true, false]);
});
