import { expect, test } from 'vitest';
import { searchHelpArticles } from './search.ts';

const groups = [{ id: 'invoicing', title: 'Fakturisanje', description: 'Od partnera do storniranja' }];
const guide = {
  groupId: 'invoicing',
  title: 'Članarina',
  keywords: ['pdv'],
  article: { paragraphs: ['Prvi', 'Otvorite listu'] }
};

test.each([
  ['', true],
  ['  PDV ', true],
  ['Č', true],
  ['c', false],
  ['PARTNERA', true],
  ['listu', true],
  ['avans', false]
])('“%s” finds the guide: %s', (query, found) => {
  expect(searchHelpArticles(guide, query, groups)).toBe(found);
});

test('a guide of an unknown group is searched without one', () => {
  expect(searchHelpArticles({ groupId: 'gone', title: 'Avans' }, 'avans', groups)).toBe(true);
});
