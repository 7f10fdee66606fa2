import { expect, test } from 'vitest';
import { guessMapping } from './columns.ts';

test.each([
  [
    ['Property Name', 'Internal-ID', 'Street  Address'],
    ['Property Name', 'Internal-ID', 'Street  Address']
  ],
  [
    ['Šifra', 'Naziv', 'Adresa'],
    ['Naziv', 'Šifra', 'Adresa']
  ],
  // The first one counts, and what nobody knows stays out.
  [
    ['Name', 'property_name', 'Površina'],
    ['Name', '', '']
  ]
])('the columns %j find their fields', (headers, [name, key, address]) => {
  expect(guessMapping(headers)).toMatchObject({
    display_name: name,
    canonical_key: key,
    address_line: address,
    country_code: ''
  });
});
