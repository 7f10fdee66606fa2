import { expect, test } from 'vitest';
import { computeLine, computeTotals, findLineFault, withTaxCategory } from './invoice-lines.ts';

const line = { jm_price: 100, quantity: 1, tax_category: 'S20', tax: '20' };

test.each([
  [
    'takes a discount in money before tax',
    { quantity: 3, allowance_charge_amount: 50 },
    { discount: 50, total: 250, pdv: 50, total_with_pdv: 300 }
  ],
  ['takes a discount in percent', { quantity: 3, discount_pct: '10' }, { discount: 30, total: 270 }],
  [
    'prefers the discount in money',
    { discount_pct: 10, allowance_charge_amount: '5' },
    { discount: 5, total: 95 }
  ],
  ['is never worth less than nothing', { allowance_charge_amount: 500 }, { discount: 100, total: 0, pdv: 0 }],
  ['reads no quantity as one', { quantity: 'abc' }, { quantity: 1, total: 100 }],
  [
    'takes back without discount as a correction',
    { jm_price: 40, quantity: 7, tax_category: 'N', tax: 0, discount_pct: 10, allowance_charge_amount: 5 },
    { quantity: -1, discount: 0, total: -40, total_with_pdv: -40 }
  ],
  [
    'rounds its gross amount once, from unrounded parts',
    { jm_price: '19.99', quantity: 3, discount_pct: 10 },
    { total: 53.97, pdv: 10.79, total_with_pdv: 64.77 }
  ]
])('a line %s', (_promise, change, amounts) => {
  expect(computeLine({ ...line, ...change })).toMatchObject(amounts);
});

test('outside of domestic invoices "N" is a category like others', () => {
  const foreign = { ...line, quantity: 2, tax_category: 'N', tax: 0, allowance_charge_amount: 20 };
  expect(computeLine(foreign, { isDomestic: false })).toMatchObject({ quantity: 2, total: 180 });
});

test('totals group by category and rate, and add up as shown', () => {
  const { groups, total, pdv, total_to_pay } = computeTotals([
    { ...line, jm_price: '1234.56', quantity: 3, discount_pct: 5 },
    { ...line, tax_category: 'S10', tax: '10' },
    { ...line, jm_price: '99.99', quantity: 2.5, tax: '20.0' }
  ]);
  // The lines show 3,518.50 and 249.98.
  expect(groups).toEqual([
    { category: 'S20', rate: 20, base: 3768.48, tax: 753.7 },
    { category: 'S10', rate: 10, base: 100, tax: 10 }
  ]);
  expect({ total, pdv, total_to_pay }).toEqual({ total: 3868.48, pdv: 763.7, total_to_pay: 4632.18 });
  expect(computeTotals([]).total_to_pay).toBe(0);
});

test('a discount over the whole invoice lowers base and tax', () => {
  expect(computeTotals([line], { averageDiscount: '12,5' })).toMatchObject({
    groups: [{ base: 87.5, tax: 17.5 }],
    total_to_pay: 105
  });
});

test.each([
  [{ discount_pct: 'abc' }, 'discount_range'],
  [{ discount_pct: 101 }, 'discount_range'],
  [{ tax: '-5' }, 'tax_range'],
  [{ quantity: 3, allowance_charge_amount: 301 }, 'allowance_too_large'],
  [{ discount_pct: '', tax: '9,5' }, undefined]
])('a line with %o: %s', (change, fault) => {
  expect(findLineFault({ ...line, name: 'Žica', ...change })).toBe(fault);
});

test('choosing a category turns a line into a correction and back', () => {
  const correction = withTaxCategory({ ...line, quantity: 4, discount_pct: '10' }, 'N', '0');
  expect(correction).toMatchObject({
    quantity: -1,
    discount_pct: '',
    allowance_charge_amount: '',
    total: -100
  });
  expect(withTaxCategory(correction, 'S20', '20')).toMatchObject({ quantity: 1, total_with_pdv: 120 });
  expect(withTaxCategory({ ...line, quantity: 4 }, 'S10', '10')).toMatchObject({ quantity: 4, pdv: 40 });
});
