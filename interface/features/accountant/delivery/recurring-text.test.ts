/*
 * Pins down what is learnt from a subject and a filename: reply prefixes and numbers go, the
 * longest remaining part stays, and the extension is in small letters.
 */
import { expect, test } from 'vitest';
import { patternOf, recurringText } from './recurring-text.ts';

test.each([
  ['Izvod br. 118 od 12.06.2026.', 'Izvod br'],
  ['Re: Fwd: Račun 2026-06 za struju', 'za struju'],
  ['118/2026', '']
])('of "%s" stays what the next one has, too', (subject, recurring) => {
  expect(recurringText(subject)).toBe(recurring);
});

// A dotted number before the ending leaves no text.
test.each([
  ['Izvod_118.PDF', { filename_contains: 'Izvod', extension: 'pdf' }],
  ['2026.06.izvod', { filename_contains: '', extension: 'izvod' }],
  ['potvrda', { filename_contains: 'potvrda', extension: '' }]
])('the next file is known by its name: %s', (filename, pattern) => {
  expect(patternOf(filename)).toEqual(pattern);
});
