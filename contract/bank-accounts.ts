import Type, { type Static } from 'typebox';
import { company, endpoint } from './endpoint.ts';
import { Id } from './shapes.ts';

export const BankAccount = Type.Object({
  id: Id,
  name: Type.String(),
  account_number: Type.String(),
  iban: Type.String(),
  swift: Type.String(),
  bank_name: Type.String(),
  currency: Type.String(),
  is_default: Type.Boolean()
});
export type BankAccount = Static<typeof BankAccount>;

export const listBankAccounts = endpoint('GET', '/company/:companyId/bank-accounts', {
  access: company(),
  answer: Type.Array(BankAccount)
});
