import { listBankAccounts } from '#contract/bank-accounts.ts';
import '../company/creation.ts';
import { during } from '../core/events.ts';
import { handle } from '../core/handle.ts';
import { addAccount, listAccounts } from './accounts.ts';
import './tables.ts';

handle(listBankAccounts, ({ db, company }) => listAccounts(db, company.id));

during('company.created', (db, { company_id: companyId, bank_accounts: accounts }) => {
  for (const { account, iban, swift, bank, currency } of accounts) {
    addAccount(db, companyId, {
      name: bank,
      account_number: account,
      iban,
      swift,
      bank_name: bank,
      currency
    });
  }
});
