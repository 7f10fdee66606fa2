import type { InvoiceForm, Seller } from '#contract/invoices.ts';
import { listAccounts } from '../bank-accounts/accounts.ts';
import type { Database } from '../core/database.ts';

/** Who issued an invoice and wants to be paid: a received one names him, all others are the company's own. */
export const sellerOf = (
  db: Database,
  companyId: string,
  { seller, bank_account_id: accountId }: InvoiceForm
) => seller ?? findSeller(db, companyId, accountId);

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
