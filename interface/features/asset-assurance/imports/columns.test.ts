import { expect, test } from 'vitest';
import realEstate from '../../../messages/realEstate.json' with { type: 'json' };
import assetAssurance from '../../../messages/assetAssurance.json' with { type: 'json' };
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

test.each(['sr', 'en', 'de', 'sl'] as const)(
  'a table with the page’s own labels in "%s" needs no help',
  (language) => {
    const { propertyName, internalId } = realEstate.portfolios;
    const labels = {
      display_name: propertyName,
      canonical_key: internalId,
      ...assetAssurance.imports.fields
    };
    const headers = Object.entries(labels).map(([field, texts]) => [field, texts[language]]);
    expect(guessMapping(headers.map(([, header]) => header!))).toEqual(Object.fromEntries(headers));
  }
);
