import type { AccountantDeliveryRule } from '#contract/accountant-delivery.ts';
import { actAs, type Maker } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { during, emit } from '../core/events.ts';
import { foldersSql, type DriveEvent } from '../drive/events.ts';
import { mendersOf } from '../notifications/receivers.ts';
import '../share/paused-rules.ts';
import { changeOf, type RuleRow } from './store.ts';

/** What waits for the rule stays, until somebody switches it on again. */
export function pauseRule(
  db: Database,
  rule: RuleRow,
  reason: Exclude<AccountantDeliveryRule['paused_reason'], ''>
) {
  // Somebody has paused it himself.
  if (!rule.is_enabled && !rule.paused_reason) return;
  db.run(
    `UPDATE delivery_rules SET is_enabled = 0, paused_reason = :reason, version = version + 1 WHERE id = :id`,
    { id: rule.id, reason }
  );
  if (!rule.is_enabled) return;
  emit(db, 'rule.paused', {
    companyId: rule.company_id,
    name: rule.name,
    receivers: mendersOf(db, rule.company_id, reason === 'RIGHTS_LOST' ? null : rule.created_by),
    path: '/company/workflows?focus=accountant-delivery&view=rules',
    groupKey: `delivery-rule:${rule.id}`
  });
}

/** Who answers for a rule, if he may still do what it does. Else it pauses. */
export function findMaker(db: Database, rule: RuleRow, now: string, mayDo: (maker: Maker) => boolean) {
  const maker = actAs(db, rule, now);
  if (maker === 'rests' || (maker && mayDo(maker))) return maker;
  db.transaction(() => pauseRule(db, rule, maker ? 'RIGHTS_LOST' : 'MAKER_LEFT'));
}

/** A rule goes nowhere that nobody has agreed to: it waits until somebody switches it on again. */
export function pauseIfChanged(db: Database, rule: RuleRow) {
  const change = changeOf(db, rule);
  if (change) db.transaction(() => pauseRule(db, rule, change));
  return change !== '';
}

/** The rules that take files out of this folder or one inside it. */
export const listNaming = (db: Database, { companyId, nodeId: id }: DriveEvent) =>
  db.all<RuleRow>(
    `${foldersSql} SELECT delivery_rules.* FROM delivery_rules
     WHERE company_id = :companyId AND source_kind = 'drive_folder'
       AND CAST(folder_id AS INTEGER) IN (SELECT id FROM folders)`,
    { companyId, id }
  );

// A rule that rests already waits for a person, also once its folder is back.
during('drive.trashed', (db, event) => {
  for (const rule of listNaming(db, event)) if (rule.is_enabled) pauseRule(db, rule, 'FOLDER_TRASHED');
});
during('drive.deleted', (db, event) => {
  for (const rule of listNaming(db, event)) pauseRule(db, rule, 'FOLDER_DELETED');
});

during('email.inbox-deleted', (db, { inboxId }) => {
  const rules = db.all<RuleRow>(
    'SELECT * FROM delivery_rules WHERE id IN (SELECT rule_id FROM delivery_sources WHERE inbox_id = :inboxId)',
    { inboxId }
  );
  for (const rule of rules) pauseRule(db, rule, 'INBOX_DELETED');
});
