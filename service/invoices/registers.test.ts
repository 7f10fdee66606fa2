import { beforeAll, expect, test, vi } from 'vitest';
import { listBankAccounts } from '#contract/bank-accounts.ts';
import { getCurrencyRate } from '#contract/currency-rates.ts';
import {
  addInvoiceTemplate,
  deleteInvoiceTemplate,
  listInvoiceTemplates,
  renameInvoiceTemplate
} from '#contract/invoice-templates.ts';
import { searchInvoices } from '#contract/invoices.ts';
import { changeNumbering, getNumbering, previewNextNumber } from '#contract/numbering.ts';
import { addPartner, changePartner, deletePartner, listPartners } from '#contract/partners.ts';
import { addSellable, changeSellable, deleteSellable, listSellables } from '#contract/sellables.ts';
import { dayOf } from '../core/days.ts';
import { useService } from '../core/service.double.ts';

const { person } = useService();
type Person = Awaited<ReturnType<typeof person>>;
let sava: Person;
let triglav: Person;

beforeAll(async () => {
  sava = await person('milica.saric', 'Sava');
  triglav = await person('milica.saric', 'Triglav');
});

const buyer = {
  firm_name: 'Šećerana Ada',
  pib: '101278553',
  mb: '08011234',
  address: 'Kej 1',
  city: 'Ada',
  zip: '24430'
};

test('partners are checked by the rules of their company, and a change names what it saw', async () => {
  const { call, companyId: company_id } = sava;
  expect(await call(addPartner, { body: { company_id, ...buyer, pib: '1' } })).toMatchObject({
    fault: 'pib_length'
  });
  const partner = await call(addPartner, { body: { company_id, ...buyer } });
  const change = (more: object) => call(changePartner, { body: { ...partner, company_id, ...more } });
  expect(await change({ city: 'Senta' })).toMatchObject({ city: 'Senta', version: 2 });
  expect(await change({ city: 'Bečej' })).toMatchObject({ code: 'VERSION_CONFLICT' });

  await call(deletePartner, { body: { company_id, partner_id: partner.id } });
  expect((await call(listPartners)).map(({ id }) => id)).not.toContain(partner.id);
});

test('a body can name another of the user’s companies, but not a stranger’s', async () => {
  const body = { ...buyer, company_id: triglav.companyId, pib: 'HU12345678' };
  expect(await sava.call(addPartner, { body })).toMatchObject({ company_id: triglav.companyId });
  const { companyId } = await person('vrsac.prodaja', 'Vršac');
  expect(await sava.call(addPartner, { body: { ...buyer, company_id: companyId } })).toMatchObject({
    code: 'FORBIDDEN'
  });
});

test('the catalogue fills in what a saved invoice line leaves open', async () => {
  const { call, companyId: company_id } = sava;
  const article = { company_id, name: 'Ležaj 6204', jm: 'H87', jm_price: 312.5, currency: '' };
  const added = await call(addSellable, { body: article });
  expect(added).toMatchObject({ type: 'proizvod', currency: 'RSD', tax_category: 'S20', tax: '20' });
  const changed = await call(changeSellable, {
    body: { ...article, id: added.id, tax_category: 's10', tax: 10 }
  });
  expect(changed).toMatchObject({ tax_category: 'S10', tax: '10' });
  await call(deleteSellable, { body: { company_id, item_id: added.id } });
  expect((await call(listSellables)).map(({ id }) => id)).not.toContain(added.id);
});

test('a template keeps buyer and lines of an invoice under a name', async () => {
  const { call, companyId: company_id } = sava;
  const { data } = await call(searchInvoices, { query: { sales_type: 'sales', type: '380' } });
  const body = { company_id, name: ' Mesečni servis ', invoice_id: data[0]!.id };
  const template = await call(addInvoiceTemplate, { body });
  expect(template).toMatchObject({
    name: 'Mesečni servis',
    is_foreign: false,
    invoice: { client_firm_name: data[0]!.client_firm_name }
  });
  await call(renameInvoiceTemplate, { body: { company_id, id: template.id, name: 'Servis' } });
  const namesOf = async () => (await call(listInvoiceTemplates)).map(({ name }) => name);
  expect(await namesOf()).toContain('Servis');
  await call(deleteInvoiceTemplate, { body: { company_id, id: template.id } });
  expect(await namesOf()).not.toContain('Servis');
});

test('a new numbering pattern counts on its own and never gives a number twice', async () => {
  const { call } = sava;
  const settings = await call(getNumbering);
  const pattern = [{ id: 'number' as const }, { value: '/' }, { id: 'year' as const }];
  const change = (more: object) =>
    call(changeNumbering, { body: { ...settings, digits: 0, pattern, ...more } });
  expect(await change({ pattern: [{ id: 'year' }] })).toMatchObject({ code: 'COUNTER_MISSING' });
  expect(await change({ first_number: 40 })).toMatchObject({ pattern, version: 1 });
  expect(await change({})).toMatchObject({ code: 'VERSION_CONFLICT' });
  const [year] = dayOf(new Date().toISOString()).split('-');
  expect(await call(previewNextNumber, { body: { type: '380' } })).toEqual({
    next_invoice_number: `40/${year}`
  });
});

test('half an hour after midnight a new year has begun', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: new Date('2030-12-31T23:30:00Z') });
  try {
    const { call } = await person('milica.saric', 'Triglav');
    expect(await call(previewNextNumber, { body: { type: 'f380' } })).toEqual({
      next_invoice_number: 'F-2031-0001'
    });
  } finally {
    vi.useRealTimers();
  }
});

test('bank accounts come with the company, the default one first', async () => {
  expect(await sava.call(listBankAccounts)).toMatchObject([
    { is_default: true, currency: 'RSD' },
    { is_default: false },
    { is_default: false, currency: 'EUR' }
  ]);
});

test('a currency has its rate on working days, and none when it is gone', async () => {
  const ask = (currency: string, date: string) =>
    sava.call(getCurrencyRate, { params: { currency }, query: { date } });
  expect(await ask('EUR', '2026-03-08')).toMatchObject({
    date: '2026-03-06',
    rate: expect.stringMatching(/^117\.\d{4}$/)
  });
  expect(await ask('HRK', '2026-03-06')).toMatchObject({ rate: null });
});
