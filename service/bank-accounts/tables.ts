/*
 * Sets up the table of each company's bank accounts, whose rows go when their company is deleted,
 * and then a step that gives every account a version, starting at 1.
 */
import { defineStep, defineTables } from '../core/database.ts';

defineTables('bank-accounts', [
  `CREATE TABLE bank_accounts (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     name TEXT NOT NULL, account_number TEXT NOT NULL DEFAULT '', iban TEXT NOT NULL DEFAULT '',
     swift TEXT NOT NULL DEFAULT '', bank_name TEXT NOT NULL DEFAULT '', currency TEXT NOT NULL,
     is_default INTEGER NOT NULL DEFAULT 0
   );
   CREATE INDEX bank_accounts_by_company ON bank_accounts (company_id);`
]);

defineStep(
  '2027-01-01 bank-accounts: accounts know their version',
  'ALTER TABLE bank_accounts ADD COLUMN version INTEGER NOT NULL DEFAULT 1'
);
