import { exchangeSyncJob } from '#contract/exchange.ts';
import { getControlCenter, setupSteps } from '#contract/home.ts';
import '../bank-accounts/tables.ts';
import '../company/logo.ts';
import { modulesOf } from '../company/modules.ts';
import { holdsAny, type CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { handle } from '../core/handle.ts';
import { addQuickAction, quickActionsOf } from '../workspace/quick-actions.ts';
import { storageOf } from '../workspace/storage.ts';
import { findWaitingDespatches } from './despatches.ts';
import { countInvoices, findChanges, findWaiting, readStandings } from './invoices.ts';
import { findLastSync } from './sync-state.ts';
import './tables.ts';

handle(getControlCenter, ({ db, company, now }) => {
  const standings = readStandings(db, company, dayOf(now));
  const groups = [findWaiting(db, company, standings), findWaitingDespatches(db, company.id)];
  const steps = missingSteps(db, company);
  const sync = findLastSync(db, company.id);
  return {
    setup: { missing_count: steps.length, steps },
    actions: { total: groups.reduce((sum, { count }) => sum + count, 0), groups },
    changes: { items: findChanges(db, company.id, now) },
    sync,
    statistics: countInvoices(standings),
    storage: storageOf(db, company.id),
    quick_actions: quickActionsOf(db, company)
  };
});

/** What a company that has just begun hasn't done yet. */
function missingSteps(db: Database, company: CompanyAccess) {
  const found = db.one<Record<(typeof setupSteps)[number], number>>(
    `SELECT EXISTS (SELECT 1 FROM bank_accounts WHERE company_id = :companyId) AS account,
       EXISTS (SELECT 1 FROM company_logos WHERE company_id = :companyId) AS logo,
       EXISTS (SELECT 1 FROM partners WHERE company_id = :companyId) AS partner,
       EXISTS (SELECT 1 FROM sellables WHERE company_id = :companyId) AS sellable,
       EXISTS (SELECT 1 FROM invoices WHERE company_id = :companyId AND sales_type = 'sales') AS invoice`,
    { companyId: company.id }
  )!;
  const maySettle = holdsAny(company.permissions, ['settings-access']);
  const isOpen = (id: (typeof setupSteps)[number]) => {
    if (id === 'account') return maySettle;
    if (id === 'invoice') return modulesOf(db, company.id).invoicing === true;
    // Who issues invoices without a logo has begun all the same; the settings still offer one.
    return id === 'logo' ? maySettle && !found.invoice : true;
  };
  return setupSteps.filter((id) => !found[id] && isOpen(id)).map((id) => ({ id }));
}

addQuickAction({ id: 'invoice', family: 'invoices:write', module: 'invoicing' });
addQuickAction({ id: 'partner', family: 'partners:write' });
addQuickAction({
  id: 'sync',
  family: 'invoices:write',
  module: 'invoicing',
  // Only Serbian companies have an e-invoice exchange.
  region: 'rs',
  disabledReason: (db, companyId) =>
    db.one(
      `SELECT 1 FROM jobs WHERE company_id = :companyId AND type = :type
         AND status IN ('queued', 'running', 'cancelling') LIMIT 1`,
      { companyId, type: exchangeSyncJob }
    )
      ? 'SYNC_RUNNING'
      : null
});
