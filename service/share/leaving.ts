import type { Body, Query } from '#contract/endpoint.ts';
import { endWaysIn, listWaysIn, type WaysIn } from '#contract/people.ts';
import { inNameOf, mayBeHis } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { handle } from '../core/handle.ts';
import { nameFor, visitOf, whereIs } from '../drive/nodes.ts';
import { endWays, listMembers, mayEndPrograms } from '../people/members.ts';
import { refuseUngrantable, takesRights } from '../people/rights.ts';
import { findRole, type Asking, type Managing } from '../people/roles.ts';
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
const countRulesFor = (db: Database, { companyId, userId }: Membership) =>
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
    { companyId, userId }
  )!.count;

const listPrograms = (db: Database, own: Membership & { now: string }) =>
  db.all<{ id: string; name: string }>(
    `SELECT id, name FROM api_keys WHERE company_id = :companyId AND ${mayBeHis}
       AND revoked_at IS NULL AND (expires_at IS NULL OR expires_at > :now)
       AND id NOT IN (SELECT key_id FROM assistant_connections)
     UNION ALL SELECT id, coalesce(nullif(description, ''), url) FROM webhooks
     WHERE company_id = :companyId AND ${mayBeHis} AND is_active`,
    own
  );

/** Of these he may not read any more what lies in that file or folder. */
function listPastLinks(db: Database, own: Membership & { now: string }, nodeId: string) {
  const caller = inNameOf(db, own.userId);
  if (!caller) return [];
  const visit = visitOf({ db, caller, now: own.now });
  const shown = db.all<{ id: string; node_id: number }>(
    `SELECT link_id AS id, node_id FROM (${shownSql}) WHERE link_id IN (SELECT id FROM ${ownLinks})`,
    own
  );
  const past = shown.filter(
    ({ node_id: id }) => whereIs(db, id)?.path.some((step) => String(step) === nodeId) && !nameFor(visit, id)
  );
  return [...new Set(past.map(({ id }) => id))];
}

type Losing = Query<typeof listWaysIn>;

function listLosing(call: Asking, { user_id: userId, role_id: roleId, next_role_id: nextId }: Losing) {
  const { db, company } = call;
  const members = listMembers(db, company.id);
  // Whoever may do everything beside his role loses nothing with it.
  if (!userId) return members.filter((one) => one.role_id === roleId && !one.permissions.includes('*'));
  const next = nextId && findRole(call, nextId);
  return members.filter((one) => one.user_id === userId && (!next || takesRights(db, one, next)));
}

export function waysOf(call: Asking, losing: Losing): WaysIn {
  const { db, company, now } = call;
  const { node_id: nodeId } = losing;
  const people = listLosing(call, losing).map((one) => ({ companyId: company.id, userId: one.user_id, now }));
  if (nodeId) {
    const { length: links } = people.flatMap((person) => listPastLinks(db, person, nodeId));
    return { links, partners: [], programs: [], locked_programs: 0 };
  }
  const countLinks = (person: Membership & { now: string }) =>
    db.one<{ count: number }>(`SELECT count(*) AS count FROM ${ownLinks}`, person)!.count +
    listOwnShares(db, person).length +
    countRulesFor(db, person);
  const partners = people.flatMap((person) => listPartnerShares(db, person));
  // An old program may be anybody's.
  const programs = new Map(
    people.flatMap((person) => listPrograms(db, person)).map(({ id, name }) => [id, name])
  );
  const mayEnd = mayEndPrograms(company);
  return {
    links: people.reduce((count, person) => count + countLinks(person), 0),
    partners: [...new Set(partners.map(({ target_name: name }) => name))],
    programs: mayEnd ? [...new Set(programs.values())] : [],
    locked_programs: mayEnd ? 0 : programs.size
  };
}

export function endWaysOf(call: Managing, { node_id: nodeId, ...losing }: Body<typeof endWaysIn>) {
  const { db, company, now } = call;
  for (const { user_id: userId, permissions } of listLosing(call, losing)) {
    refuseUngrantable(company, permissions);
    if (!nodeId) endWays(call, userId, losing);
    else if (losing.ends_links)
      for (const id of listPastLinks(db, { companyId: company.id, userId, now }, nodeId))
        db.update('share_links', id, { withdrawn_at: now });
  }
}

handle(listWaysIn, (call) => waysOf(call, call.query));
handle(endWaysIn, (call) => endWaysOf(call, call.body));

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
