import { expect, test } from 'vitest';
import { srbPlural } from './plural.ts';

test('follows the Serbian plural rule', () => {
  const form = (count: number) => srbPlural(count, 'stavka', 'stavke', 'stavki');
  expect([1, 21, 101].map(form)).toEqual(['stavka', 'stavka', 'stavka']);
  expect([2, 4, 22].map(form)).toEqual(['stavke', 'stavke', 'stavke']);
  expect([0, 5, 11, 12, 25, 111].map(form)).toEqual(Array(6).fill('stavki'));
});
