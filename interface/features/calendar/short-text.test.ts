import { expect, test } from 'vitest';
import { shortText } from './short-text.ts';

test('a description of 80 characters is whole, a longer one is cut', () => {
  const whole = 'a'.repeat(80);
  expect(shortText(whole)).toBe(whole);
  expect(shortText(`${whole}b`)).toBe(`${whole}...`);
});
