import { v7 as newId } from 'uuid';
import type { DeliveryDocType } from '#contract/accountant-delivery.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { startJob } from '../core/jobs.ts';
import { nameFor, whereIs, type Visit } from '../drive/nodes.ts';
import { listNaming, pauseIfChanged } from './pausing.ts';
import {
  destinationOf,
  docTypesOf,
  dueTime,
  findRule,
  includesAddress,
  linkedAddresses,
  recipientsOf,
  scheduleOf,
  type ItemRow,
  type RuleRow
} from './store.ts';

export const deliveryJob = 'ACCOUNTANT_DELIVERY';

type Taken = { type: DeliveryDocType; id: string; name: string };

/** Puts a document into a rule's queue, once. */
export function queueDocument(db: Database, rule: RuleRow, { type, id, name }: Taken) {
  const now = new Date().toISOString();
  const { require_review: isReviewed } = destinationOf(rule);
  const itemId = newId();
  const isNew = db.run(
    `INSERT OR IGNORE INTO delivery_items (id, company_id, rule_id, name, doc_type, doc_id, status, recipients, created_at)
     VALUES (:itemId, :companyId, :ruleId, :name, :type, :id, :status, :recipients, :now)`,
    {
      itemId,
      companyId: rule.company_id,
      ruleId: rule.id,
      name,
      type,
      id,
      status: isReviewed ? 'needs_review' : 'ready',
      recipients: JSON.stringify(recipientsOf(db, rule)),
      now
    }
  );
  if (isNew && !pauseIfChanged(db, rule)) planDelivery(db, rule, now);
  return isNew ? itemId : undefined;
}

/** One job for each time that a rule's timetable names, however many documents wait for it. */
export function planDelivery(db: Database, rule: RuleRow, now: string) {
  const at = dueTime(rule, now);
  // A job for a timetable that was changed since does nothing, so it mustn't stand in for this one.
  const schedule = scheduleOf(rule);
  startJob(
    db,
    deliveryJob,
    { companyId: rule.company_id },
    { ruleId: rule.id, schedule },
    { at, line: `delivery ${rule.id} ${schedule}`, unlessWaiting: true }
  );
}

/** What comes while the service has paused a rule waits, too: nobody has decided that the accountant needn't have it. */
const gatheringRules = `SELECT * FROM delivery_rules
  WHERE company_id = :companyId AND (is_enabled = 1 OR paused_reason <> '')`;

function take(db: Database, companyId: string, document: Taken) {
  const rules = db.all<RuleRow>(`${gatheringRules} AND source_kind = 'business_documents'`, { companyId });
  for (const rule of rules) if (docTypesOf(rule).includes(document.type)) queueDocument(db, rule, document);
}

for (const [event, type] of [
  ['invoice.issued', 'sales_invoice'],
  ['invoice.received', 'purchase_invoice']
] as const) {
  during(event, (db, { companyId, invoiceId: id }) => {
    const invoice = db.one<{ number: string; name: string }>(
      'SELECT invoice_number AS number, client_firm_name AS name FROM invoices WHERE id = :id',
      { id }
    )!;
    take(db, companyId, { type, id, name: [invoice.number, invoice.name].filter(Boolean).join(', ') });
  });
}

during('fiscal-receipt.kept', (db, { receiptId: id }) => {
  const receipt = db.one<{ company_id: string; seller: string; number: string }>(
    'SELECT company_id, vendor_name AS seller, pfr_number AS number FROM fiscal_receipts WHERE id = :id',
    { id }
  );
  if (!receipt) return;
  const name = [receipt.seller, receipt.number].filter(Boolean).join(', ');
  take(db, receipt.company_id, { type: 'fiscal_receipt', id, name });
});

// One's own count once the other side has confirmed them.
for (const [event, type] of [
  ['despatch.received', 'despatch_advice'],
  ['despatch.delivered', 'despatch_advice'],
  ['receipt.received', 'receipt_advice'],
  ['receipt.accepted', 'receipt_advice']
] as const) {
  during(event, (db, { companyId, adviceId: id }) => {
    const advice = db.one<{ number: string }>('SELECT number FROM despatch_advices WHERE id = :id', { id });
    take(db, companyId, { type, id, name: advice?.number || id });
  });
}

during('drive.uploaded', (db, { companyId, nodeId, folderId }) => {
  const rules = db.all<RuleRow>(
    `${gatheringRules} AND source_kind = 'drive_folder' AND folder_id = :folderId`,
    { companyId, folderId: String(folderId) }
  );
  if (rules.length === 0) return;
  const { name } = db.one<{ name: string }>('SELECT name FROM drive_nodes WHERE id = :nodeId', { nodeId })!;
  for (const rule of rules) queueDocument(db, rule, { type: 'drive_file', id: String(nodeId), name });
});

// What somebody has looked through is what the accountant's link shows: of a newer one he decides anew.
during('file.saved', (db, { nodeId }) =>
  db.run(
    `UPDATE delivery_items SET status = 'needs_review', reason = 'CHANGED'
     WHERE doc_id = :nodeId AND doc_type = 'drive_file' AND status = 'sent' AND reviewed_hash IS NOT NULL
       AND reviewed_hash <> (
         SELECT hash FROM drive_versions JOIN drive_nodes ON drive_nodes.id = node_id AND number = content
         WHERE node_id = :id)`,
    { nodeId: String(nodeId), id: nodeId }
  )
);

/**
 * What a rule has sent, for those of its recipients who have only an old version: they got nothing for a while, had their
 * link together with somebody who left, or their firm has another address now. Nobody else is sent a file because it was
 * changed.
 */
export function listOutdated(db: Database, rule: RuleRow, nodeId?: string) {
  const recipients = recipientsOf(db, rule);
  const { firm_id, linked } = linkedAddresses(db, rule.company_id);
  const firmId = destinationOf(rule).send_to_linked ? firm_id : null;
  const rows = db.all<ItemRow & { late: string }>(
    `SELECT items.*, json_group_array(delivered.recipient) AS late FROM delivery_items items
       JOIN delivered_documents delivered ON delivered.company_id = items.company_id
         AND delivered.doc_type = items.doc_type AND delivered.doc_id = items.doc_id
       JOIN share_links ON share_links.id = delivered.link_id AND withdrawn_at IS NULL
       JOIN share_link_files shown ON shown.link_id = share_links.id
       JOIN drive_nodes n ON n.id = CAST(items.doc_id AS INTEGER)
       JOIN drive_versions versions ON versions.node_id = n.id AND number = content AND versions.hash <> shown.hash
     WHERE rule_id = :ruleId AND items.status = 'sent' AND items.doc_type = 'drive_file' AND reviewed_hash IS NULL
       AND items.doc_id = coalesce(:nodeId, items.doc_id)
       AND (delivered.recipient IN (SELECT value FROM json_each(:recipients))
         OR delivered.firm_id = :firmId AND NOT EXISTS (
           SELECT 1 FROM delivered_documents other WHERE other.company_id = items.company_id
             AND other.recipient IN (SELECT value FROM json_each(:linked))
             AND other.doc_type = items.doc_type AND other.doc_id = items.doc_id))
     GROUP BY items.id`,
    {
      ruleId: rule.id,
      nodeId,
      firmId,
      linked: JSON.stringify(linked),
      recipients: JSON.stringify(recipients)
    }
  );
  return rows
    .filter(({ doc_id: id }) => whereIs(db, Number(id))?.isTrashed === false)
    .map(({ late, ...item }): ItemRow => {
      const addresses = (JSON.parse(late) as string[]).flatMap((email) =>
        includesAddress(recipients, email) ? email : linked
      );
      return { ...item, recipients: JSON.stringify([...new Set(addresses)]) };
    });
}

/** They get what has become of it, once somebody has looked it through where the rule wants that. */
export function catchUp(db: Database, rule: RuleRow, nodeId?: string) {
  const outdated = rule.is_enabled ? listOutdated(db, rule, nodeId) : [];
  if (outdated.length === 0) return;
  if (!destinationOf(rule).require_review) return planDelivery(db, rule, new Date().toISOString());
  for (const { id } of outdated)
    db.update('delivery_items', id, { status: 'needs_review', reason: 'CHANGED' });
}

/** A rule that is made again goes on with what its recipients have got by the one that was deleted. */
export function takeOver(visit: Visit, rule: RuleRow) {
  const { db, now } = visit;
  if (!docTypesOf(rule).includes('drive_file')) return;
  const recipients = JSON.stringify(recipientsOf(db, rule));
  const firmId = destinationOf(rule).send_to_linked ? linkedAddresses(db, rule.company_id).firm_id : null;
  const left = db.all<{ id: string; name: string }>(
    `SELECT DISTINCT doc_id AS id, name FROM delivered_documents delivered
     JOIN drive_nodes ON drive_nodes.id = CAST(doc_id AS INTEGER)
     WHERE company_id = :companyId AND doc_type = 'drive_file'
       AND (recipient IN (SELECT value FROM json_each(:recipients)) OR firm_id = :firmId)
       AND parent_id = coalesce(CAST(:folderId AS INTEGER), parent_id) AND NOT EXISTS (
         SELECT 1 FROM delivery_items items WHERE items.doc_id = delivered.doc_id AND items.doc_type = delivered.doc_type)`,
    { companyId: rule.company_id, folderId: rule.folder_id, firmId, recipients }
  );
  // Nobody sends what he can't open himself.
  for (const { id, name } of left.filter((file) => nameFor(visit, Number(file.id))))
    db.insert('delivery_items', {
      ...{ id: newId(), company_id: rule.company_id, rule_id: rule.id, name },
      ...{ doc_type: 'drive_file', doc_id: id, status: 'sent', recipients, created_at: now }
    });
}

/**
 * What waits for a rule that was changed follows its new timetable. A person looks at what the rule wouldn't take any
 * more, and at everything where nobody had to before.
 */
export function replan(db: Database, before: RuleRow, now: string) {
  const rule = findRule(db, before.id)!;
  const isReviewNew = destinationOf(rule).require_review && !destinationOf(before).require_review;
  const isSamePlace = rule.folder_id === before.folder_id;
  db.run(
    `UPDATE delivery_items SET status = 'needs_review'
     WHERE rule_id = :id AND status = 'ready' AND doc_type NOT IN (SELECT value FROM json_each(:seen))`,
    { id: rule.id, seen: JSON.stringify(isReviewNew || !isSamePlace ? [] : docTypesOf(rule)) }
  );
  const waits = db.one("SELECT 1 FROM delivery_items WHERE rule_id = :id AND status = 'ready'", {
    id: rule.id
  });
  if (rule.is_enabled && waits) planDelivery(db, rule, now);
  // Nobody looks its files through any more, so the accountant gets them as they are.
  if (!destinationOf(rule).require_review)
    db.run(
      "UPDATE delivery_items SET reviewed_hash = NULL WHERE rule_id = :id AND status IN ('ready', 'sent')",
      { id: rule.id }
    );
  catchUp(db, rule);
}

/** Somebody has agreed to where a rule leads: all that waits goes there, too. */
export const redirect = (db: Database, ruleId: string) =>
  db.run(
    "UPDATE delivery_items SET recipients = :recipients WHERE rule_id = :ruleId AND status IN ('needs_review', 'ready')",
    { ruleId, recipients: JSON.stringify(recipientsOf(db, findRule(db, ruleId)!)) }
  );

/** What made a rule rest is over, and there is nothing to agree to anew. */
export function resume(db: Database, rule: RuleRow) {
  db.update('delivery_rules', rule.id, { is_enabled: 1, paused_reason: '', version: rule.version + 1 });
  replan(db, rule, new Date().toISOString());
}

// What rested only since its folder lay in the trash goes on.
during('drive.restored', (db, event) => {
  for (const rule of listNaming(db, event)) {
    if (rule.paused_reason === 'FOLDER_TRASHED') resume(db, rule);
  }
});
