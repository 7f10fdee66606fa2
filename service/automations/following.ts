import { isAccountDelivery } from '#domain/delivery-link.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { filesAt } from '../drive/events.ts';
import { followRules, listRuleLinks, listWithLinks } from '../share/following.ts';
import { stateOf, type LinkRow } from '../share/links.ts';
import { listRecipients, scopeOf, shareSoon, triggersOf, withGeneral, type WorkflowRow } from './store.ts';

const haveMade = (link: LinkRow) => !isAccountDelivery(link);

/**
 * To whom its rule has sent a link. What a server has refused, a person sends again. Of a deleted rule only the mails are
 * known.
 */
const receiversOf = (db: Database, { id }: LinkRow, address = 'recipient') =>
  db
    .all<{ email: string }>(
      `SELECT ${address} AS email FROM share_workflow_logs WHERE link_id = :id AND reason <> 'withdrawn'
       UNION SELECT email FROM share_deliveries
       WHERE link_id = :id AND NOT EXISTS (SELECT 1 FROM share_workflow_logs WHERE link_id = :id)`,
      { id }
    )
    .map(({ email }) => email.toLowerCase());

/** The rules that share a file, also those that rest or were made anew for its folder. */
function listSharing(db: Database, companyId: string, nodeId: number) {
  const rules = db.all<WorkflowRow & { folder: string; has_shared: number }>(
    `SELECT share_workflows.*, CAST(parent_id AS TEXT) AS folder, EXISTS (
       SELECT 1 FROM share_workflow_items WHERE workflow_id = share_workflows.id AND kind = 'node'
         AND item_id = :itemId) AS has_shared
     FROM share_workflows JOIN drive_nodes ON drive_nodes.id = :nodeId WHERE company_id = :companyId`,
    { companyId, nodeId, itemId: String(nodeId) }
  );
  return rules.filter((rule) => {
    const { folder_ids: folders } = scopeOf(rule);
    const takes =
      triggersOf(rule).includes('file_uploaded') && (folders.length === 0 || folders.includes(rule.folder));
    return rule.has_shared || takes;
  });
}

const addressNow = 'coalesce((SELECT email FROM share_contacts WHERE id = contact_id), recipient)';

/**
 * Who has by rules only what a file once was: he got nothing for a while, has another address now, or had his link together
 * with somebody who left.
 */
export function listLate(db: Database, nodeId: number) {
  const now = new Date().toISOString();
  const links = listRuleLinks(db, nodeId).filter(haveMade);
  const receivers = (some: LinkRow[]) => new Set(some.flatMap((link) => receiversOf(db, link, addressNow)));
  const late = receivers(links.filter((link) => !link.follows && stateOf(db, link, now) === 'open'));
  return late.size === 0
    ? late
    : late.difference(receivers(links.filter(({ is_current: isCurrent }) => isCurrent)));
}

/** Who finds it as it is now behind a link that a rule has mailed to him, also one that was deleted since. */
export function listInformed(db: Database, nodeId: number) {
  const now = new Date().toISOString();
  const links = listRuleLinks(db, nodeId).filter(
    (link) => haveMade(link) && link.is_current && stateOf(db, link, now) === 'open'
  );
  return links.flatMap(({ id }) =>
    db.all<{ email: string }>('SELECT email FROM share_deliveries WHERE link_id = :id', { id })
  );
}

/** They get it as it is now, where a rule shares with them. */
function catchUp(db: Database, companyId: string, nodeId: number) {
  const late = listLate(db, nodeId);
  if (late.size === 0) return;
  const now = new Date().toISOString();
  for (const rule of listSharing(db, companyId, nodeId)) {
    const isOn = rule.is_active || rule.paused_reason;
    if (!isOn || !listRecipients(db, rule.id).some(({ email }) => late.has(email.toLowerCase()))) continue;
    db.run(
      `INSERT INTO share_workflow_items (workflow_id, kind, item_id, noted_at, trigger_type, targets, was_sent)
       VALUES (:id, 'node', :nodeId, :now, 'file_uploaded', :targets, 1)
       ON CONFLICT DO UPDATE SET shared_at = NULL, noted_at = :now, was_sent = 1 WHERE shared_at IS NOT NULL`,
      {
        id: rule.id,
        nodeId: String(nodeId),
        now,
        targets: JSON.stringify(withGeneral('file_uploaded', [rule.folder]))
      }
    );
    shareSoon(db, companyId, rule.id);
  }
}

/** A rule has other people, or is on again: whoever is back gets what has become of his files meanwhile. */
export function catchUpAll(db: Database, companyId: string) {
  const ruleLinks = `share_links.company_id = :companyId AND NOT is_handmade AND withdrawn_at IS NULL`;
  const kept = db.all<{ id: number }>(
    `SELECT node_id AS id FROM share_links WHERE ${ruleLinks} AND node_id IS NOT NULL
       AND EXISTS (SELECT 1 FROM share_link_files WHERE link_id = share_links.id)
     UNION SELECT files.node_id FROM share_links JOIN share_link_files AS files ON link_id = share_links.id
     WHERE ${ruleLinks} AND is_kept`,
    { companyId }
  );
  for (const { id } of kept) catchUp(db, companyId, id);
}

// In another folder a rule may share it again with people who have only an old version of it.
during('drive.moved', (db, { companyId, nodeId }) => {
  for (const { id } of listWithLinks(db, filesAt(db, nodeId).map(String))) catchUp(db, companyId, id);
});

followRules({
  haveMade,
  receiversOf,
  listPresent: (db, companyId, nodeId) =>
    listSharing(db, companyId, nodeId).flatMap(({ id }) => listRecipients(db, id).map(({ email }) => email)),
  catchUp
});
