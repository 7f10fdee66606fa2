import { v7 as newId } from 'uuid';
import type { BankAccount, BankAccountForm } from '#contract/bank-accounts.ts';
import { invoiceCurrencies } from '#domain/currencies.ts';
import { isIban } from '#domain/iban.ts';
import type { Database } from '../core/database.ts';
import { notFound, Refusal } from '../core/refusal.ts';

type Row = Omit<BankAccount, 'is_default'> & { is_default: number };

/** The default account first. */
export function listAccounts(db: Database, companyId: string): BankAccount[] {
  const rows = db.all<Row>(
    `SELECT id, name, account_number, iban, swift, bank_name, currency, is_default, version
     FROM bank_accounts WHERE company_id = :companyId ORDER BY is_default DESC, id`,
    { companyId }
  );
  return rows.map((row) => ({ ...row, is_default: Boolean(row.is_default) }));
}

export function findAccount(db: Database, companyId: string, id: string) {
  const account = listAccounts(db, companyId).find((known) => known.id === id);
  if (!account) throw notFound('This bank account');
  return account;
}

/** A company's first account is its default one. Answers the new account's id. */
export function addAccount(db: Database, companyId: string, account: BankAccountForm) {
  const id = newId();
  const isFirst = listAccounts(db, companyId).length === 0;
  db.insert('bank_accounts', { id, company_id: companyId, ...account, is_default: isFirst });
  if (account.is_default) makeDefault(db, companyId, id);
  return id;
}

/** There is always exactly one where there are accounts. */
export function makeDefault(db: Database, companyId: string, id: string) {
  db.run(
    `UPDATE bank_accounts SET is_default = (id = :id), version = version + 1
     WHERE company_id = :companyId AND is_default <> (id = :id)`,
    { id, companyId }
  );
}

/** The account as it is kept, or the refusal that names the faulty field. */
export function readAccount(form: BankAccountForm, country: string): BankAccountForm {
  const account = {
    ...form,
    name: form.name.trim() || form.bank_name.trim(),
    account_number: form.account_number.trim(),
    iban: form.iban.replace(/\s/g, '').toUpperCase(),
    swift: form.swift.replace(/\s/g, '').toUpperCase(),
    bank_name: form.bank_name.trim(),
    currency: form.currency.trim().toUpperCase() || (country === 'RS' ? 'RSD' : 'EUR')
  };
  if (!account.account_number && !account.iban) refuse('ACCOUNT_NUMBER_REQUIRED', 'account_number');
  if (account.iban && !isIban(account.iban)) refuse('IBAN_INVALID', 'iban');
  if (!invoiceCurrencies.some((currency) => currency === account.currency)) {
    refuse('CURRENCY_INVALID', 'currency');
  }
  return account;
}

function refuse(code: string, field: keyof BankAccountForm): never {
  throw new Refusal(400, code, `The account's ${field} is missing or not valid`, { details: { field } });
}
