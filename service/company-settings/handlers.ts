import { getSettingsOverview } from '#contract/company-settings.ts';
import { lastEntries } from '../audit/log.ts';
import { listAccounts } from '../bank-accounts/accounts.ts';
import { findPrintedLogo } from '../company/logo.ts';
import { findCompany } from '../company/records.ts';
import { holdsAny } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { handle } from '../core/handle.ts';
import { findSyncs } from '../home/sync-state.ts';
import { listMembers } from '../people/members.ts';
import { storageOf } from '../workspace/storage.ts';

/** What invoices say of a company, so that none of it should be missing. */
const facts = ['address', 'city', 'zip', 'email'] as const;

handle(getSettingsOverview, (call) => {
  const { db, company, now } = call;
  const record = findCompany(db, company.id);
  const accounts = listAccounts(db, company.id);
  const people = listMembers(db, company.id);
  return {
    missing_facts: facts.filter((name) => !record[name]),
    has_logo: findPrintedLogo(db, company.id) !== undefined,
    bank_accounts: {
      count: accounts.length,
      foreign_currency_count: accounts.filter(({ currency }) => currency !== homeCurrency(record)).length
    },
    people: {
      count: people.length,
      administrator_count: people.filter(({ permissions }) => permissions.includes('*')).length,
      without_second_factor_count: people.filter((person) => !person.two_factor_enabled).length,
      invited_count: countInvited(db, company.id, now)
    },
    storage: storageOf(db, company.id),
    exchange: company.region === 'rs' ? { syncs: findSyncs(db, company.id, 10) } : null,
    invoices: countInvoices(db, company.id),
    last_changes: holdsAny(company.permissions, ['users-manipulation']) ? lastEntries(call, 6) : []
  };
});

const homeCurrency = ({ country }: { country: string }) => (country === 'RS' ? 'RSD' : 'EUR');

const countInvited = (db: Database, companyId: string, now: string) =>
  db.one<{ count: number }>(
    `SELECT COUNT(*) AS count FROM invitations
     WHERE company_id = :companyId AND accepted_at IS NULL AND withdrawn_at IS NULL AND expires_at > :now`,
    { companyId, now }
  )!.count;

const countInvoices = (db: Database, companyId: string) =>
  db.one<{ issued_count: number; draft_count: number }>(
    `SELECT coalesce(SUM(iif(status <> 'draft', count, 0)), 0) AS issued_count,
       coalesce(SUM(iif(status = 'draft', count, 0)), 0) AS draft_count
     FROM invoice_days WHERE company_id = :companyId AND sales_type = 'sales'`,
    { companyId }
  )!;
