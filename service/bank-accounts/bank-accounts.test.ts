import { expect, test } from 'vitest';
import {
  addBankAccount,
  changeBankAccount,
  deleteBankAccount,
  importBankAccounts,
  listBankAccounts,
  type BankAccountForm
} from '#contract/bank-accounts.ts';
import { useService } from '../core/service.double.ts';

const { person } = useService();

const account = (changes: Partial<BankAccountForm> = {}): BankAccountForm => ({
  name: 'Devizni',
  account_number: '',
  iban: 'DE89 3704 0044 0532 0130 00',
  swift: 'COBADEFF',
  bank_name: 'Banka',
  currency: 'EUR',
  is_default: false,
  ...changes
});

test('bank accounts come with the company; there is always one that invoices take', async () => {
  const { call } = await person('milica.saric', 'Sava');
  const known = await call(listBankAccounts);
  expect(known).toMatchObject([
    { is_default: true, currency: 'RSD' },
    { is_default: false },
    { is_default: false, currency: 'EUR' }
  ]);

  const added = await call(addBankAccount, { body: account({ is_default: true }) });
  expect(added).toMatchObject({ iban: 'DE89370400440532013000', is_default: true });
  const marked = async () =>
    (await call(listBankAccounts)).filter((found) => found.is_default).map(({ id }) => id);
  expect(await marked()).toEqual([added.id]);

  const { id: accountId, ...form } = added;
  const changed = { params: { accountId }, body: { ...form, name: 'Glavni', is_default: false } };
  expect(await call(changeBankAccount, changed)).toMatchObject({ name: 'Glavni', is_default: true });
  await call(deleteBankAccount, { params: { accountId } });
  expect(await marked()).toHaveLength(1);
});

test.each([
  ['without any number', { iban: '' }, 'ACCOUNT_NUMBER_REQUIRED'],
  ['with a mistyped IBAN', { iban: 'DE89370400440532013001' }, 'IBAN_INVALID'],
  ['in a currency that invoices lack', { currency: 'XYZ' }, 'CURRENCY_INVALID'],
  [
    'that is there, written shorter',
    { iban: '', account_number: '901-12450318-62', currency: '' },
    'ACCOUNT_EXISTS'
  ]
])('an account %s is refused', async (_case, changes, code) => {
  const { call } = await person('milica.saric', 'Sava');
  expect(await call(addBankAccount, { body: account(changes) })).toMatchObject({ code });
});

test('an import adds what the company lacks, and only who keeps the settings may do it', async () => {
  const { call } = await person('milica.saric', 'Sava');
  const before = await call(listBankAccounts);
  const { id: _id, ...known } = before[0]!;
  const fresh = account({ iban: '', account_number: '914-0000000112233-54', currency: '' });
  const after = await call(importBankAccounts, { body: { accounts: [known, fresh, fresh] } });
  expect(after).toHaveLength(before.length + 1);
  expect(after.at(-1)).toMatchObject({ account_number: fresh.account_number, currency: 'RSD' });

  const nikola = await person('nikola.djukic', 'Sava');
  expect(await nikola.call(addBankAccount, { body: account() })).toMatchObject({ code: 'FORBIDDEN' });
});
