import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createCompany } from '#contract/company.ts';
import {
  getBankSourceCapability,
  getRegistryCapability,
  lookUpBankAccounts,
  lookUpCompany
} from '#contract/registers.ts';
import { refused } from '#core/refused-request.double.ts';
import { useAnswers } from '#core/answers.double.ts';
import { CompanyCreation } from './creation.svelte.ts';

const { answerTo, callsOf, reset } = useAnswers();

const mill = {
  legal_name: 'Mlin Rakova Bara a.d.',
  tax_identifier: '104361285',
  registration_number: '07459823',
  city: 'Kučevo'
};
const account = { account_number: '914-0000071200054-45' };

beforeEach(() => {
  vi.useFakeTimers();
  reset();
  answerTo(getRegistryCapability, ({ params }) => ({
    capability: { ...params, identifier_type: 'tax_id', lookup_supported: params.country !== 'DE' }
  }));
  answerTo(getBankSourceCapability, ({ params }) => ({
    ...params,
    public_registry: { lookup_supported: true }
  }));
  answerTo(lookUpCompany, ({ body }) => ({
    result: {
      status: body.identifier === mill.tax_identifier ? 'found' : 'not_found',
      company: mill,
      source: {}
    }
  }));
  answerTo(lookUpBankAccounts, () => ({ result: { status: 'found', accounts: [account], source: {} } }));
  answerTo(createCompany, ({ body }) => ({ company: body }));
});
afterEach(() => void vi.useRealTimers());

async function search(identifier: string, country = 'RS') {
  const creation = new CompanyCreation('012 853 114');
  await creation.chooseCountry(country);
  creation.typeIdentifier(identifier);
  await vi.runAllTimersAsync();
  return creation;
}
const created = () => callsOf(createCompany).map(({ body }) => body);

test('a found company is confirmed and created with its bank accounts', async () => {
  const creation = await search('104 361 285');
  expect(creation.step).toBe('preview');
  await creation.create(true);
  expect(created()).toMatchObject([
    {
      name: mill.legal_name,
      pib: '104361285',
      phone: '012 853 114',
      country: 'RS',
      bank_accounts: [{ account: account.account_number, currency: 'RSD' }],
      initial_onboarding: true
    }
  ]);
  expect(creation).toMatchObject({ step: 'country', country: '', identifier: '' });
});

test('a company without registration number is completed by hand', async () => {
  answerTo(lookUpCompany, () => ({ result: { status: 'found', company: { legal_name: 'Zadruga' } } }));
  const creation = await search('101943764');
  expect(creation).toMatchObject({ step: 'manual', prefilled: true });
  expect(creation.form).toMatchObject({ name: 'Zadruga', pib: '101943764', mb: '' });

  await creation.create(false);
  expect(creation.faults).toEqual({ mb: 'createCompany.errors.mbRequired' });
  creation.form = { ...creation.form, pib: '104361285', mb: '1' };
  await creation.create(false);
  expect(created(), 'the accounts are those of another company').toHaveLength(1);
  expect(created()[0]?.bank_accounts).toEqual([]);
});

test('a company abroad that is typed in brings the account for its customers', async () => {
  const creation = new CompanyCreation('+49 30 901');
  await creation.chooseCountry('DE');
  Object.assign(creation.form, { name: 'Groß GmbH', pib: '143/123/12345', mb: 'HRB 1' });
  creation.form.iban = 'de89 3704 0044 0532 0130 01';
  await creation.create(false);
  expect(creation.faults).toEqual({ iban: 'createCompany.errors.iban' });
  Object.assign(creation.form, { iban: 'de89 3704 0044 0532 0130 00', swift: 'grosdeff' });
  await creation.create(false);
  expect(created()[0]?.bank_accounts).toMatchObject([
    { iban: 'DE89370400440532013000', swift: 'GROSDEFF', currency: 'EUR' }
  ]);
});

test('nobody gets the facts of a company that he no longer asks for', async () => {
  const answer = Promise.withResolvers();
  answerTo(lookUpCompany, () => answer.promise);
  const creation = await search('104361285');
  expect(creation.lookupStatus).toBe('loading');
  creation.typeIdentifier('10436128');
  answer.resolve({ result: { status: 'found', company: mill, source: {} } });
  await vi.runAllTimersAsync();
  expect(creation).toMatchObject({ step: 'lookup', lookupStatus: 'idle' });
});

test('a number that is unknown, or can not be looked up, is no dead end', async () => {
  const unknown = await search('100872464');
  expect(unknown.lookupStatus).toBe('notfound');
  unknown.typeIn();
  expect(unknown).toMatchObject({ step: 'manual', prefilled: false, form: { pib: '100872464' } });
  unknown.form.name = 'Pekara Zora';
  unknown.chooseAgain();
  expect(unknown).toMatchObject({ step: 'lookup', identifier: '', form: { name: 'Pekara Zora' } });

  answerTo(lookUpCompany, () => Promise.reject(refused(503)));
  const failing = await search('100872464');
  expect(failing.lookupStatus).toBe('error');
  await failing.lookUp();
  expect(callsOf(lookUpCompany)).toHaveLength(3);
});

test('each country is asked once; a failure is forgotten', async () => {
  answerTo(getRegistryCapability, () => Promise.reject(refused(503)));
  const creation = new CompanyCreation();
  await creation.chooseCountry('SI');
  expect(creation).toMatchObject({ step: 'manual', capabilityState: 'error' });

  answerTo(getRegistryCapability, () => ({ capability: { lookup_supported: true } }));
  await creation.chooseCountry('HR');
  await creation.chooseCountry('SI');
  expect(creation).toMatchObject({ step: 'lookup', capabilityState: 'ready' });
  await creation.chooseCountry('HR');
  expect(callsOf(getRegistryCapability)).toHaveLength(3);
});

test('a creation whose answer was lost is repeated as the same operation', async () => {
  const creation = await search('104361285');
  answerTo(createCompany, () => Promise.reject(refused(500)));
  await expect(creation.create(false)).rejects.toThrow();
  expect(creation).toMatchObject({ step: 'preview', busy: false });
  await expect(creation.create(false)).rejects.toThrow();
  const [first, second] = created();
  expect(first?.operation_id).toBe(second?.operation_id);
});

test('a whole tax number with a wrong digit is marked at once, and a typed phone outlives another search', async () => {
  const creation = await search('10436128');
  expect(creation.faults, 'not whole yet').toEqual({});
  creation.typeIdentifier('104361286');
  expect(creation.faults).toEqual({ pib: 'createCompany.errors.pibFormat' });
  creation.typeIdentifier('104 361 285');
  expect(creation.faults).toEqual({});
  await vi.runAllTimersAsync();

  creation.form.phone = '011 999 999';
  creation.chooseAgain();
  creation.typeIdentifier('104361285');
  await vi.runAllTimersAsync();
  expect(creation.form.phone).toBe('011 999 999');
});
