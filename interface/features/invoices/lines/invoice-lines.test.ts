import { expect, test } from 'vitest';
import { defaultUnit, isUnitCode, normalizeUnitCode } from '#domain/units.ts';
import { InvoiceLines } from './invoice-lines.svelte.ts';
import { findLinesFault } from './line-faults.ts';

const domestic = () =>
  new InvoiceLines({
    isDomestic: true,
    defaultCategory: 'S20',
    defaultUnit,
    readUnit: (unit) => (isUnitCode(normalizeUnitCode(unit)) ? normalizeUnitCode(unit) : defaultUnit)
  });
const foreign = () =>
  new InvoiceLines({
    isDomestic: false,
    defaultCategory: 'Z',
    defaultUnit: 'kom',
    readUnit: (unit) => unit || 'kom',
    categoryOfRate: (rate) => (Number(rate) > 0 ? 'S' : 'Z')
  });

test.each([
  ['0', 1],
  ['abc', 1],
  ['-2', -2],
  ['2,5', 2.5]
])('a typed quantity of "%s" is added as %d', (typed, quantity) => {
  const lines = domestic();
  lines.changeEntry({ name: 'Vijak', jm_price: '100', jm: 'kg', quantity: typed });
  expect(lines.addLine()).toBe(0);
  expect(lines.rows[0]).toMatchObject({ quantity, jm: 'KGM', tax_category: 'S20', tax: '20' });
  expect(lines.entry).toMatchObject({ name: '', jm_price: '', quantity: 1, jm: defaultUnit });
});

test.each(['2o', 'dva'])('a quantity of "%s" stays until it is mended, whatever else changes', (quantity) => {
  const lines = domestic();
  lines.changeEntry({ name: 'Vijak', jm_price: 100, quantity });
  lines.applyTaxCategoryToLines('S10');
  lines.addStartedLine();
  lines.changeLine(lines.rows[0]!, { jm_price: 50 });
  lines.applyTaxCategoryToLines('S20');
  expect(lines.rows[0]).toMatchObject({ quantity, tax: '20' });
  expect(findLinesFault(lines)).toBeDefined();
  lines.changeLine(lines.rows[0]!, { quantity: 2 });
  expect(findLinesFault(lines)).toBeUndefined();
  expect(lines.totals.total).toBe(100);
});

test('a line whose price nobody has typed is not free, and one at 0 may be', () => {
  const lines = foreign();
  lines.changeEntry({ name: 'Ulje' });
  lines.addLine();
  expect(findLinesFault(lines)).toBeDefined();
  lines.changeLine(lines.rows[0]!, { jm_price: 0 });
  expect(findLinesFault(lines)).toBeUndefined();
});

test('a row without a name becomes a line only where that is wanted', () => {
  const lines = domestic();
  lines.changeEntry({ name: '  ', jm_price: 12 });
  expect(lines.addLine()).toBe(-1);
  expect(lines.addLine({ allowEmptyName: true })).toBe(0);
  expect(lines.totals.total).toBe(12);
});

test('a correction counts each line once, negatively, and leaving it makes them usual lines again', () => {
  const lines = domestic();
  lines.load([
    { name: 'Vijak', jm_price: 40, quantity: 3, discount_pct: 10, allowance_charge_amount: 5 },
    { name: 'Dostava', jm_price: 10, quantity: -2 }
  ]);
  lines.changeEntry({ name: 'Profil', quantity: 7 });

  lines.applyTaxCategoryToLines('N');
  expect(lines.rows[0]).toMatchObject({ quantity: -1, discount_pct: '', allowance_charge_amount: '' });
  expect(lines.entry).toMatchObject({ name: 'Profil', quantity: -1, tax: '0' });
  expect(lines.totals.total_to_pay).toBe(-50);

  lines.applyTaxCategoryToLines('S20');
  expect(lines.rows.map(({ quantity }) => quantity)).toEqual([1, 1]);
  expect(lines.entry).toMatchObject({ name: 'Profil', quantity: 1, tax: '20' });
  expect(lines.totals.total_to_pay).toBe(60);
});

test('abroad each line has its own rate, and its category follows', () => {
  const lines = foreign();
  lines.changeEntry({ name: 'Transport', jm_price: 100, tax: '' });
  lines.addLine();
  expect(lines.rows[0]).toMatchObject({ jm: 'kom', tax_category: 'Z', tax: '0' });

  lines.changeLine(lines.rows[0]!, { tax: 22 });
  lines.averageDiscount = '10';
  expect(lines.totals).toMatchObject({ total: 90, pdv: 19.8, groups: [{ category: 'S', rate: 22 }] });
  expect(lines.entry).toMatchObject({ tax_category: 'Z', tax: '0', quantity: 1 });
});
