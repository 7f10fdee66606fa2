import { expect, test, vi } from 'vitest';
import type { Sellable } from '#contract/sellables.ts';
import { coreApi } from '#core/core-api.ts';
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

const accounts = [
  { id: 'abroad', is_default: true, currency: 'EUR' },
  { id: 'home', is_default: false, currency: 'RSD' }
];

test.each([
  ['the company’s', '', { bank_account_id: 'home', currency: 'RSD' }],
  ['the one that was chosen', 'EUR', { bank_account_id: 'abroad', currency: 'EUR' }],
  ['one without an account', 'CHF', { bank_account_id: 'abroad', currency: 'CHF' }]
])('an invoice is in %s currency, and takes an account in it', async (_whose, currency, expected) => {
  const invoice = new DomesticInvoice();
  vi.spyOn(coreApi, 'loadDefaultInvoiceCurrency').mockResolvedValueOnce('RSD');
  vi.spyOn(apiClient, 'call').mockResolvedValueOnce(accounts);
  invoice.form.currency = currency;
  await invoice.loadAccounts();
  expect(invoice.form).toMatchObject(expected);
});

test('an article that was taken before the currency was known gets its price with it', async () => {
  const invoice = new DomesticInvoice();
  invoice.catalogue.articles = [{ id: 's', jm_price: 240, currency: 'RSD' } as Sellable];
  invoice.lines.changeEntry({ sellable_id: 's', name: 'Vijak' });
  invoice.lines.addStartedLine();
  vi.spyOn(coreApi, 'loadDefaultInvoiceCurrency').mockResolvedValueOnce('RSD');
  vi.spyOn(apiClient, 'call').mockResolvedValueOnce(accounts);
  await invoice.loadAccounts();
  expect(invoice.lines.totals.total).toBe(240);
});

test('where nobody chooses a category, articles bring theirs as far as they agree', () => {
  const invoice = new DomesticInvoice();
  invoice.catalogue.articles = [
    { id: 'flour', name: 'Brašno', tax: '10', tax_category: 'S10' } as Sellable,
    { id: 'oil', name: 'Ulje', tax: '20', tax_category: 'S20' } as Sellable
  ];
  const add = (entry: { name: string; sellable_id?: string }) => {
    invoice.lines.changeEntry(entry);
    invoice.lines.addLine();
    invoice.followArticles();
    return [invoice.lines.taxCategory, invoice.catalogue.listOverruled(invoice.lines)];
  };
  expect(add({ name: 'Brašno', sellable_id: 'flour' })).toEqual(['S10', '']);
  expect(add({ name: 'Ulje', sellable_id: 'oil' })).toEqual(['S20', 'Brašno (10%)']);
  invoice.lines.removeLine(invoice.lines.rows[1]!);
  expect(add({ name: 'Dostava' })).toEqual(['S20', 'Brašno (10%)']);
});
