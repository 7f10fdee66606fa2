import type { ShareTriggerType, ShareWorkflow, ShareWorkflowScope } from '#contract/share-workflows.ts';
import { isInvoiceTrigger } from '#contract/share-workflows.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { startJob } from '../core/jobs.ts';
import { foldersSql } from '../drive/events.ts';
import { whereIs } from '../drive/nodes.ts';
import { mendersOf } from '../notifications/receivers.ts';
import '../share/paused-rules.ts';
import './tables.ts';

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

/** What a rule shares: a file of the drive, a document of the archive, or an invoice. */
export type ItemKind = 'node' | 'document' | 'invoice';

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

export const sharingJob = 'WORKFLOW_SHARING';
/** What comes within a minute goes out together: 2,000 files dropped into a folder are one mail. */
const gathering = 60_000;

export const shareSoon = (db: Database, companyId: string, workflowId: number) =>
  startJob(
    db,
    sharingJob,
    { companyId },
    { workflowId },
    {
      line: `workflow ${workflowId}`,
      at: new Date(Date.now() + gathering).toISOString(),
      unlessWaiting: true
    }
  );

const forgetTargets = (db: Database, id: number) =>
  db.run('DELETE FROM share_workflow_targets WHERE workflow_id = :id', { id });

/** Rules that rest wait for nothing. What was taken up and fits no longer is never shared, neither now nor later. */
export function keepTargets(db: Database, row: WorkflowRow) {
  forgetTargets(db, row.id);
  for (const trigger of row.is_active ? triggersOf(row) : []) {
    for (const target of new Set(targetsOf(trigger, scopeOf(row)))) {
      db.insert('share_workflow_targets', {
        company_id: row.company_id,
        trigger_type: trigger,
        target,
        workflow_id: row.id
      });
    }
  }
  db.run(
    `DELETE FROM share_workflow_items WHERE workflow_id = :id AND shared_at IS NULL AND was_sent = 0 AND NOT EXISTS (
       SELECT 1 FROM share_workflow_targets AS wanted
       WHERE wanted.workflow_id = :id AND wanted.trigger_type = share_workflow_items.trigger_type
         AND target IN (SELECT value FROM json_each(targets))
     )`,
    { id: row.id }
  );
  const waits = db.one('SELECT 1 FROM share_workflow_items WHERE workflow_id = :id AND shared_at IS NULL', {
    id: row.id
  });
  if (waits) shareSoon(db, row.company_id, row.id);
}

/** A rule for everything waits for a target without a name. */
export const withGeneral = (trigger: ShareTriggerType, targets: string[]) => [
  ...targets,
  isInvoiceTrigger(trigger) ? `${targets[0]!.split(' ')[0]} ` : ''
];

/** The rules that wait for this, by any of its targets. */
export function findWaiting(db: Database, companyId: string, trigger: ShareTriggerType, targets: string[]) {
  return db
    .all<{ id: number }>(
      `SELECT DISTINCT workflow_id AS id FROM share_workflow_targets
       WHERE company_id = :companyId AND trigger_type = :trigger
         AND target IN (SELECT value FROM json_each(:targets))`,
      { companyId, trigger, targets: JSON.stringify(targets) }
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
  // What it had taken up waits until somebody who can answer for it switches it on again, or its folder is back.
  if (['MAKER_LEFT', 'RIGHTS_LOST', 'TARGET_TRASHED'].includes(reason)) forgetTargets(db, row.id);
  else keepTargets(db, { ...row, is_active: 0 });
  emit(db, 'rule.paused', {
    companyId: row.company_id,
    name: row.name,
    receivers: mendersOf(db, row.company_id, reason === 'RIGHTS_LOST' ? null : row.created_by),
    path: `/company/workflows?workflowId=${row.id}`,
    groupKey: `workflow:${row.id}`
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

/** One of them, as he is among the contacts now: under another address, or deleted and made anew. */
export const findRecipient = (
  db: Database,
  { id, company_id: companyId }: WorkflowRow,
  { contact_id: contactId, recipient }: { contact_id: number | null; recipient: string }
) =>
  db.one<{ name: string; email: string }>(
    `SELECT name, email FROM share_contacts AS one
     WHERE (id = :contactId OR company_id = :companyId AND email = :recipient) AND (
       EXISTS (SELECT 1 FROM share_workflow_contacts WHERE workflow_id = :id AND contact_id = one.id)
       OR EXISTS (SELECT 1 FROM share_workflow_groups JOIN share_group_members USING (group_id)
         WHERE workflow_id = :id AND contact_id = one.id))
     ORDER BY id = :contactId DESC LIMIT 1`,
    { id, companyId, contactId, recipient }
  );

/** Without anybody left a rule would seem to work. */
export function pauseWithoutRecipients(db: Database, companyId: string) {
  const active = db.all<WorkflowRow>(
    'SELECT * FROM share_workflows WHERE company_id = :companyId AND is_active = 1',
    { companyId }
  );
  for (const row of active)
    if (listRecipients(db, row.id).length === 0) pauseWorkflow(db, row, 'NO_RECIPIENT');
}

/** The rules that name this folder or one inside it, with the ones that they name. Files are no place for a rule. */
function listNaming(db: Database, companyId: string, id: number) {
  if (db.one('SELECT 1 FROM drive_nodes WHERE id = :id AND is_file = 1', { id })) return [];
  return db.all<WorkflowRow & { gone: string }>(
    `${foldersSql}
     SELECT share_workflows.*, json_group_array(named.value) AS gone
     FROM share_workflows, json_each(scope, '$.folder_ids') AS named
     WHERE company_id = :companyId AND CAST(named.value AS INTEGER) IN (SELECT id FROM folders)
     GROUP BY share_workflows.id`,
    { companyId, id }
  );
}

/** Whether all folders that a rule names lie in the trash, so that nothing can happen there. */
export const areTrashed = (db: Database, { folder_ids: folders }: ShareWorkflowScope) =>
  folders.length > 0 && folders.every((id) => whereIs(db, Number(id))?.isTrashed);

export function restWithFolder(db: Database, companyId: string, folderId: number) {
  for (const row of listNaming(db, companyId, folderId))
    if (areTrashed(db, scopeOf(row))) pauseWorkflow(db, row, 'TARGET_TRASHED');
}

/** What rested only since its folders lay in the trash goes on once one of them is back. */
export function goOnWithFolder(db: Database, companyId: string, folderId: number) {
  for (const row of listNaming(db, companyId, folderId)) {
    if (row.paused_reason !== 'TARGET_TRASHED') continue;
    db.run(
      "UPDATE share_workflows SET is_active = 1, paused_reason = '', version = version + 1 WHERE id = :id",
      { id: row.id }
    );
    keepTargets(db, { ...row, is_active: 1 });
  }
  pauseWithoutRecipients(db, companyId);
}

/**
 * Folders that rules name are gone with this one. The last one stays in its list, as an empty one would mean everything.
 */
export function forgetFolder(db: Database, companyId: string, folderId: number) {
  for (const { gone, ...row } of listNaming(db, companyId, folderId)) {
    const scope = scopeOf(row);
    const left = scope.folder_ids.filter((id) => !(JSON.parse(gone) as string[]).includes(id));
    if (left.length === 0) {
      if (row.paused_reason === 'TARGET_TRASHED')
        db.run("UPDATE share_workflows SET paused_reason = 'TARGET_DELETED' WHERE id = :id", { id: row.id });
      else pauseWorkflow(db, row, 'TARGET_DELETED');
      continue;
    }
    const changed = { ...row, scope: JSON.stringify({ ...scope, folder_ids: left }) };
    db.run('UPDATE share_workflows SET scope = :scope WHERE id = :id', { id: row.id, scope: changed.scope });
    keepTargets(db, changed);
  }
}
