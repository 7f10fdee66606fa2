import { expect, test } from 'vitest';
import { countryName, listCountries } from './countries.ts';

test('frequent countries keep their order, the others follow once each, by name', () => {
  const { frequent, others } = listCountries('sr-Latn-RS', ['SI', 'AT']);
  expect(frequent.map((country) => country.name)).toEqual(['Slovenija', 'Austrija']);

  const names = others.map((country) => country.name);
  expect(names).not.toContain('Austrija');
  expect(names.indexOf('Crna Gora')).toBeLessThan(names.indexOf('Čad'));
  expect(names.indexOf('Čile')).toBeLessThan(names.indexOf('Danska'));
});

test.each([
  ['DE', 'Nemačka'],
  ['Nemacka', 'Nemacka'],
  ['', '']
])('the country %j is called %j', (code, name) => {
  expect(countryName(code, 'sr-Latn-RS')).toBe(name);
});
