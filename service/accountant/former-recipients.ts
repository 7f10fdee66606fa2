import { isAccountDelivery } from '#domain/delivery-link.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { whereIs } from '../drive/nodes.ts';
import { setFiles, type LinkRow, type SharedFile } from '../share/links.ts';
import { planDelivery } from './queue.ts';
import {
  destinationOf,
  linkedAddresses,
  listRules,
  recipientsOf,
  type ItemRow,
  type RuleRow
} from './store.ts';

// Whoever gets nothing any more, such as an accountant who was dismissed, keeps each file as he has it. What it becomes
// later is for those who still get it, or do so again.

during('file.saved', (db, { nodeId }) => keepForFormer(db, nodeId, () => versionOf(db, nodeId, 1)));
during('drive.renamed', (db, { nodeId, before }) =>
  keepForFormer(db, nodeId, () => ({ ...versionOf(db, nodeId, 0), name: before }))
);

/** How a file was before its last changes, by the name that it has now. */
const versionOf = (db: Database, nodeId: number, changes: number) =>
  db.one<Omit<SharedFile, 'id'>>(
    `SELECT name, mime_type, versions.size, hash FROM drive_nodes n
     JOIN drive_versions versions ON node_id = n.id AND number = content - :changes WHERE n.id = :nodeId`,
    { nodeId, changes }
  )!;

function keepForFormer(db: Database, nodeId: number, before: () => Omit<SharedFile, 'id'>) {
  // To others somebody has sent the link by hand: they follow it for as long as it lives.
  const links = db.all<LinkRow & { receivers: string }>(
    `SELECT *, (SELECT json_group_array(lower(email)) FROM share_deliveries
         JOIN delivered_documents ON delivered_documents.company_id = share_links.company_id AND recipient = email
           AND doc_type = 'drive_file' AND doc_id = CAST(node_id AS TEXT)
         WHERE link_id = share_links.id) AS receivers
     FROM share_links WHERE node_id = :nodeId AND withdrawn_at IS NULL
       AND NOT EXISTS (SELECT 1 FROM share_link_files WHERE link_id = share_links.id)`,
    { nodeId }
  );
  for (const link of links.filter(isAccountDelivery)) {
    const present = addressesOf(db, link.company_id);
    const receivers = JSON.parse(link.receivers) as string[];
    if (!receivers.every((email) => present.has(email))) setFiles(db, link.id, [before()]);
  }
  const rules = db.all<RuleRow>(
    `SELECT delivery_rules.* FROM delivery_items JOIN delivery_rules ON delivery_rules.id = rule_id
     WHERE doc_id = :nodeId AND doc_type = 'drive_file' AND status = 'sent' AND is_enabled = 1`,
    { nodeId: String(nodeId) }
  );
  for (const rule of rules) {
    const [item] = listOutdated(db, rule, String(nodeId));
    if (!item) continue;
    if (destinationOf(rule).require_review)
      db.update('delivery_items', item.id, { status: 'needs_review', reason: 'CHANGED' });
    else planDelivery(db, rule, new Date().toISOString());
  }
}

/** Who gets documents of the company now. */
const addressesOf = (db: Database, companyId: string) =>
  new Set(
    [
      ...linkedAddresses(db, companyId).linked,
      ...listRules(db, companyId).flatMap((rule) => destinationOf(rule).extra_emails)
    ].map((email) => email.toLowerCase())
  );

/**
 * What a rule has sent, for those of its recipients who have only an old version: they got nothing for a while, or had
 * their link together with somebody who left. Nobody else is sent a file because it was changed.
 */
export const listOutdated = (db: Database, rule: RuleRow, nodeId?: string) =>
  db
    .all<ItemRow & { late: string }>(
      `SELECT items.*, json_group_array(delivered.recipient) AS late FROM delivery_items items
         JOIN delivered_documents delivered ON delivered.company_id = items.company_id
           AND delivered.recipient IN (SELECT value FROM json_each(:recipients))
           AND delivered.doc_type = items.doc_type AND delivered.doc_id = items.doc_id
         JOIN deliveries ON deliveries.id = delivery_id
         JOIN json_each(documents) AS document ON document.value ->> 'doc_id' = items.doc_id
         JOIN share_links ON share_links.id = document.value ->> 'link_id' AND withdrawn_at IS NULL
       WHERE rule_id = :ruleId AND items.status = 'sent' AND items.doc_type = 'drive_file' AND reviewed_hash IS NULL
         AND items.doc_id = coalesce(:nodeId, items.doc_id)
         AND EXISTS (SELECT 1 FROM share_link_files WHERE link_id = share_links.id)
       GROUP BY items.id`,
      { ruleId: rule.id, nodeId, recipients: JSON.stringify(recipientsOf(db, rule)) }
    )
    .filter(({ doc_id: id }) => whereIs(db, Number(id))?.isTrashed === false)
    .map(({ late, ...item }): ItemRow => ({ ...item, recipients: late }));
