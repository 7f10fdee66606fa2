import { v7 as newId } from 'uuid';
import type { BankAccount } from '#contract/bank-accounts.ts';
import type { Database } from '../core/database.ts';

/** The default account first. */
export function listAccounts(db: Database, companyId: string): BankAccount[] {
  const rows = db.all<Omit<BankAccount, 'is_default'> & { is_default: number }>(
    `SELECT id, name, account_number, iban, swift, bank_name, currency, is_default
     FROM bank_accounts WHERE company_id = :companyId ORDER BY is_default DESC, id`,
    { companyId }
  );
  return rows.map((row) => ({ ...row, is_default: Boolean(row.is_default) }));
}

/** A company's first account is its default one. */
export function addAccount(db: Database, companyId: string, account: Omit<BankAccount, 'id' | 'is_default'>) {
  const isFirst = !db.one('SELECT 1 FROM bank_accounts WHERE company_id = :companyId', { companyId });
  db.insert('bank_accounts', { id: newId(), company_id: companyId, ...account, is_default: isFirst });
}
