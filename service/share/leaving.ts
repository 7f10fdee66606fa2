import { countMemberLinks } from '#contract/people.ts';
import { during } from '../core/events.ts';
import { handle } from '../core/handle.ts';
import './tables.ts';

/**
 * Those of rules and deliveries bear his name, too, but are the company's. An accountant has also made his for the clients
 * of his firm.
 */
const ownLinks = `share_links WHERE created_by = :userId AND is_handmade
  AND (company_id = :companyId OR company_id IN (
    SELECT client_id FROM accountant_clients WHERE accountant_id = :companyId AND ended_at IS NULL))
  AND withdrawn_at IS NULL AND (expires_at IS NULL OR expires_at > :now)`;

handle(countMemberLinks, ({ db, company, params, now }) => ({
  count: db.one<{ count: number }>(`SELECT count(*) AS count FROM ${ownLinks}`, {
    companyId: company.id,
    userId: params.userId,
    now
  })!.count
}));

// By his link he would go on reading what changes behind it.
during('member.linksEnded', (db, membership) =>
  db.run(`UPDATE share_links SET withdrawn_at = :now WHERE id IN (SELECT id FROM ${ownLinks})`, {
    ...membership,
    now: new Date().toISOString()
  })
);
