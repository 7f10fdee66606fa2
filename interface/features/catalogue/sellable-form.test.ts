import { beforeAll, expect, test } from 'vitest';
import { language } from '#core/language.svelte.ts';
import { findSellableFault, newSellableForm, recordOf } from './sellable-form.ts';

beforeAll(() => {
  language.code = 'sr';
});

const typed = { name: ' Dizalica ', sifra: 'D-1', price: '1.248,50' };
const domestic = { ...newSellableForm('rs', 'RSD'), ...typed };
const foreign = { ...newSellableForm('eu', 'EUR'), ...typed, jm: 'kos', tax: '9,5' };

test.each([
  ['a domestic article', 'rs', domestic, undefined],
  ['no readable price', 'rs', { ...domestic, price: '12 dinara' }, 'price'],
  ['no code', 'rs', { ...domestic, sifra: ' ' }, 'sifra'],
  ['an article abroad', 'eu', foreign, undefined],
  ['no rate', 'eu', { ...foreign, tax: '' }, 'tax'],
  ['an impossible rate', 'eu', { ...foreign, tax: '120' }, 'tax']
] as const)('%s', (_case, region, form, field) => {
  expect(findSellableFault(form, region)?.field).toBe(field);
});

test('an article is stored with numbers, and abroad with the category of its rate', () => {
  expect(recordOf(domestic, 'rs')).toMatchObject({
    name: 'Dizalica',
    jm_price: 1248.5,
    tax_category: 'S20',
    tax: '20'
  });
  expect(recordOf(foreign, 'eu')).toMatchObject({ tax_category: 'S', tax: '9.5' });
  expect(recordOf({ ...foreign, tax: '0' }, 'eu')).toMatchObject({ tax_category: 'Z', tax: '0' });
});
