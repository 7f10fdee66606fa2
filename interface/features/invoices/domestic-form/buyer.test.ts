import { beforeEach, expect, test, vi } from 'vitest';
import type { Partner } from '#contract/partners.ts';
import { checkBuyer, type BuyerLookup } from '#contract/reference.ts';
import { apiClient } from '#core/http.ts';
import { InvoiceBuyer } from './buyer.svelte.ts';
import { newDomesticForm } from './form-record.ts';

const answers: ((lookup: Partial<BuyerLookup>) => void)[] = [];
vi.spyOn(apiClient, 'call').mockImplementation((endpoint) => {
  expect(endpoint).toBe(checkBuyer);
  return new Promise((resolve) => answers.push(resolve as never));
});

const lookup = { found: true, lookup_failed: false, name: '', mb: '', jbkjs: '', crf_eligible: false };
const partner = {
  id: 'p1',
  firm_name: 'Vršac Metal d.o.o.',
  client_type: 'legal',
  pib: '100948572',
  mb: '08247315',
  address: 'Beogradski put 41',
  city: 'Vršac',
  zip: '26300'
} as Partner;

function setUp(type: '380' | 'p380' = '380') {
  const form = { ...newDomesticForm(), type };
  const buyer = new InvoiceBuyer(form, () => {});
  buyer.partners = [partner];
  return { form, buyer };
}
const told = (changes: object) => ({
  partnerId: null,
  pib: partner.pib,
  diff: {},
  nbsMissed: false,
  ...changes
});

beforeEach(() => {
  answers.length = 0;
});

test('a partner of the list counts with its own record, whatever was remembered of it', () => {
  const { form, buyer } = setUp();
  buyer.selectBuyer({ ...partner, firm_name: 'Vršac Metal, stari naziv', jbkjs: '10935' });
  expect(buyer.chosenId).toBe('p1');
  expect(form).toMatchObject({
    client_firm_name: 'Vršac Metal d.o.o.',
    client_jbkjs: '10935',
    posalji_na_crf: true,
    broj_ugovora: ''
  });
});

test('the registers’ word changes neither a later buyer nor what was corrected since', () => {
  const { form, buyer } = setUp();
  buyer.selectBuyer(partner);
  buyer.applyRegistryDiff(told({ partnerId: 'p2', diff: { city: 'Pančevo' } }));
  buyer.applyRegistryDiff(told({ pib: '108734526', diff: { city: 'Pančevo' } }));
  expect(form.client_city).toBe('Vršac');

  buyer.applyRegistryDiff(told({ partnerId: 'p1', diff: { city: 'Pančevo', mb: '' } }));
  expect(form).toMatchObject({ client_city: 'Pančevo', client_mb: '08247315' });
  expect(buyer.notice).toEqual({ kind: 'updated', fields: ['city'] });

  buyer.selectBuyer(partner);
  const corrected = { client_city: 'Vršac, Pavliš', client_jbkjs: '70214' };
  Object.assign(form, corrected);
  buyer.applyRegistryDiff(told({ partnerId: 'p1', diff: { city: 'Pančevo', jbkjs: '10935' } }));
  expect(form).toMatchObject(corrected);
});

test.each([
  ['380', { posalji_na_crf: false, broj_ugovora: '' }],
  ['p380', { posalji_na_crf: true, broj_ugovora: 'U-12' }]
] as const)('a buyer who lives on public funds no longer: %s', (type, expected) => {
  const { form, buyer } = setUp(type);
  buyer.selectBuyer({ ...partner, jbkjs: '10935' });
  Object.assign(form, { posalji_na_crf: true, broj_ugovora: 'U-12' });
  buyer.applyRegistryDiff(told({ partnerId: 'p1', diff: { jbkjs: '' } }));
  expect(form).toMatchObject({ client_jbkjs: '', ...expected });
});

test('the exchange’s answer counts only for the buyer it was asked about', async () => {
  const { form, buyer } = setUp();
  buyer.selectBuyer(partner);
  buyer.selectBuyer({ ...partner, id: '', pib: '108734526', firm_name: 'Sava Oprema d.o.o.' });
  answers[0]!({ ...lookup, jbkjs: '10935', crf_eligible: true });
  await expect.poll(() => answers).toHaveLength(2);
  expect(buyer.exchangeStatus).toBe('');
  answers[1]!({ ...lookup, found: false });
  await expect.poll(() => buyer.exchangeStatus).toBe('no_sef');
  expect(form.client_jbkjs).toBe('');
});

test('numbers lose the blanks they were pasted with, and a person has none of a company’s', () => {
  const { form, buyer } = setUp();
  Object.assign(form, { client_pib: ' 100 948 572', client_mb: '08247315' });
  buyer.refresh();
  expect(form.client_pib).toBe('100948572');
  form.client_type = 'individual';
  buyer.changeType();
  expect(form).toMatchObject({ client_pib: '', client_mb: '' });
});
