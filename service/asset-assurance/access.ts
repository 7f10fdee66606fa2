import { v7 as newId } from 'uuid';
import {
  createPresetRole,
  createSupportAccess,
  getSupportAccess,
  listAccessPresets,
  revokeSupportAccess,
  type AccessPreset,
  type SupportAccessEvent,
  type SupportAccessGrant
} from '#contract/assurance-settings.ts';
import type { FamilyAccess, PermissionKey } from '#contract/permissions.ts';
import papers from '../../interface/messages/propertyPapers.json' with { type: 'json' };
import { personSql, userIdOf } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { handle } from '../core/handle.ts';
import { companyLanguageOf } from '../core/language.ts';
import { notFound, Refusal, versionConflict } from '../core/refusal.ts';
import { addRole } from '../people/roles.ts';
import { rememberedIn } from './sight.ts';
import { findPortfolio } from './store.ts';

// ---- Ready-made roles

const presets: Record<AccessPreset['key'], AccessPreset['permissions']> = {
  portfolio_reader: ['asset-assurance-read'],
  portfolio_manager: ['asset-assurance-read', 'asset-assurance-manage'],
  portfolio_administrator: [
    'asset-assurance-read',
    'asset-assurance-manage',
    'asset-assurance-rulebooks-manage'
  ]
};
const isPreset = (key: string): key is AccessPreset['key'] => Object.hasOwn(presets, key);

function showPreset(db: Database, companyId: string, key: AccessPreset['key']): AccessPreset {
  const role = db.one<{ members: number }>(
    `SELECT (SELECT count(*) FROM members WHERE role_id = roles.id) AS members FROM roles
     WHERE company_id = :companyId AND key = :key`,
    { companyId, key }
  );
  return { key, permissions: presets[key], created: role !== undefined, member_count: role?.members ?? 0 };
}

handle(listAccessPresets, ({ db, company }) => ({
  items: (Object.keys(presets) as AccessPreset['key'][]).map((key) => showPreset(db, company.id, key)),
  has_role: Boolean(
    db.one(
      `SELECT 1 FROM roles WHERE company_id = :id AND instr(permissions, '"asset-assurance-read"') > 0
       UNION ALL SELECT 1 FROM members WHERE company_id = :id AND instr(permissions, '"asset-assurance-read"') > 0`,
      { id: company.id }
    )
  )
}));

handle(createPresetRole, (call) => {
  const { db, company, params } = call;
  const { presetKey: key } = params;
  if (!isPreset(key)) throw notFound('This role');
  if (showPreset(db, company.id, key).created)
    throw new Refusal(409, 'ROLE_EXISTS', 'The company has this role already');
  const name = papers.roles[key][companyLanguageOf(db, company.id)];
  addRole(call, { name, permissions: presets[key], key });
  return showPreset(db, company.id, key);
});

// ---- Support staff

const longestHours = 24;
/** The page reckons the end by its own clock. */
const clockMinutes = 1;

type Row = Omit<SupportAccessGrant, 'content_access' | 'export_access' | 'effective_status'> & {
  content_access: number;
  export_access: number;
  revoked_at: string | null;
};
const grantsSql = `
  SELECT grant_id AS id, version, user_id AS support_user_id, ${personSql()} AS support_user_name,
    content_access, export_access, reason, ticket_reference, p.created_at, ends_at AS expires_at, revoked_at
  FROM portfolio_grants p JOIN support_grants g ON g.id = grant_id JOIN users ON users.id = user_id`;

const show = ({ revoked_at: revokedAt, ...row }: Row, now: string): SupportAccessGrant => ({
  ...row,
  content_access: Boolean(row.content_access),
  export_access: Boolean(row.export_access),
  effective_status: revokedAt ? 'revoked' : row.expires_at <= now ? 'expired' : 'active'
});

const readGrants = (db: Database, portfolioId: string, now: string) =>
  db
    .all<Row>(`${grantsSql} WHERE portfolio_id = :portfolioId ORDER BY p.created_at DESC LIMIT 200`, {
      portfolioId
    })
    .map((row) => show(row, now));

const noteEvent = (
  db: Database,
  grantId: string,
  action: SupportAccessEvent['action'],
  userId: string | undefined,
  at: string
) => db.insert('portfolio_grant_events', { id: newId(), grant_id: grantId, at, action, user_id: userId });

handle(getSupportAccess, (call) => {
  const { db, company, now } = call;
  const portfolio = findPortfolio(call);
  const { id } = portfolio;
  const grants = readGrants(db, id, now);
  const active = new Set(
    grants.filter((grant) => grant.effective_status === 'active').map((grant) => grant.support_user_id)
  );
  const staff = db.all<{ id: string; name: string; email: string; is_member: number }>(
    `SELECT id, ${personSql()} AS name, email,
       EXISTS (SELECT 1 FROM members WHERE user_id = users.id AND company_id = :companyId) AS is_member
     FROM users WHERE type = 'admin' AND disabled_at IS NULL ORDER BY last_name, first_name`,
    { companyId: company.id }
  );
  const audit = db.all<SupportAccessEvent & { node_id: number | null }>(
    `SELECT e.id, e.at, action, subject, node_id, ${personSql('actor')} AS actor_name,
       ${personSql('support')} AS support_user_name, reason
     FROM portfolio_grant_events e JOIN portfolio_grants p ON p.grant_id = e.grant_id
     JOIN support_grants g ON g.id = e.grant_id JOIN users support ON support.id = g.user_id
     LEFT JOIN users actor ON actor.id = e.user_id
     WHERE portfolio_id = :id ORDER BY e.id DESC LIMIT 200`,
    { id }
  );
  const known = rememberedIn(
    call,
    portfolio,
    audit.map((event) => event.node_id)
  );
  return {
    candidates: staff.map(({ is_member: isMember, ...person }) => ({
      ...person,
      eligible: !isMember && !active.has(person.id)
    })),
    max_duration_hours: longestHours,
    grants,
    audit: audit.map(({ node_id: nodeId, ...event }) =>
      nodeId === null || known.has(nodeId) ? event : { ...event, subject: '' }
    )
  };
});

handle(createSupportAccess, (call) => {
  const { db, company, caller, body, now } = call;
  const portfolio = findPortfolio(call);
  const person = db.one("SELECT 1 FROM users WHERE id = :id AND type = 'admin' AND disabled_at IS NULL", {
    id: body.support_user_id
  });
  if (!person) throw notFound('This person');
  const reason = body.reason.trim();
  if (reason.length < 10) throw new Refusal(422, 'REASON_REQUIRED', 'Say why, in ten letters or more');
  const minutes = (Date.parse(body.expires_at) - Date.parse(now)) / 60_000;
  if (!(minutes >= 60 - clockMinutes && minutes <= longestHours * 60 + clockMinutes))
    throw new Refusal(422, 'INVALID_DURATION', `Access lasts 1 to ${longestHours} hours`);
  const isThere = readGrants(db, portfolio.id, now).some(
    (grant) => grant.support_user_id === body.support_user_id && grant.effective_status === 'active'
  );
  if (isThere) throw new Refusal(409, 'GRANT_EXISTS', 'This person may look at it already');
  const id = newId();
  db.insert('support_grants', {
    id,
    company_id: company.id,
    user_id: body.support_user_id,
    permissions: JSON.stringify(['asset-assurance-read'] satisfies PermissionKey[]),
    families: JSON.stringify(['frame:read', 'portfolio:read'] satisfies FamilyAccess[]),
    starts_at: now,
    ends_at: new Date(body.expires_at).toISOString()
  });
  db.insert('portfolio_grants', {
    grant_id: id,
    company_id: company.id,
    portfolio_id: portfolio.id,
    content_access: body.content_access,
    // What nobody may read can't be taken along.
    export_access: body.content_access && body.export_access,
    reason,
    ticket_reference: body.ticket_reference.trim(),
    created_by: userIdOf(caller),
    created_at: now
  });
  noteEvent(db, id, 'granted', userIdOf(caller), now);
  return readGrants(db, portfolio.id, now).find((grant) => grant.id === id)!;
});

// He is no operator any more, or his account is deleted. His trail here stays.
during('support.ended', (db, { userId, endedBy, now }) => {
  const open = db.all<{ id: string }>(
    `SELECT grant_id AS id FROM portfolio_grants JOIN support_grants g ON g.id = grant_id
     WHERE user_id = :userId AND revoked_at IS NULL AND ends_at > :now`,
    { userId, now }
  );
  for (const { id } of open) noteEvent(db, id, 'revoked', endedBy, now);
});

handle(revokeSupportAccess, (call) => {
  const { db, caller, params, body, now } = call;
  const portfolio = findPortfolio(call);
  const grant = readGrants(db, portfolio.id, now).find(({ id }) => id === params.grantId);
  if (!grant) throw notFound('This access');
  if (grant.version !== body.expected_version || grant.effective_status !== 'active') throw versionConflict();
  db.update('support_grants', grant.id, { revoked_at: now });
  db.run('UPDATE portfolio_grants SET version = version + 1 WHERE grant_id = :id', { id: grant.id });
  noteEvent(db, grant.id, 'revoked', userIdOf(caller), now);
  return readGrants(db, portfolio.id, now).find(({ id }) => id === grant.id)!;
});
