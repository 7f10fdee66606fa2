import { expect, test } from 'vitest';
import { findFreeName, nameSortKey } from './drive-names.ts';

test.each([
  ['Ugovor.pdf', [], 'Ugovor (2).pdf'],
  ['Ugovor (2).pdf', ['Ugovor (2).pdf'], 'Ugovor (3).pdf'],
  ['Kopija.tar.gz', [], 'Kopija (2).tar.gz'],
  ['Dr. Petrović', [], 'Dr. Petrović (2)'],
  ['.env', [], '.env (2)']
])('%s with %j beside it becomes %s', (name, others, free) => {
  expect(findFreeName(name, (other) => others.includes(other))).toBe(free);
});

test('among thousands of copies a free name is found in few tries', () => {
  let tries = 0;
  const name = findFreeName('A.txt', (other) => ++tries > 0 && Number(/\((\d+)\)/.exec(other)?.[1]) <= 5000);
  expect([name, tries < 40]).toEqual(['A (5001).txt', true]);
});

test('names stand in the order in which people count and spell', () => {
  const names = ['slika 10', 'Šabac', 'slika 9', 'čačak', 'cacak 2', 'Slika 09a'];
  const sorted = names.toSorted((one, other) => (nameSortKey(one) < nameSortKey(other) ? -1 : 1));
  expect(sorted).toEqual(['čačak', 'cacak 2', 'Šabac', 'slika 9', 'Slika 09a', 'slika 10']);
});
