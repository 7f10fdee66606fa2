import { countMemberLinks } from '#contract/people.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { handle } from '../core/handle.ts';
import { endShare, sharesSql, type ShareRow } from './folder-handlers.ts';
import './tables.ts';

type Membership = { companyId: string; userId: string };

/** The company's, and of an accountant firm those of its clients, too. */
const companiesSql = `SELECT :companyId UNION
  SELECT client_id FROM accountant_clients WHERE accountant_id = :companyId AND ended_at IS NULL`;

/** Those of rules and deliveries bear his name, too, but are the company's. */
const ownLinks = `share_links WHERE created_by = :userId AND is_handmade AND company_id IN (${companiesSql})
  AND withdrawn_at IS NULL AND (expires_at IS NULL OR expires_at > :now)`;

/** Folders that he has shared with another company of his own. Those that partners have got go on. */
const listOwnShares = (db: Database, { companyId, userId }: Membership) =>
  db.all<ShareRow>(
    `${sharesSql} WHERE shared_by = :userId AND owners.id IN (${companiesSql})
       AND targets.id IN (SELECT company_id FROM members WHERE user_id = :userId AND company_id <> :companyId)`,
    { companyId, userId }
  );

handle(countMemberLinks, ({ db, company, params: { userId }, now }) => {
  const membership = { companyId: company.id, userId };
  const { count } = db.one<{ count: number }>(`SELECT count(*) AS count FROM ${ownLinks}`, {
    ...membership,
    now
  })!;
  return { count: count + listOwnShares(db, membership).length };
});

// By these he would go on reading what changes behind them.
during('member.linksEnded', (db, { companyId, userId }) => {
  db.run(`UPDATE share_links SET withdrawn_at = :now WHERE id IN (SELECT id FROM ${ownLinks})`, {
    companyId,
    userId,
    now: new Date().toISOString()
  });
  for (const row of listOwnShares(db, { companyId, userId })) endShare(db, row);
});

/** What a firm's people have shared with their own firm, while it kept the company's books. */
during('accountant.left', (db, values) => {
  const shares = db.all<ShareRow>(
    `${sharesSql} WHERE owners.id = :companyId AND targets.id = :firmId
       AND shared_by NOT IN (SELECT user_id FROM members WHERE company_id = :companyId)`,
    values
  );
  for (const row of shares) endShare(db, row);
});
