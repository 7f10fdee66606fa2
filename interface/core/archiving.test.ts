import { expect, test } from 'vitest';
import { usualStorage } from './archiving.ts';

const place = (id: string, ...units: string[]) => ({
  id,
  storages: units.map((unit) => ({ id: unit, name: unit, document_count: 0, last_added: null }))
});

test.each([
  ['the only unit of the only place', [place('a', 'a1')], null, { location: 'a', storage: 'a1' }],
  [
    'of two units that of the last time',
    [place('a', 'a1', 'a2')],
    ['a', 'a2'],
    { location: 'a', storage: 'a2' }
  ],
  ['none without a last time', [place('a', 'a1', 'a2')], null, undefined],
  ['none where that unit is gone', [place('a', 'a1'), place('b', 'b1')], ['a', 'b1'], undefined],
  ['none where what is remembered is no choice', [place('a'), place('b')], 'broken', undefined]
])('paper lies in %s', (_where, places, remembered, choice) => {
  const last = Array.isArray(remembered) ? { location: remembered[0], storage: remembered[1] } : remembered;
  expect(usualStorage(places, last)).toEqual(choice);
});
