import { expect, test } from 'vitest';
import type { OpenAdvance } from '#contract/invoices.ts';
import { BuyerAdvances } from './advances.svelte.ts';
import { newDomesticForm } from './form-record.ts';

const advance = (id: string, remaining_amount: string) =>
  ({ id, invoice_number: id, tax_category: 'S20', tax: '20', remaining_amount }) as OpenAdvance;

test('advances take no more than is left of them, nor more than the invoice charges', () => {
  const form = { ...newDomesticForm(), has_avans: true };
  const totals = {
    groups: [{ category: 'S20', rate: 20, base: 1000, tax: 200 }],
    total: 1000,
    pdv: 200,
    total_to_pay: 1200
  };
  const advances = new BuyerAdvances(form, () => totals);
  const [small, large] = [advance('A-1', '240.00'), advance('A-2', '5000.00')];
  advances.offered = [small, large];

  advances.toggle(small);
  expect(advances.deduction).toMatchObject({
    payable: 960,
    groups: [{ remainingBase: 800, remainingVat: 160 }]
  });
  advances.toggle(large);
  expect([advances.takenOf(small), advances.takenOf(large)]).toEqual([240, 960]);
  advances.take(large, 100);
  expect(advances.deduction.payable).toBe(860);
  expect(advances.roomFor(large)).toBe(960);
});
