import { expect, test, vi } from 'vitest';
import type { Sellable } from '#contract/sellables.ts';
import { apiClient } from '#core/http.ts';
import { DomesticInvoice } from './store.svelte.ts';

test.each([
  ['380', { avans_payment_date: '', period_from: '' }],
  ['386', { avans_payment_date: expect.stringMatching(/^\d{4}-\d\d-\d\d$/) as string, period_from: '' }],
  ['381', { avans_payment_date: '', period_from: '2026-01-01' }]
] as const)('a document of type %s says only what belongs to its kind', (type, said) => {
  const invoice = new DomesticInvoice();
  invoice.startNew(type);
  Object.assign(invoice.form, { odobrenje_type: 'period', period_from: '2026-01-01' });
  expect(invoice.toRecord()).toMatchObject(said);
});

test('whoever issues an invoice at once still deducts the advances of its buyer', async () => {
  const invoice = new DomesticInvoice();
  vi.spyOn(apiClient, 'call').mockReturnValueOnce(new Promise((answer) => setTimeout(answer, 5, [])));
  invoice.form.client_pib = '100948572';
  invoice.loadAdvances();
  await invoice.check();
  expect(invoice.advances.state).toBe('ready');
});

const accounts = (currency: string) => [{ id: 'a', is_default: true, currency }];

test('the account’s currency takes the place of no currency that was chosen', async () => {
  const invoice = new DomesticInvoice();
  vi.spyOn(apiClient, 'call').mockResolvedValueOnce(accounts('RSD'));
  invoice.form.currency = 'EUR';
  await invoice.loadAccounts();
  expect(invoice.form).toMatchObject({ bank_account_id: 'a', currency: 'EUR' });
});

test('an article that was taken before the currency was known gets its price with it', async () => {
  const invoice = new DomesticInvoice();
  invoice.catalogue.articles = [{ id: 's', jm_price: 240, currency: 'RSD' } as Sellable];
  invoice.lines.changeEntry({ sellable_id: 's', name: 'Vijak' });
  invoice.lines.addStartedLine();
  vi.spyOn(apiClient, 'call').mockResolvedValueOnce(accounts('RSD'));
  await invoice.loadAccounts();
  expect(invoice.lines.totals.total).toBe(240);
});
