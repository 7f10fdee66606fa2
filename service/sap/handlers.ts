import {
  activateSap,
  cancelSapSync,
  disconnectSap,
  getSap,
  pauseSap,
  reconcileSapWebhook,
  saveSapConnection,
  syncSap
} from '#contract/sap.ts';
import type { Database } from '../core/database.ts';
import { handle, handleSlowly } from '../core/handle.ts';
import { findJob, stopJob } from '../core/jobs.ts';
import { notFound, Refusal, versionConflict } from '../core/refusal.ts';
import './accounting.ts';
import {
  findConnection,
  openConnection,
  requireConnection,
  saveConnection,
  toConnection,
  tryAccess,
  type ConnectionRow
} from './connection.ts';
import { countRecords, listRuns, startSync } from './sync.ts';

handle(getSap, ({ db, company }) => {
  const row = findConnection(db, company.id);
  const { postings } = db.one<{ postings: number }>(
    'SELECT COUNT(*) AS postings FROM sap_postings WHERE company_id = :id AND number IS NOT NULL',
    { id: company.id }
  )!;
  return {
    connection: row ? toConnection(row) : null,
    counts: { ...countRecords(db, company.id), postings },
    runs: listRuns(db, company.id)
  };
});

handleSlowly(saveSapConnection, async ({ db, company, body, change: changeWith }) => {
  await tryAccess(db, company.id, body);
  return changeWith(() => {
    const saved = saveConnection(db, company.id, body);
    cancelRuns(db, company.id);
    return toConnection(saved);
  });
});

const change = (db: Database, { id }: ConnectionRow, changes: Partial<ConnectionRow>) => {
  db.update('sap_connections', id, changes);
  return toConnection(db.one<ConnectionRow>('SELECT * FROM sap_connections WHERE id = :id', { id })!);
};

handleSlowly(activateSap, async ({ db, company, change: changeWith }) => {
  const row = requireConnection(db, company.id);
  const sap = await openConnection(db, row);
  const isRegistered = await sap.registerWebhook().then(
    () => true,
    (error: unknown) => {
      // Everything but the news of changes works without the bridge.
      if (error instanceof Refusal && error.code === 'SAP_BRIDGE_MISSING') return false;
      throw error;
    }
  );
  return changeWith(() => {
    refuseChanged(db, row);
    return change(db, row, { status: 'active', bridge_registered: Number(isRegistered) });
  });
});

/** What SAP has said holds for the access with which it was asked. */
function refuseChanged(db: Database, { company_id: companyId, version }: ConnectionRow) {
  if (requireConnection(db, companyId).version === version) return;
  throw versionConflict();
}

handle(pauseSap, ({ db, company }) => {
  const paused = change(db, requireConnection(db, company.id), { status: 'paused' });
  cancelRuns(db, company.id);
  return paused;
});

handle(disconnectSap, ({ db, company }) => {
  cancelRuns(db, company.id);
  db.run('DELETE FROM sap_connections WHERE company_id = :id', { id: company.id });
});

handle(syncSap, ({ db, company, user }) => {
  if (requireConnection(db, company.id).status !== 'active') {
    throw new Refusal(409, 'SAP_NOT_ACTIVE', 'The connection to SAP is not active');
  }
  return startSync(db, { companyId: company.id, userId: user.id });
});

handle(cancelSapSync, ({ db, company, params }) => {
  const run = listRuns(db, company.id).find(({ id }) => id === params.sapRunId);
  if (!run) throw notFound('This synchronisation');
  if (!run.can_cancel) throw new Refusal(409, 'JOB_CANT_STOP', 'This synchronisation has ended');
  stopJob({ db }, findJob({ db }, run.id)!.job);
  return listRuns(db, company.id).find(({ id }) => id === run.id)!;
});

function cancelRuns(db: Database, companyId: string) {
  for (const { id, can_cancel: isOpen } of listRuns(db, companyId))
    if (isOpen) stopJob({ db }, findJob({ db }, id)!.job);
}

handleSlowly(reconcileSapWebhook, async ({ db, company, change: changeWith }) => {
  const row = requireConnection(db, company.id);
  const sap = await openConnection(db, row);
  await sap.registerWebhook();
  return changeWith(() => {
    refuseChanged(db, row);
    return change(db, row, { bridge_registered: 1 });
  });
});
