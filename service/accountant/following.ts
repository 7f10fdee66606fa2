import { isAccountDelivery } from '#domain/delivery-link.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { followRules } from '../share/following.ts';
import { pauseIfChanged } from './pausing.ts';
import { catchUp } from './queue.ts';
import { destinationOf, findRule, includesAddress, listRules, recipientsOf, type RuleRow } from './store.ts';

followRules({
  haveMade: isAccountDelivery,
  receiversOf: (db, { id }) =>
    db
      .all<{ recipient: string }>('SELECT recipient FROM delivered_documents WHERE link_id = :id', { id })
      .map(({ recipient }) => recipient),
  listPresent: (db, _companyId, nodeId) =>
    listTaking(db, nodeId)
      // Where somebody looks a newer file through first, it waits for him.
      .filter((rule) => !destinationOf(rule).require_review)
      .flatMap((rule) => recipientsOf(db, rule)),
  catchUp(db, _companyId, nodeId) {
    for (const rule of listTaking(db, nodeId)) catchUp(db, rule, String(nodeId));
  }
});

/** The rules that send a file, also where one of their recipients hasn't got it. */
const listTaking = (db: Database, nodeId: number) =>
  db.all<RuleRow>(
    `SELECT delivery_rules.* FROM delivery_items JOIN delivery_rules ON delivery_rules.id = rule_id
     WHERE doc_id = :nodeId AND doc_type = 'drive_file' AND status <> 'excluded'`,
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
