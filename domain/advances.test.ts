import { expect, test } from 'vitest';
import { computeAdvanceDeduction, largestDeduction, splitPrepaid, takeFromAdvance } from './advances.ts';

const groups = [
  { category: 'S20', rate: 20, base: 1000, tax: 200 },
  { category: 'S', rate: 8, base: 50, tax: 4 }
];

test('without advances everything stays to pay', () => {
  expect(computeAdvanceDeduction('1254.00', groups, null)).toEqual({
    applied: [],
    deducted: 0,
    payable: 1254,
    groups: [
      { ...groups[0], remainingBase: 1000, remainingVat: 200 },
      { ...groups[1], remainingBase: 50, remainingVat: 4 }
    ]
  });
});

test('advances lower the group of their category and rate, and always the amount to pay', () => {
  const advances = [
    takeFromAdvance('100', { tax_category: 'S20', tax: '20' }),
    takeFromAdvance(50.05, { tax_category: 'S20', tax: 20 }),
    { total: 27, price: 25, tax: '8' },
    { total: 10, price: 10, tax_category: 'Z', tax: 0 },
    { total: 0, price: 0, tax_category: 'S20', tax: 20 }
  ];
  const { applied, deducted, payable, groups: remaining } = computeAdvanceDeduction(1254, groups, advances);
  expect(applied).toHaveLength(4);
  expect([deducted, payable]).toEqual([187.05, 1066.95]);
  expect(remaining).toMatchObject([
    { remainingBase: 874.96, remainingVat: 174.99 },
    { remainingBase: 25, remainingVat: 2 }
  ]);
});

test('the last part of an advance is what the others have left of its base and of its tax', () => {
  const advance = { tax_category: 'S20', tax: '20' };
  const [first, second] = [takeFromAdvance(33.33, advance), takeFromAdvance(33.33, advance)];
  const rest = { ...advance, remaining_amount: '33.35', remaining_net: 83.34 - first.price - second.price };
  expect([first, second, takeFromAdvance(33.35, rest)].map(({ price }) => price)).toEqual([
    27.78, 27.78, 27.78
  ]);
  expect(takeFromAdvance(33.34, rest).price).toBe(27.78);
});

test('what was paid before had been taxed as what it is taken from', () => {
  const totals = { groups, total: 1050, pdv: 204, total_to_pay: 1254, payable: 954 };
  expect(splitPrepaid({ ...totals, prepaid: 300 })).toMatchObject([
    { total: 287.08, price: 239.23, tax_category: 'S20' },
    { total: 12.92, price: 11.96, tax_category: 'S' }
  ]);
});

test.each([
  ['its balance', 80, 200, 80],
  ['the invoice', 300, '120.50', 120.5],
  ['nothing once used up', -5, 100, 0]
])('an invoice takes at most %s', (_limit, balance, total, amount) => {
  expect(largestDeduction(balance, total)).toBe(amount);
});
