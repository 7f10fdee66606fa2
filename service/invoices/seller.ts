import type { BankAccount } from '#contract/bank-accounts.ts';
import type { InvoiceForm, Seller } from '#contract/invoices.ts';
import { listAccounts } from '../bank-accounts/accounts.ts';
import type { Database } from '../core/database.ts';
import type { InvoiceRow } from './store.ts';

/** Who issued an invoice and wants to be paid, as he was then; an account that he lacked may have come since. */
export function sellerOf(
  db: Database,
  { company_id: companyId, sales_type: salesType }: Pick<InvoiceRow, 'company_id' | 'sales_type'>,
  { seller, bank_account_id: accountId }: InvoiceForm
): Seller {
  if (seller && (seller.account_number || salesType === 'purchase')) return seller;
  const company = findSeller(db, companyId, accountId);
  return { ...company, ...seller, account_number: company.account_number };
}

/** The company as its invoices name it, with the account into which the buyer pays. */
export function findSeller(db: Database, companyId: string, accountId?: string): Seller {
  const company = db.one<Omit<Seller, 'account_number'>>(
    'SELECT name, pib, mb, address, city, zip, country, email FROM companies WHERE id = :companyId',
    { companyId }
  )!;
  const accounts = listAccounts(db, companyId);
  const account = accounts.find(({ id }) => id === accountId) ?? accounts[0];
  return { ...company, account_number: account ? numberOf(account) : '' };
}

export const numberOf = ({ account_number: number, iban }: BankAccount) => number || iban;
