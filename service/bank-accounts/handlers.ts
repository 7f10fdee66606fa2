import {
  addBankAccount,
  changeBankAccount,
  deleteBankAccount,
  importBankAccounts,
  listBankAccounts,
  type BankAccountForm
} from '#contract/bank-accounts.ts';
import { isSameAccount } from '#domain/bank-accounts.ts';
import '../company/creation.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { handle } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import { addAccount, findAccount, listAccounts, makeDefault, readAccount } from './accounts.ts';
import './tables.ts';

handle(listBankAccounts, ({ db, company }) => listAccounts(db, company.id));

handle(addBankAccount, ({ db, company, body: { operation_id: _operation, ...form } }) => {
  const account = readAccount(form, countryOf(db, company.id));
  refuseKnown(db, company.id, account);
  return findAccount(db, company.id, addAccount(db, company.id, account));
});

handle(changeBankAccount, ({ db, company, params: { accountId }, body }) => {
  const { is_default: wasDefault, version } = findAccount(db, company.id, accountId);
  const { version: seenVersion = version, operation_id: _operation, ...form } = body;
  const { is_default: isDefault, ...changes } = readAccount(form, countryOf(db, company.id));
  refuseKnown(db, company.id, { ...changes, is_default: isDefault }, accountId);
  db.updateVersion('bank_accounts', accountId, seenVersion, changes);
  // The mark moves by setting it elsewhere, so that there is always one account that invoices take.
  if (isDefault && !wasDefault) makeDefault(db, company.id, accountId);
  return findAccount(db, company.id, accountId);
});

handle(deleteBankAccount, ({ db, company, params: { accountId } }) => {
  const { is_default: wasDefault } = findAccount(db, company.id, accountId);
  db.run('DELETE FROM bank_accounts WHERE id = :accountId', { accountId });
  const [next] = listAccounts(db, company.id);
  if (wasDefault && next) makeDefault(db, company.id, next.id);
});

handle(importBankAccounts, ({ db, company, body }) => {
  const country = countryOf(db, company.id);
  for (const form of body.accounts) {
    const account = { ...readAccount(form, country), is_default: false };
    const isKnown = listAccounts(db, company.id).some((known) => isSameAccount(known, account));
    if (!isKnown) addAccount(db, company.id, account);
  }
  return listAccounts(db, company.id);
});

during('company.created', (db, { company_id: companyId, bank_accounts: accounts }) => {
  for (const { account, iban, swift, bank, currency } of accounts) {
    addAccount(db, companyId, {
      name: bank,
      account_number: account,
      iban,
      swift,
      bank_name: bank,
      currency,
      is_default: false
    });
  }
});

/** One number may hold several currencies, each with an entry of its own. */
function refuseKnown(db: Database, companyId: string, account: BankAccountForm, ownId?: string) {
  const isKnown = listAccounts(db, companyId).some(
    (known) => known.id !== ownId && known.currency === account.currency && isSameAccount(known, account)
  );
  if (isKnown) {
    throw new Refusal(409, 'ACCOUNT_EXISTS', 'The company has this account already', {
      details: { field: account.account_number ? 'account_number' : 'iban' }
    });
  }
}

const countryOf = (db: Database, companyId: string) =>
  db.one<{ country: string }>('SELECT country FROM companies WHERE id = :companyId', { companyId })!.country;
