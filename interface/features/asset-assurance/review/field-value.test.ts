/*
 * Pins down which typed texts become a value, which are refused and for what reason, and how local
 * number notation is turned into a literal beforehand.
 */
import { expect, test } from 'vitest';
import { parseReviewedFieldValue, toLiteral } from './field-value.ts';

type Entry = [dataType: string, text: string, currency?: string, choice?: string];

// Integer and decimal share one branch built on Number(), so 1.5 passes as an integer and blank
// text gives 0.
test.each<[Entry, unknown]>([
  [['decimal', '12.5'], 12.5],
  [['decimal', ' 1e3 '], 1000],
  [['decimal', '.5'], 0.5],
  [['decimal', '5.'], 5],
  [['decimal', '-007'], -7],
  [['integer', '0x1F'], 31],
  [['integer', '0B101'], 5],
  [['integer', '1.5'], 1.5],
  [['integer', '\u2003\n'], 0],
  [['money', '100', ' eur '], { amount: 100, currency: 'EUR' }],
  [['boolean', '', '', 'true'], true],
  [['boolean', 'true', '', 'false'], false],
  [['string', ' Pekara Žito '], 'Pekara Žito'],
  [['date', ' 2027-06-15 '], '2027-06-15'],
  [['paragraph', ' a '], 'a']
])('%j is taken as %j', (entry, value) => {
  expect(parseReviewedFieldValue(...entry)).toEqual(value);
});

// Money tests for blank text itself, since Number(' ') is 0 and would pass; 1e999 becomes Infinity
// and fails the finite check. A boolean reads only the choice, never the text.
test.each<[Entry, string]>([
  [['decimal', '12,5'], 'number'],
  [['decimal', '1_000'], 'number'],
  [['decimal', '.'], 'number'],
  [['decimal', '12 m2'], 'number'],
  [['decimal', '1e999'], 'number'],
  [['decimal', '-Infinity'], 'number'],
  [['integer', '-0x10'], 'number'],
  [['money', ' ', 'EUR'], 'money'],
  [['money', '€100', 'EUR'], 'money'],
  [['money', '100', 'EU'], 'money'],
  [['money', '100', 'EURO'], 'money'],
  [['money', '100', '€'], 'money'],
  [['boolean', 'true'], 'boolean'],
  [['json', '{}'], 'unsupported structured value']
])('%j is refused: %s', (entry, reason) => {
  expect(() => parseReviewedFieldValue(...entry)).toThrow(expect.objectContaining({ reason }));
});

test('an amount in the user’s own notation keeps its size', () => {
  const amounts = ['1.150,50', '1.150', '12,5', '12.5', '0x1F', '12 m2'];
  // Text that can't be read as a number comes back unchanged, which leaves '12 m2' for the parser
  // to refuse.
  expect(amounts.map(toLiteral)).toEqual(['1150.5', '1150', '12.5', '12.5', '0x1F', '12 m2']);
});
