import { expect, test, vi } from 'vitest';
import type { OpenAdvance } from '#contract/invoices.ts';
import { apiClient } from '#core/http.ts';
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

test('what a draft takes of an advance counts before the buyer’s advances are known, and when they can’t be', async () => {
  const form = { ...newDomesticForm(), has_avans: true, client_pib: '100948572' };
  const totals = { groups: [], total: 1000, pdv: 200, total_to_pay: 1200 };
  const advances = new BuyerAdvances(form, () => totals);
  advances.restore([{ id: 'A-1', total: '240.00', tax_category: 'S20', tax: '20' }]);
  const call = vi.spyOn(apiClient, 'call').mockRejectedValueOnce(new Error('down'));
  vi.spyOn(console, 'error').mockReturnValueOnce();
  const loading = advances.load();
  expect(advances.applied).toMatchObject([{ id: 'A-1', total: 240, price: 200 }]);
  await loading;
  expect(advances).toMatchObject({ state: 'failed', deduction: { payable: 960 } });

  call.mockResolvedValueOnce([advance('A-1', '100.00')]);
  await advances.load();
  expect(advances.deduction.payable).toBe(1100);
  form.client_pib = '108734526';
  call.mockResolvedValueOnce([]);
  void advances.load();
  expect(advances.applied).toEqual([]);
});
