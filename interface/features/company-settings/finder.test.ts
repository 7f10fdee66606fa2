import { expect, test } from 'vitest';
import texts from '../../messages/settings.json' with { type: 'json' };
import { findSubjects } from './finder.ts';

/** The texts as a Serbian reads them. */
function translate(key: string) {
  const [, group = '', id = ''] = key.split('.');
  const known = texts as unknown as Record<string, Record<string, { sr: string }>>;
  return known[group]?.[id]?.sr ?? '';
}

test.each([
  ['iban', ['account']],
  ['pecat', ['signature']],
  ['ko sme', ['rights']],
  ['logo', ['logo']],
  ['LOZINKA', ['signIns']],
  ['lutrija', []]
])('people who look for "%s" find %j', (typed, ids) => {
  expect(findSubjects(typed, translate).map(({ id }) => id)).toEqual(ids);
});
