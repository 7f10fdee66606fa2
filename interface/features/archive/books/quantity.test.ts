/*
 * Checks the Serbian plural of units.
 */
import { expect, test } from 'vitest';
import { serbianPluralForm } from './quantity.ts';

// 111 goes by its last two digits, 11, and so takes 'fascikli', unlike 101. Text counts as 0, and
// -3 as 3.
test.each<[form: string, counts: unknown[]]>([
  ['fascikla', [1, 21, 101]],
  ['fascikle', [2, 3, 4, 22, 104, -3]],
  ['fascikli', [0, 5, 11, 12, 13, 14, 111, 112, 1.5, 'mnogo']]
])('%s', (form, counts) => {
  for (const count of counts) expect(serbianPluralForm(count, 'fascikla'), String(count)).toBe(form);
});

test('a unit that nobody inflects stays as it is', () => {
  expect(serbianPluralForm(3, 'paleta')).toBe('paleta');
});
