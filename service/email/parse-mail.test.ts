import { expect, test } from 'vitest';
import { textOf } from './parse-mail.ts';

test('a row of tags that never end holds up nobody', () => {
  const start = performance.now();
  for (const tag of ['<', '<a ', '<style ', '<!--']) textOf(tag.repeat(100_000));
  expect(performance.now() - start).toBeLessThan(1000);
  expect(textOf('<style>a {}</style><p title="x">Dobar&nbsp;dan</p>').trim()).toBe('Dobar dan');
});
