import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { Refusal } from '../core/refusal.ts';
import { directPostings, type AccountingSystem } from '../payables/accounting.ts';
import { retryPosting } from '../payables/posting.ts';
import { isWithdrawn, type CaseRow, type Cause } from '../payables/store.ts';
import { sapOf, wasSentToSap } from '../sap/accounting.ts';
import { findConnection } from '../sap/connection.ts';
import { beginRun, endRun, findRunOf, type RunRow } from './runs.ts';
import { findActive } from './store.ts';

const template = 'payables_to_sap';

const findCase = (db: Database, operationId: string) =>
  db.one<CaseRow>(
    'SELECT ap_cases.* FROM ap_cases JOIN ap_postings ON case_id = id WHERE operation_id = :operationId',
    { operationId }
  );

/**
 * Approved payables are posted in SAP, by the same jobs as everywhere else. What was once sent there stays there, though
 * the workflow was switched off, or SAP disconnected since.
 */
directPostings((db, { operationId }) => {
  const row = findCase(db, operationId);
  if (!row) return;
  const isLedThere = findActive(db, row.company_id, template) && findConnection(db, row.company_id);
  return isLedThere || wasSentToSap(db, operationId) ? noteRuns(row) : undefined;
});

const noteRuns = (row: CaseRow): AccountingSystem => ({
  async post(db, operationId, document) {
    const run = db.transaction(() =>
      beginRun(db, {
        company_id: row.company_id,
        template,
        source: operationId,
        subject: `${row.invoice_number}, ${row.supplier_name}`
      })
    );
    try {
      const taken = await sapOf(row.company_id).post(db, operationId, document);
      db.transaction(() => endRun(db, run, 'completed'));
      return taken;
    } catch (error) {
      // It is tried again, until the payables give it up.
      db.update('integration_runs', run.id, { status: 'pending' });
      throw error;
    }
  },
  /** Asked once an invoice was withdrawn: nothing more will be posted. */
  async find(db, operationId) {
    const posted = await sapOf(row.company_id).find(db, operationId);
    const run = findRunOf(db, { template, source: operationId });
    if (run) db.transaction(() => endRun(db, run, 'completed'));
    return posted;
  }
});

during('payable.refused', (db, { caseId }) => {
  const posting = db.one<{ source: string; code: string }>(
    'SELECT operation_id AS source, last_error_code AS code FROM ap_postings WHERE case_id = :caseId',
    { caseId }
  )!;
  const run = findRunOf(db, { template, source: posting.source });
  if (run) endRun(db, run, 'failed', posting.code);
});

export function retryPayable(db: Database, { source }: RunRow, cause: Cause) {
  const row = findCase(db, source);
  if (row?.state !== 'posting_failed' || isWithdrawn(db, row)) {
    throw new Refusal(409, 'EXECUTION_NOT_FAILED', 'This invoice no longer waits to be posted');
  }
  retryPosting(db, row, cause);
}
