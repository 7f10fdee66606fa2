import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { createCompany, type NewCompany } from '#contract/company.ts';
import {
  getBankSourceCapability,
  getRegistryCapability,
  lookUpBankAccounts,
  lookUpCompany
} from '#contract/registers.ts';
import { apiClient } from '#core/http.ts';
import { refused } from '#core/refused-request.double.ts';
import { CompanyCreation } from './creation.svelte.ts';

type Options = { params: { country: string }; body: { country: string; identifier: string } & NewCompany };
const answers = new Map<unknown, (options: Options) => unknown>();
const call = vi.spyOn(apiClient, 'call').mockImplementation(async (endpoint, options) => {
  return (await answers.get(endpoint)?.(options as never)) as never;
});
const calls = (endpoint: unknown) => call.mock.calls.filter(([called]) => called === endpoint);

const mill = {
  legal_name: 'Mlin Rakova Bara a.d.',
  tax_identifier: '104361285',
  registration_number: '07459823',
  city: 'Kučevo'
};
const account = { account_number: '914-0000071200054-45' };

beforeEach(() => {
  vi.useFakeTimers();
  call.mockClear();
  answers.set(getRegistryCapability, ({ params }) => ({
    capability: { ...params, identifier_type: 'tax_id', lookup_supported: params.country !== 'DE' }
  }));
  answers.set(getBankSourceCapability, ({ params }) => ({
    ...params,
    public_registry: { lookup_supported: true }
  }));
  answers.set(lookUpCompany, ({ body }) => ({
    result: {
      status: body.identifier === mill.tax_identifier ? 'found' : 'not_found',
      company: mill,
      source: {}
    }
  }));
  answers.set(lookUpBankAccounts, () => ({ result: { status: 'found', accounts: [account], source: {} } }));
  answers.set(createCompany, ({ body }) => ({ company: body }));
});
afterEach(() => void vi.useRealTimers());

async function search(identifier: string, country = 'RS') {
  const creation = new CompanyCreation('012 853 114');
  await creation.chooseCountry(country);
  creation.typeIdentifier(identifier);
  await vi.runAllTimersAsync();
  return creation;
}
const created = () => calls(createCompany).map(([, options]) => (options as unknown as Options).body);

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
  answers.set(lookUpCompany, () => ({ result: { status: 'found', company: { legal_name: 'Zadruga' } } }));
  const creation = await search('101943764');
  expect(creation).toMatchObject({ step: 'manual', prefilled: true });
  expect(creation.form).toMatchObject({ name: 'Zadruga', pib: '101943764', mb: '' });

  await creation.create(false);
  expect(creation.faults).toEqual({ mb: 'createCompany.errors.mbRequired' });
  creation.form = { ...creation.form, pib: '104361285', mb: '1' };
  await creation.create(false);
  expect(created(), 'the accounts are those of another company').toHaveLength(1);
  expect(created()[0]).not.toHaveProperty('bank_accounts');
});

test('nobody gets the facts of a company that he no longer asks for', async () => {
  const answer = Promise.withResolvers();
  answers.set(lookUpCompany, () => answer.promise);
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

  answers.set(lookUpCompany, () => Promise.reject(refused(503)));
  const failing = await search('100872464');
  expect(failing.lookupStatus).toBe('error');
  await failing.lookUp();
  expect(calls(lookUpCompany)).toHaveLength(3);
});

test('each country is asked once; a failure is forgotten', async () => {
  answers.set(getRegistryCapability, () => Promise.reject(refused(503)));
  const creation = new CompanyCreation();
  await creation.chooseCountry('SI');
  expect(creation).toMatchObject({ step: 'manual', capabilityState: 'error' });

  answers.set(getRegistryCapability, () => ({ capability: { lookup_supported: true } }));
  await creation.chooseCountry('HR');
  await creation.chooseCountry('SI');
  expect(creation).toMatchObject({ step: 'lookup', capabilityState: 'ready' });
  await creation.chooseCountry('HR');
  expect(calls(getRegistryCapability)).toHaveLength(3);
});

test('a creation whose answer was lost is repeated as the same operation', async () => {
  const creation = await search('104361285');
  answers.set(createCompany, () => Promise.reject(refused(500)));
  await expect(creation.create(false)).rejects.toThrow();
  expect(creation).toMatchObject({ step: 'preview', busy: false });
  await expect(creation.create(false)).rejects.toThrow();
  const [first, second] = created();
  expect(first?.operation_id).toBe(second?.operation_id);
});
