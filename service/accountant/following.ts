import { isAccountDelivery } from '#domain/delivery-link.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { followRules } from '../share/following.ts';
import { pauseIfChanged } from './pausing.ts';
import { catchUp } from './queue.ts';
import {
  destinationOf,
  findRule,
  includesAddress,
  linkedAddresses,
  listRules,
  recipientsOf,
  type RuleRow
} from './store.ts';

followRules({
  haveMade: isAccountDelivery,
  receiversOf: (db, { id }) =>
    db
      .all<{ recipient: string }>('SELECT recipient FROM delivered_documents WHERE link_id = :id', { id })
      .map(({ recipient }) => recipient),
  listPresent(db, companyId, nodeId) {
    const rules = listSenders(db, nodeId);
    const everybody = [
      ...linkedAddresses(db, companyId).linked,
      ...listRules(db, companyId).flatMap((rule) => destinationOf(rule).extra_emails)
    ];
    return everybody.filter((email) => {
      const his = rules.filter((rule) => includesAddress(recipientsOf(db, rule), email));
      // Where somebody looks a newer file through first, it waits for him.
      return his.length === 0 || his.some((rule) => !destinationOf(rule).require_review);
    });
  },
  catchUp(db, _companyId, nodeId) {
    for (const rule of listSenders(db, nodeId)) catchUp(db, rule, String(nodeId));
  }
});

/** The rules that have sent a file. */
const listSenders = (db: Database, nodeId: number) =>
  db.all<RuleRow>(
    `SELECT delivery_rules.* FROM delivery_items JOIN delivery_rules ON delivery_rules.id = rule_id
     WHERE doc_id = :nodeId AND doc_type = 'drive_file' AND status = 'sent'`,
    { nodeId: String(nodeId) }
  );

/** To somebody who was removed from the company its rules send nothing any more. */
during('member.linksEnded', (db, { companyId, userId }) => {
  const { email } = db.one<{ email: string }>('SELECT email FROM users WHERE id = :userId', { userId })!;
  for (const rule of listRules(db, companyId)) {
    const destination = destinationOf(rule);
    if (!includesAddress(destination.extra_emails, email)) continue;
    const others = destination.extra_emails.filter((one) => !includesAddress([one], email));
    db.update('delivery_rules', rule.id, {
      destination: JSON.stringify({ ...destination, extra_emails: others }),
      version: rule.version + 1
    });
    pauseIfChanged(db, findRule(db, rule.id)!);
  }
});
