/*
 * Checks both directions of the conversion: text comes back unchanged from HTML, and neighbouring
 * lines with tabs share one table, in which an empty cell keeps its place.
 */
import { expect, test } from 'vitest';
import { toHtml, toPlainText } from './plain-text.ts';

test.each([
  'Poštovani,\n\n\nšaljemo ponudu.',
  'Artikal\tKoličina\tPopust\nVijak\t10\t\n\nMatica\t\t3',
  'Cene:\nVijak\t10\nPozdrav',
  '- jedan\n  - <dva> & "tri"\n    četiri   pet'
])('a draft opens as it was written: %j', (text) => {
  expect(toPlainText(toHtml(text))).toBe(text);
});

test('rows of a sheet become a table, whose columns every program keeps apart', () => {
  expect(toHtml('Cene:\nVijak\t10\nMatica\t\t3')).toMatch(
    /^Cene:<br><table[^>]*>(<tr>(<td[^>]*>[^<]*<\/td>)+<\/tr>){2}<\/table>$/
  );
});
