import { expect, test } from 'vitest';
import { validateInvoiceLine } from './invoice-line-check.ts';

const sound = { jm_price: '19.99', quantity: 3, tax_category: 'S20', tax: '20', jm: 'H87' };

test.each([
  ['a sound line', {}, []],
  ['amounts as people type them', { jm_price: '1.250,50', quantity: '2,5', tax: '20.00', jm: 'kom' }, []],
  ['a category in small letters', { tax_category: ' oe ', tax: '0' }, []],
  ['a category without a fixed rate', { tax_category: 'S', tax: '22' }, []],
  ['the same without tax', { tax_category: 'S', tax: '0' }, ['tax_rate_invalid']],
  ['another rate than the category has', { tax: '10' }, ['tax_rate_invalid']],
  ['no rate', { tax_category: 'Z', tax: '' }, ['tax_rate_invalid']],
  ['an unknown category', { tax_category: 'X', tax: '7' }, ['tax_category_invalid']],
  ['a correction', { tax_category: 'N', tax: '0', quantity: -1 }, []],
  ['a correction of two', { tax_category: 'N', tax: '0', quantity: -2 }, ['quantity_n_exact']],
  ['a unit that is none', { jm: 'komada' }, ['unit_invalid']],
  [
    'an empty line',
    { jm_price: '', quantity: '', tax_category: '', tax: '', jm: '' },
    ['price_positive', 'tax_category_invalid', 'quantity_positive', 'unit_required']
  ]
])('%s', (_case, changes, errors) => {
  expect(validateInvoiceLine({ ...sound, ...changes }).errors).toEqual(errors);
});

test('only the given units count, where any are given', () => {
  expect(validateInvoiceLine(sound, ['KGM']).errors).toEqual(['unit_invalid']);
  expect(validateInvoiceLine(sound, []).errors).toEqual([]);
});
