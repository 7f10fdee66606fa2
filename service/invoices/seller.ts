import type { Seller } from '#contract/invoices.ts';
import { listAccounts } from '../bank-accounts/accounts.ts';
import type { Database } from '../core/database.ts';

/** The company as its invoices name it, with the account into which the buyer pays. */
export function findSeller(db: Database, companyId: string, accountId?: string): Seller {
  const company = db.one<Omit<Seller, 'account_number'>>(
    'SELECT name, pib, mb, address, city, zip, country, email FROM companies WHERE id = :companyId',
    { companyId }
  )!;
  const accounts = listAccounts(db, companyId);
  const account = accounts.find(({ id }) => id === accountId) ?? accounts[0];
  return { ...company, account_number: account?.account_number || account?.iban || '' };
}
