import Type, { type Static } from 'typebox';
import { company, endpoint, Nothing } from './endpoint.ts';
import { Id, Name, OperationId, seen } from './shapes.ts';

const Text = Name({ maxLength: 200 });

const form = {
  name: Text,
  account_number: Text,
  iban: Text,
  swift: Text,
  bank_name: Text,
  currency: Type.String({ maxLength: 3 }),
  is_default: Type.Boolean()
};

export const BankAccount = Type.Object({ id: Id, ...form, version: Type.Integer() });
export type BankAccount = Static<typeof BankAccount>;

/**
 * Without a currency it takes that of the country. Refused with the `field` and ACCOUNT_NUMBER_REQUIRED (neither number
 * nor IBAN), IBAN_INVALID, CURRENCY_INVALID or ACCOUNT_EXISTS.
 */
export const BankAccountForm = Type.Object(form);
export type BankAccountForm = Static<typeof BankAccountForm>;

export const listBankAccounts = endpoint('GET', '/company/:companyId/bank-accounts', {
  access: company.settings(),
  answer: Type.Array(BankAccount)
});

export const addBankAccount = endpoint('POST', '/company/:companyId/bank-accounts', {
  access: company.settings('settings-access'),
  body: Type.Object({ ...form, operation_id: Type.Optional(OperationId) }),
  answer: BankAccount
});

export const changeBankAccount = endpoint('PUT', '/company/:companyId/bank-accounts/:accountId', {
  access: company.settings('settings-access'),
  body: Type.Object({ ...form, ...seen }),
  answer: BankAccount
});

export const deleteBankAccount = endpoint('DELETE', '/company/:companyId/bank-accounts/:accountId', {
  access: company.settings('settings-access'),
  answer: Nothing
});

/** Adds accounts that a public register lists; those that the company has already are left out. */
export const importBankAccounts = endpoint('POST', '/company/:companyId/bank-accounts/import', {
  access: company.settings('settings-access'),
  isRepeatable: true,
  body: Type.Object({ accounts: Type.Array(BankAccountForm, { minItems: 1, maxItems: 200 }) }),
  answer: Type.Array(BankAccount)
});
