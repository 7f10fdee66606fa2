import { listRolePrograms, listWaysIn } from '#contract/people.ts';
import { holdsAny, mayBeHis } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { handle } from '../core/handle.ts';
import { listMembers } from '../people/members.ts';
import { takesRights } from '../people/rights.ts';
import { findRole } from '../people/roles.ts';
import { endShare, sharesSql, type ShareRow } from './folder-handlers.ts';
import { versionOf } from './following.ts';
import { keepFile, shownSql, type LinkRow } from './links.ts';
import './tables.ts';

type Membership = { companyId: string; userId: string };

/** The company's, and of an accountant firm those of its clients, too. */
const companiesSql = `SELECT :companyId UNION
  SELECT client_id FROM accountant_clients WHERE accountant_id = :companyId AND ended_at IS NULL`;

/** Those of rules and deliveries bear his name, too, but are the company's. */
const ownLinks = `share_links WHERE created_by = :userId AND is_handmade AND company_id IN (${companiesSql})
  AND withdrawn_at IS NULL AND (expires_at IS NULL OR expires_at > :now)`;

/** Folders that he has shared with another company of his own. */
const listOwnShares = (db: Database, membership: Membership) => listShares(db, membership, 'IN');
/** Those that partners have got go on, unless somebody decides otherwise. */
const listPartnerShares = (db: Database, membership: Membership) => listShares(db, membership, 'NOT IN');

const listShares = (db: Database, { companyId, userId }: Membership, among: 'IN' | 'NOT IN') =>
  db.all<ShareRow>(
    `${sharesSql} WHERE shared_by = :userId AND owners.id IN (${companiesSql})
       AND targets.id ${among} (SELECT company_id FROM members WHERE user_id = :userId AND company_id <> :companyId)`,
    { companyId, userId }
  );

/** Those that send documents to his address. */
const countRulesFor = (db: Database, membership: Membership) =>
  db.one<{ count: number }>(
    `WITH person AS (SELECT email FROM users WHERE id = :userId)
     SELECT (SELECT count(*) FROM delivery_rules WHERE company_id = :companyId AND EXISTS (
         SELECT 1 FROM json_each(destination, '$.extra_emails'), person WHERE value = email COLLATE NOCASE))
       + (SELECT count(*) FROM share_workflows WHERE company_id = :companyId AND EXISTS (
         SELECT 1 FROM share_contacts JOIN person ON share_contacts.email = person.email COLLATE NOCASE
         WHERE share_contacts.id IN (
           SELECT contact_id FROM share_workflow_contacts WHERE workflow_id = share_workflows.id
           UNION SELECT contact_id FROM share_workflow_groups JOIN share_group_members USING (group_id)
           WHERE workflow_id = share_workflows.id))) AS count`,
    membership
  )!.count;

const listPrograms = (db: Database, own: Membership & { now: string }) =>
  db
    .all<{ name: string }>(
      `SELECT name FROM api_keys WHERE company_id = :companyId AND ${mayBeHis}
         AND revoked_at IS NULL AND (expires_at IS NULL OR expires_at > :now)
         AND id NOT IN (SELECT key_id FROM assistant_connections)
       UNION ALL SELECT coalesce(nullif(description, ''), url) FROM webhooks
       WHERE company_id = :companyId AND ${mayBeHis} AND is_active`,
      own
    )
    .map(({ name }) => name);

handle(listWaysIn, (call) => {
  const { db, company, params, query, now } = call;
  const membership = { companyId: company.id, userId: params.userId };
  const own = { ...membership, now };
  const member = listMembers(db, company.id).find(({ user_id: id }) => id === params.userId);
  if (query.role_id && member && !takesRights(db, member, findRole(call, query.role_id)))
    return { links: 0, partners: [], programs: [] };
  const { count } = db.one<{ count: number }>(`SELECT count(*) AS count FROM ${ownLinks}`, own)!;
  return {
    links: count + listOwnShares(db, membership).length + countRulesFor(db, membership),
    partners: [...new Set(listPartnerShares(db, membership).map(({ target_name: name }) => name))],
    programs: holdsAny(company.permissions, ['integrations-manage']) ? listPrograms(db, own) : []
  };
});

handle(listRolePrograms, ({ db, company, params, now }) => {
  if (!holdsAny(company.permissions, ['integrations-manage'])) return [];
  // Whoever may do everything beside his role loses nothing with it.
  const losing = listMembers(db, company.id).filter(
    ({ role_id: roleId, permissions }) => roleId === params.roleId && !permissions.includes('*')
  );
  const programs = losing.flatMap(({ user_id: userId }) =>
    listPrograms(db, { companyId: company.id, userId, now })
  );
  return [...new Set(programs)];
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

during('member.sharesEnded', (db, membership) => {
  for (const row of listPartnerShares(db, membership)) endShare(db, row);
});

/**
 * What a firm's people have shared with their own firm, while it kept the company's books. Their links are for others,
 * too: they go on, with each file as it is now.
 */
during('accountant.left', (db, values) => {
  const links = db.all<LinkRow & { shown: number }>(
    `SELECT share_links.*, files.node_id AS shown FROM share_links JOIN (${shownSql}) files ON link_id = share_links.id
     WHERE company_id = :companyId AND follows AND is_handmade AND withdrawn_at IS NULL AND created_by IN (
       SELECT user_id FROM members WHERE company_id = :firmId
       EXCEPT SELECT user_id FROM members WHERE company_id = :companyId)`,
    values
  );
  for (const { shown, ...link } of links) keepFile(db, link, shown, versionOf(db, shown));
  const shares = db.all<ShareRow>(
    `${sharesSql} WHERE owners.id = :companyId AND targets.id = :firmId
       AND shared_by NOT IN (SELECT user_id FROM members WHERE company_id = :companyId)`,
    values
  );
  for (const row of shares) endShare(db, row);
});
