import { expect, test } from 'vitest';
import { computeAdvanceDeduction, largestDeduction, takeFromAdvance } from './advances.ts';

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

test.each([
  ['its balance', 80, 200, 80],
  ['the invoice', 300, '120.50', 120.5],
  ['nothing once used up', -5, 100, 0]
])('an invoice takes at most %s', (_limit, balance, total, amount) => {
  expect(largestDeduction(balance, total)).toBe(amount);
});
