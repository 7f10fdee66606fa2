import { v7 as newId } from 'uuid';
import type { DeliveryDocType } from '#contract/accountant-delivery.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { startJob } from '../core/jobs.ts';
import { pauseIfChanged } from './pausing.ts';
import {
  destinationOf,
  docTypesOf,
  dueTime,
  findRule,
  recipientsOf,
  scheduleOf,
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
}
