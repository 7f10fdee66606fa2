/*
 * Checks how a document type gets its key: from the catalogue where that knows the type, otherwise
 * from its name written in plain letters, and with a number behind it where another type holds the
 * key.
 */
import { expect, test } from 'vitest';
import type { PortfolioDocumentType } from '#contract/assurance-settings.ts';
import { keyForType } from './keys.ts';

const type = (name: string, key = '', retired = false) =>
  ({ key, name, aliasesText: '', retired }) as PortfolioDocumentType;

test.each([
  ['what the catalogue has takes its key', 'Upotrebna dozvola', [], 'occupancy_permit'],
  ['another type is called by its name', 'Zapisnik o ključevima', [], 'zapisnik_o_kljucevima'],
  [
    'a retired type keeps its key to itself',
    'Polisa osiguranja',
    [type('Stara polisa', 'insurance', true)],
    'insurance_2'
  ],
  ['a name without letters has a key all the same', '№ 5?', [type('?', 'type')], '5']
])('%s', (_promise, name, others, key) => {
  expect(keyForType(type(name), others)).toBe(key);
});
