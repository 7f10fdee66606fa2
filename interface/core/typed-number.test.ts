import { beforeAll, expect, test } from 'vitest';
import { language } from './language.svelte.ts';
import { readTypedNumber } from './typed-number.ts';

beforeAll(() => {
  language.code = 'sr';
});

test.each([
  ['2.150', 2150],
  ['1.248.300,50', 1248300.5],
  ['1 200,5', 1200.5],
  ['12.5', 12.5],
  ['0.125', 0.125],
  [',5', 0.5],
  ['-1', -1],
  ['12 kom', undefined],
  ['1.2.3', undefined],
  ['', undefined]
])('"%s" is read as %s', (text, number) => {
  expect(readTypedNumber(text)).toBe(number);
});
