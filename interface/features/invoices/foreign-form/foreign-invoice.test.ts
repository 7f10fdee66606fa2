import { beforeEach, expect, test, vi } from 'vitest';
import { listBankAccounts, type BankAccount } from '#contract/bank-accounts.ts';
import type { InvoiceDraftData } from '#contract/invoices.ts';
import type { CompanyData } from '#contract/company.ts';
import type { Partner } from '#contract/partners.ts';
import type { Sellable } from '#contract/sellables.ts';
import * as addresses from '#core/addresses.ts';
import { companyData } from '#core/company-data.ts';
import { apiClient } from '#core/http.ts';
import { language } from '#core/language.svelte.ts';
import { toastStore } from '#core/toasts.svelte.ts';
import type { ForeignForm } from './form-record.ts';
import { ForeignInvoice } from './store.svelte.ts';

vi.mock('#core/addresses.ts', { spy: true });
const region = vi.mocked(addresses.currentRegion).mockReturnValue('rs');

let accounts: BankAccount[];
vi.spyOn(apiClient, 'call').mockImplementation((endpoint) => {
  expect(endpoint).toBe(listBankAccounts);
  return Promise.resolve(accounts) as never;
});
const account = (id: string, currency: string, is_default = false) =>
  ({ id, currency, is_default }) as BankAccount;
const { signal } = new AbortController();
const lastToast = () => toastStore.shown.at(-1)?.message;

beforeEach(() => {
  toastStore.shown = [];
  accounts = [account('rsd', 'RSD', true), account('usd', 'USD'), account('eur', 'EUR')];
});

async function written() {
  const invoice = new ForeignInvoice();
  await invoice.loadForeignBankAccounts(signal);
  invoice.buyer.selectForeignBuyer({
    id: 'b1',
    firm_name: 'Karawanken Stahlbau',
    client_type: 'legal',
    address: 'Völkermarkter Straße 88',
    city: 'Klagenfurt',
    zip: '9020',
    country: 'AT',
    pib: 'ATU61847205'
  } as Partner);
  invoice.lines.changeEntry({ name: 'Presa', jm_price: 8400 });
  invoice.lines.addLine();
  return invoice;
}

test.each<[change: Partial<ForeignForm>, text: string]>([
  [{ client_firm_name: ' ', client_city: '' }, 'invoices.mustEnterClientName'],
  [{ client_pib: '' }, 'invoices.mustEnterClientPib'],
  [{ client_country: 'RS', invoice_date: '' }, 'invoices.foreignSerbianBuyerError'],
  [{ promet_date: '' }, 'invoices.mustEnterTradeDate'],
  [{ bank_account_id: 'rsd' }, 'invoices.foreignBankAccountRequired'],
  [{ currency: 'RSD' }, 'invoices.foreignCurrencyRequired']
])('with %o the user hears the first thing that is wrong: %s', async (change, text) => {
  const invoice = await written();
  expect(await invoice.validateForeignInvoice()).toBe(true);
  Object.assign(invoice.form, change);
  expect(await invoice.validateForeignInvoice()).toBe(false);
  expect(lastToast()).toBe(text);
});

test('a private buyer needs no tax number, a discount is a percentage, a price wholly a number', async () => {
  const invoice = await written();
  Object.assign(invoice.form, { client_type: 'individual', client_pib: '' });
  expect(await invoice.validateForeignInvoice()).toBe(true);
  invoice.lines.averageDiscount = 101;
  expect(await invoice.validateForeignInvoice()).toBe(false);
  expect(lastToast()).toBe('invoices.mustEnterValidDiscount');
  invoice.lines.averageDiscount = 5;
  invoice.lines.changeLine(invoice.lines.rows[0]!, { jm_price: '84OO' });
  expect(await invoice.validateForeignInvoice()).toBe(false);
  expect(lastToast()).toBe('invoices.itemPriceMustBeNumber');
  invoice.lines.changeLine(invoice.lines.rows[0]!, { jm_price: 8400, tax: '2O' });
  expect(await invoice.validateForeignInvoice()).toBe(false);
  expect(lastToast()).toBe('invoices.itemValueMustBeNumber');
  invoice.lines.changeLine(invoice.lines.rows[0]!, { tax: 20 });
  expect(await invoice.validateForeignInvoice()).toBe(true);
  expect(lastToast(), 'what was mended').not.toBe('invoices.itemValueMustBeNumber');
});

test('a buyer at home is refused, and the one before him stays', async () => {
  const invoice = await written();
  invoice.buyer.selectForeignBuyer({ id: 'b2', firm_name: 'Vršac Metal', country: 'RS' } as Partner);
  expect(lastToast()).toBe('invoices.foreignBuyerRequired');
  expect(invoice.form).toMatchObject({ client_firm_name: 'Karawanken Stahlbau', client_country: 'AT' });
  expect(invoice.buyer.chosenId).toBe('b1');
});

test('without an account for payments from abroad a note says so, and nothing can be saved', async () => {
  accounts = [account('rsd', 'RSD', true)];
  const invoice = await written();
  await invoice.loadForeignBankAccounts(signal);
  expect(invoice.lacksAccount).toBe(true);
  expect(invoice.form).toMatchObject({ bank_account_id: '', currency: 'EUR' });
  expect(await invoice.validateForeignInvoice()).toBe(false);

  // The user has added one meanwhile, in another window.
  accounts = [account('eur', 'EUR', false)];
  await invoice.loadAccounts();
  expect(invoice).toMatchObject({ lacksAccount: false, account: { id: 'eur' } });
});

test.each([
  [
    { bank_account_id: 'eur', currency: 'CHF' },
    { bank_account_id: 'eur', currency: 'CHF' }
  ],
  [
    { bank_account_id: 'gone', currency: 'CHF' },
    { bank_account_id: 'usd', currency: 'CHF' }
  ],
  [
    { bank_account_id: 'eur', currency: 'RSD' },
    { bank_account_id: 'eur', currency: 'EUR' }
  ]
])('a stored invoice with %o is opened with %o', async (stored, opened) => {
  const invoice = new ForeignInvoice();
  const contents = { invoice: { type: 'f380', is_foreign: true, ...stored }, items: [] };
  invoice.fill(contents as unknown as InvoiceDraftData);
  await invoice.loadForeignBankAccounts(signal);
  expect(invoice.form).toMatchObject(opened);
  // So it is when the form is filled again, after somebody else has changed the invoice.
  invoice.fill(contents as unknown as InvoiceDraftData);
  expect(invoice.form).toMatchObject(opened);
});

test.each([
  ['de', 'de'],
  ['sl', 'sl'],
  ['sr', 'en']
] as const)('who works in "%s" writes to buyers abroad in "%s"', (own, written) => {
  language.code = own;
  const invoice = new ForeignInvoice();
  invoice.fill({ invoice: { type: 'fp380', invoice_lang: '' }, items: [] } as unknown as InvoiceDraftData);
  expect(invoice.form).toMatchObject({ type: 'fp380', invoice_lang: written, nastanak_pdv: '35' });
  language.code = 'sr';
});

test('in a company abroad the buyer’s country decides about the tax, also over an article’s own rate', () => {
  region.mockReturnValue('eu');
  vi.spyOn(companyData, 'current', 'get').mockReturnValue({ country: 'SI' } as CompanyData);
  const invoice = new ForeignInvoice();
  vi.spyOn(invoice, 'loadAdvances').mockReturnValue();
  invoice.catalogue.articles = [{ id: 'k', tax: '5' } as Sellable];
  const add = (line: { name: string; sellable_id?: string; tax?: string }) => {
    invoice.lines.changeEntry({ jm_price: 100, ...line });
    invoice.lines.addLine();
  };
  add({ name: 'Storitev' });
  add({ name: 'Knjiga', sellable_id: 'k', tax: invoice.lines.rules.rateFor!('5') });
  const choose = (country: string, client_type = 'legal') => {
    invoice.buyer.selectForeignBuyer({ id: country, firm_name: 'Kupec', country, client_type } as Partner);
    return invoice.lines.rows.map(({ tax }) => tax);
  };
  expect(choose('SI')).toEqual(['22', '5']);
  expect(invoice.lacksTax).toBe(false);
  expect(choose('AT')).toEqual(['0', '0']);
  expect(invoice.lacksTax).toBe(false);
  expect(choose('AT', 'individual')).toEqual(['22', '5']);
  expect(choose('CH', 'individual')).toEqual(['0', '0']);
  choose('SI');
  for (const line of invoice.lines.rows) invoice.lines.changeLine(line, { tax: '0' });
  expect(invoice.lacksTax).toBe(true);
  region.mockReturnValue('rs');
});
