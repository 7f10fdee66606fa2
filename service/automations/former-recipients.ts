import { isAccountDelivery } from '#domain/delivery-link.ts';
import type { Database } from '../core/database.ts';
import { duringChange } from '../share/following.ts';
import type { LinkRow } from '../share/links.ts';
import { listRecipients, scopeOf, shareSoon, triggersOf, type WorkflowRow } from './store.ts';

duringChange((db, nodeId, links, keep) => {
  const ofRules = links.filter((link) => !isAccountDelivery(link));
  const [first] = ofRules;
  if (!first) return;
  // Rules share nothing but their own company's files.
  const present = listPresent(db, first.company_id, nodeId);
  for (const link of ofRules) {
    const receivers = listReceivers(db, link);
    const staying = receivers.filter((email) => present.has(email.toLowerCase()));
    if (staying.length === receivers.length) continue;
    keep(link);
    if (staying.length > 0) shareAgain(db, link, nodeId);
  }
});

/** To whom rules share a file, also those that rest or were made anew for its folder. */
function listPresent(db: Database, companyId: string, nodeId: number) {
  const rules = db.all<WorkflowRow & { folder: string; has_shared: number }>(
    `SELECT share_workflows.*, CAST(parent_id AS TEXT) AS folder, EXISTS (
       SELECT 1 FROM share_workflow_items WHERE workflow_id = share_workflows.id AND kind = 'node'
         AND item_id = :itemId) AS has_shared
     FROM share_workflows JOIN drive_nodes ON drive_nodes.id = :nodeId WHERE company_id = :companyId`,
    { companyId, nodeId, itemId: String(nodeId) }
  );
  const theirs = rules.filter((rule) => {
    const { folder_ids: folders } = scopeOf(rule);
    const takes =
      triggersOf(rule).includes('file_uploaded') && (folders.length === 0 || folders.includes(rule.folder));
    return rule.has_shared || takes;
  });
  return new Set(theirs.flatMap(({ id }) => listRecipients(db, id)).map(({ email }) => email.toLowerCase()));
}

/** Who has got a link by its rule. Of a deleted rule only the mails are known. */
const listReceivers = (db: Database, { id }: LinkRow) =>
  db
    .all<{ email: string }>(
      `SELECT recipient AS email FROM share_workflow_logs WHERE link_id = :id AND status <> 'failed'
       UNION SELECT email FROM share_deliveries
       WHERE link_id = :id AND NOT EXISTS (SELECT 1 FROM share_workflow_logs WHERE link_id = :id)`,
      { id }
    )
    .map(({ email }) => email);

/** Before, all recipients of a rule had the same link: those who stay get their own. */
function shareAgain(db: Database, { id, company_id: companyId }: LinkRow, nodeId: number) {
  const rules = db.all<{ id: number }>(
    'SELECT DISTINCT workflow_id AS id FROM share_workflow_logs WHERE link_id = :id',
    { id }
  );
  for (const { id: workflowId } of rules) {
    db.run(
      `UPDATE share_workflow_items SET shared_at = NULL, noted_at = :now
       WHERE workflow_id = :workflowId AND kind = 'node' AND item_id = :nodeId`,
      { workflowId, nodeId: String(nodeId), now: new Date().toISOString() }
    );
    shareSoon(db, companyId, workflowId);
  }
}
