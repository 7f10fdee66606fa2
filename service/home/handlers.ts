import { getControlCenter, setupSteps, type SyncState } from '#contract/home.ts';
import type { CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { handle } from '../core/handle.ts';
import { quickActionsOf } from '../workspace/quick-actions.ts';
import { storageOf } from '../workspace/storage.ts';
import { countInvoices, findChanges, findWaiting, readStandings } from './invoices.ts';
import { findLastSync } from './sync-state.ts';
import './tables.ts';

handle(getControlCenter, ({ db, company, now }) => {
  const today = dayOf(now);
  const standings = readStandings(db, company.id, today);
  const waiting = findWaiting(db, company.id, standings);
  const steps = missingSteps(db, company.id);
  const sync = findLastSync(db, company.id);
  return {
    setup: { missing_count: steps.length, steps },
    actions: { total: waiting.count, groups: [waiting] },
    changes: { items: findChanges(db, company.id, now) },
    sync,
    statistics: countInvoices(standings, today),
    storage: storageOf(db, company.id),
    quick_actions: [...ownActions(company, sync), ...quickActionsOf(db, company)]
  };
});

/** What a company that has just begun hasn't done yet. */
function missingSteps(db: Database, companyId: string) {
  const found = db.one<Record<(typeof setupSteps)[number], number>>(
    `SELECT EXISTS (SELECT 1 FROM partners WHERE company_id = :companyId) AS partner,
       EXISTS (SELECT 1 FROM sellables WHERE company_id = :companyId) AS sellable,
       EXISTS (SELECT 1 FROM invoices WHERE company_id = :companyId AND sales_type = 'sales') AS invoice`,
    { companyId }
  )!;
  return setupSteps.filter((id) => !found[id]).map((id) => ({ id }));
}

function ownActions({ region }: CompanyAccess, sync: SyncState | null) {
  const isRunning = sync !== null && ['queued', 'running', 'cancelling'].includes(sync.status);
  return [
    { id: 'invoice', disabled_reason: null },
    { id: 'partner', disabled_reason: null },
    // Only Serbian companies have an e-invoice exchange.
    ...(region === 'rs' ? [{ id: 'sync', disabled_reason: isRunning ? 'SYNC_RUNNING' : null }] : [])
  ];
}
