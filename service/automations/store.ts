import type { ShareTriggerType, ShareWorkflow, ShareWorkflowScope } from '#contract/share-workflows.ts';
import { isInvoiceTrigger } from '#contract/share-workflows.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { notifyOn } from '../notifications/notify.ts';
import { membersOf } from '../notifications/receivers.ts';
import './tables.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /** The service has paused a rule that shares: what it names is gone, or its maker may no longer do it. */
    'workflow.paused': { companyId: string; userId: string | null; workflowId: number; name: string };
  }
}

export type WorkflowRow = {
  id: number;
  company_id: string;
  created_by: string | null;
  name: string;
  trigger_types: string;
  scope: string;
  allow_download: number;
  watermark: number;
  expires_in: number | null;
  notify_internally: number;
  password_hash: string | null;
  is_active: number;
  paused_reason: ShareWorkflow['paused_reason'];
  last_run_at: string | null;
  created_at: string;
  version: number;
};

export const triggersOf = (row: Pick<WorkflowRow, 'trigger_types'>) =>
  JSON.parse(row.trigger_types) as ShareTriggerType[];
export const scopeOf = (row: Pick<WorkflowRow, 'scope'>) => JSON.parse(row.scope) as ShareWorkflowScope;

export const findWorkflowRow = (db: Database, id: number) =>
  db.one<WorkflowRow>('SELECT * FROM share_workflows WHERE id = :id', { id });

/** What a rule waits for, written as events ask for it. */
function targetsOf(trigger: ShareTriggerType, scope: ShareWorkflowScope) {
  if (trigger === 'document_archived') return or(scope.document_type_ids);
  if (trigger === 'file_uploaded') return or(scope.folder_ids);
  const directions =
    scope.invoice_direction === 'both' ? ['sales', 'purchase'] : [scope.invoice_direction ?? 'sales'];
  return directions.flatMap((direction) => or(scope.invoice_types).map((type) => `${direction} ${type}`));
}
const or = (chosen: string[]) => (chosen.length > 0 ? chosen : ['']);

/** Rules that rest wait for nothing. */
export function keepTargets(db: Database, row: WorkflowRow) {
  db.run('DELETE FROM share_workflow_targets WHERE workflow_id = :id', { id: row.id });
  if (!row.is_active) return;
  for (const trigger of triggersOf(row)) {
    for (const target of new Set(targetsOf(trigger, scopeOf(row)))) {
      db.insert('share_workflow_targets', {
        company_id: row.company_id,
        trigger_type: trigger,
        target,
        workflow_id: row.id
      });
    }
  }
}

/** The rules that wait for this, by any of its targets. */
export function findWaiting(db: Database, companyId: string, trigger: ShareTriggerType, targets: string[]) {
  const general = isInvoiceTrigger(trigger) ? targets.map((target) => `${target.split(' ')[0]} `) : [''];
  return db
    .all<{ id: number }>(
      `SELECT DISTINCT workflow_id AS id FROM share_workflow_targets
       WHERE company_id = :companyId AND trigger_type = :trigger
         AND target IN (SELECT value FROM json_each(:targets))`,
      { companyId, trigger, targets: JSON.stringify([...targets, ...general]) }
    )
    .map(({ id }) => id);
}

export function pauseWorkflow(
  db: Database,
  row: WorkflowRow,
  reason: Exclude<WorkflowRow['paused_reason'], ''>
) {
  if (!row.is_active) return;
  db.run(
    'UPDATE share_workflows SET is_active = 0, paused_reason = :reason, version = version + 1 WHERE id = :id',
    { id: row.id, reason }
  );
  keepTargets(db, { ...row, is_active: 0 });
  emit(db, 'workflow.paused', {
    companyId: row.company_id,
    userId: row.created_by,
    workflowId: row.id,
    name: row.name
  });
}

/** People whom a rule shares with, each once, though a contact can be in several groups. */
export const recipientsSql = `
  SELECT DISTINCT share_contacts.id, share_contacts.name, share_contacts.email FROM share_contacts
  WHERE share_contacts.id IN (
    SELECT contact_id FROM share_workflow_contacts WHERE workflow_id = :id
    UNION SELECT contact_id FROM share_workflow_groups JOIN share_group_members USING (group_id)
    WHERE workflow_id = :id
  ) ORDER BY share_contacts.name`;

export const listRecipients = (db: Database, id: number) =>
  db.all<{ id: number; name: string; email: string }>(recipientsSql, { id });

/** Without anybody left a rule would seem to work. */
export function pauseWithoutRecipients(db: Database, companyId: string) {
  const active = db.all<WorkflowRow>(
    'SELECT * FROM share_workflows WHERE company_id = :companyId AND is_active = 1',
    { companyId }
  );
  for (const row of active)
    if (listRecipients(db, row.id).length === 0) pauseWorkflow(db, row, 'NO_RECIPIENT');
}

/**
 * A folder or a type that a rule names is gone. The last one stays in its list, as an empty one would mean everything.
 */
export function forgetTarget(
  db: Database,
  companyId: string,
  key: 'folder_ids' | 'document_type_ids',
  id: string
) {
  const rows = db.all<WorkflowRow>(
    `SELECT * FROM share_workflows WHERE company_id = :companyId
       AND EXISTS (SELECT 1 FROM json_each(scope, '$.${key}') WHERE value = :id)`,
    { companyId, id }
  );
  for (const row of rows) {
    const scope = scopeOf(row);
    const left = scope[key].filter((one) => one !== id);
    if (left.length === 0) {
      pauseWorkflow(db, row, 'TARGET_DELETED');
      continue;
    }
    const changed = { ...row, scope: JSON.stringify({ ...scope, [key]: left }) };
    db.run('UPDATE share_workflows SET scope = :scope WHERE id = :id', { id: row.id, scope: changed.scope });
    keepTargets(db, changed);
  }
}

notifyOn('workflow.paused', {
  type: 'workflow_paused',
  title: 'notifications.events.workflowPaused',
  company: ({ companyId }) => companyId,
  receivers: ({ companyId, userId }, db) => {
    const members = membersOf(db, companyId);
    // Who has left can't mend it: then the administrators hear of it.
    return userId && members.includes(userId)
      ? [userId]
      : membersOf(db, companyId, { mayDo: ['settings-access'] });
  },
  groupKey: ({ workflowId }) => `workflow:${workflowId}`,
  content: ({ name, workflowId }) => ({
    subtitle: name,
    data: { path: `/company/workflows?workflowId=${workflowId}` }
  })
});
