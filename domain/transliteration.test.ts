import { expect, test } from 'vitest';
import { cyrillicToLatin } from './transliteration.ts';

test.each([
  ['Ђорђе Чичановић, Шабац 15', 'Đorđe Čičanović, Šabac 15'],
  ['Љубав њој Џеп', 'LJubav njoj DŽep'],
  ['Žika Čvorović', 'Žika Čvorović'],
  ['ы остаје', 'ы ostaje']
])('writes %s as %s', (text, expected) => {
  expect(cyrillicToLatin(text)).toBe(expected);
});
