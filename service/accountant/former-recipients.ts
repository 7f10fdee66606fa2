import { isAccountDelivery } from '#domain/delivery-link.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { duringChange } from '../share/following.ts';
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

duringChange((db, nodeId, links, keep) => {
  const rules = db.all<RuleRow>(
    `SELECT delivery_rules.* FROM delivery_items JOIN delivery_rules ON delivery_rules.id = rule_id
     WHERE doc_id = :nodeId AND doc_type = 'drive_file' AND status = 'sent'`,
    { nodeId: String(nodeId) }
  );
  for (const link of links.filter(isAccountDelivery)) {
    const present = presentAddresses(db, link.company_id);
    // To others somebody has sent the link by hand: they follow it for as long as it lives.
    const receivers = db.all<{ recipient: string }>(
      'SELECT recipient FROM delivered_documents WHERE link_id = :id',
      { id: link.id }
    );
    const follows = (email: string) => includesAddress(present, email) && !isReviewedFor(email);
    if (!receivers.every(({ recipient }) => follows(recipient))) keep(link);
  }
  for (const rule of rules) catchUp(db, rule, String(nodeId));

  /** Somebody looks a newer file through first. */
  function isReviewedFor(email: string) {
    const his = rules.filter((rule) => includesAddress(recipientsOf(db, rule), email));
    return his.length > 0 && his.every((rule) => destinationOf(rule).require_review);
  }
});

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

/** Who gets documents of the company now. */
const presentAddresses = (db: Database, companyId: string) => [
  ...linkedAddresses(db, companyId).linked,
  ...listRules(db, companyId).flatMap((rule) => destinationOf(rule).extra_emails)
];
