import { expect, test } from 'vitest';
import { workOf } from '#tests/work.ts';
import { textOf } from './parse-mail.ts';

test('a row of tags that never end holds up nobody', async () => {
  const tags = ['<', '<a ', '<style ', '<!--'];
  expect(await workOf(() => tags.forEach((tag) => textOf(tag.repeat(100_000))))).toBeLessThan(1000);
  expect(textOf('<style>a {}</style><p title="x">Dobar&nbsp;dan</p>').trim()).toBe('Dobar dan');
});
