import { createHash } from 'node:crypto';
import type { FamilyAccess, PermissionKey } from '#contract/permissions.ts';
import type { Region } from '#contract/shapes.ts';
import { collect } from './counting.ts';
import type { Database } from './database.ts';
import { Refusal } from './refusal.ts';
import type { Tokens } from './tokens.ts';

export type User = {
  id: string;
  username: string;
  email: string;
  first_name: string;
  last_name: string;
  /** "admin" is an operator of the service. */
  type: 'user' | 'admin';
};

/** Who a call comes from: a person with a session, or a company's API key. */
export type Caller = (
  | { kind: 'person'; user: User; sessionId: string }
  | {
      kind: 'key';
      keyId: string;
      companyId: string;
      roleIds: string[];
      permissions: PermissionKey[];
      families: FamilyAccess[];
      rateLimit: number;
      addresses: string[];
    }
) & {
  /** What a key or a support grant must name for the request at hand. Without it they lead into no company. */
  needs?: FamilyAccess;
};

/** As histories name him; nobody where a program has called. */
export const nameOf = (caller: Caller) => (caller.kind === 'person' ? personName(caller.user) : '');

/** As people are shown: by the user name only where he has told no other. */
export const personName = (user: Pick<User, 'first_name' | 'last_name' | 'username'>) =>
  `${user.first_name} ${user.last_name}`.trim() || user.username;

/** The same from a row of `users`; nothing where there is none. */
export const personSql = (users = 'users') =>
  `coalesce(nullif(trim(${users}.first_name || ' ' || ${users}.last_name), ''), ${users}.username, '')`;

/** None where a machine calls. */
export const userIdOf = (caller: Caller) => (caller.kind === 'person' ? caller.user.id : undefined);

/** The person's, or that of the key with which a program calls. */
export const callerIdOf = (caller: Caller) => (caller.kind === 'person' ? caller.user.id : caller.keyId);

/** In SQL, of a key or webhook: `:userId` has made it, or may have, where it is so old that nobody knows who has. */
export const mayBeHis = `(created_by = :userId
  OR created_by IS NULL AND created_at >= (SELECT created_at FROM users WHERE id = :userId))`;

export type CompanyAccess = {
  id: string;
  name: string;
  pib: string;
  region: Region;
  type: string;
  permissions: PermissionKey[];
  /** What is open to a key or to support staff. Absent for whoever belongs to the company. */
  families?: FamilyAccess[];
};

const signInAgain = () => new Refusal(401, 'SESSION_EXPIRED', 'Sign in again');
export const hashSecret = (secret: string) => createHash('sha256').update(secret).digest('hex');

export function identify(db: Database, tokens: Tokens, credential: string, now: string): Caller {
  return credential.startsWith('vk_')
    ? identifyKey(db, credential, now)
    : identifyPerson(db, tokens, credential);
}

function identifyPerson(db: Database, tokens: Tokens, accessToken: string): Caller {
  const claims = tokens.verify(accessToken);
  const caller =
    claims && db.remember(`session ${claims.session_id}`, () => findCaller(db, claims.session_id));
  if (!caller) throw signInAgain();
  return caller;
}

/** Of a session, which each of its calls keeps alive in the eyes of its owner. */
export const noteActivity = collect<string>({
  merge: (_, at) => at,
  write: (db, sessionId, at) =>
    db.run('UPDATE sessions SET last_activity_at = :at WHERE id = :sessionId AND last_activity_at < :at', {
      sessionId,
      at
    })
});

function findCaller(db: Database, sessionId: string): Caller | undefined {
  const row = db.one<User & { revoked_at: string | null; disabled_at: string | null }>(
    `SELECT users.id, username, email, first_name, last_name, type, revoked_at, disabled_at
     FROM sessions JOIN users ON users.id = sessions.user_id WHERE sessions.id = :sessionId`,
    { sessionId }
  );
  if (!row || row.revoked_at || row.disabled_at) return;
  const { revoked_at: _revoked, disabled_at: _disabled, ...user } = row;
  return { kind: 'person', user, sessionId };
}

/** For what the service does by itself on somebody's wish, such as his rules: with the rights that he has now. */
export function inNameOf(db: Database, userId: string): Caller | undefined {
  const user = db.one<User>(
    `SELECT id, username, email, first_name, last_name, type FROM users
     WHERE id = :userId AND disabled_at IS NULL`,
    { userId }
  );
  return user && { kind: 'person', user, sessionId: '' };
}

/** Nobody works in the company until an operator enables it again, and what it shows to strangers rests. */
export const isDisabled = (db: Database, companyId: string) =>
  db.one('SELECT 1 FROM companies WHERE id = :companyId AND disabled_at IS NOT NULL', { companyId }) !==
  undefined;

/**
 * A company of his, for which heavy work counts that he orders for none. All who have no company count as one: anybody can
 * register as often as he likes.
 */
export const homeOf = (db: Database, userId = '') =>
  db.remember(
    `home ${userId}`,
    () =>
      db.one<{ id: string }>('SELECT company_id AS id FROM members WHERE user_id = :userId', { userId })?.id
  ) ?? 'strangers';

export type Maker = { caller: Caller; company: CompanyAccess };

/**
 * Who answers for what acts by itself, with the rights that he has now. Nobody does once he has left, and then it pauses.
 * While its company is disabled it "rests": it keeps what comes, and goes on later.
 */
export function actAs(
  db: Database,
  record: { company_id: string; created_by: string | null },
  now: string
): Maker | 'rests' | undefined {
  const { company_id: id, created_by: userId } = record;
  if (isDisabled(db, id)) return 'rests';
  const caller = userId ? inNameOf(db, userId) : undefined;
  const company = caller && findCompanyAccess(db, caller, id, now);
  return company && { caller, company };
}

function identifyKey(db: Database, key: string, now: string): Caller {
  const hash = hashSecret(key);
  const caller = db.remember(`key ${hash} ${now.slice(0, 19)}`, () => findKey(db, hash, now));
  if (!caller) throw new Refusal(401, 'API_KEY_INVALID', 'This API key is not valid');
  return caller;
}

function findKey(db: Database, hash: string, now: string): Caller | undefined {
  const row = db.one<{
    id: string;
    company_id: string;
    families: string;
    is_reviewed: number;
    rate_limit: number;
    ip_allowlist: string;
    roles: string;
  }>(
    `SELECT id, company_id, families, is_reviewed, rate_limit, ip_allowlist,
       (SELECT json_group_array(json_object('id', id, 'permissions', json(permissions))) FROM roles
        WHERE roles.company_id = api_keys.company_id AND id IN (SELECT value FROM json_each(role_ids))) AS roles
     FROM api_keys WHERE key_hash = :hash AND revoked_at IS NULL AND (expires_at IS NULL OR expires_at > :now)`,
    { hash, now }
  );
  if (!row) return;
  const families = row.is_reviewed ? parseList<FamilyAccess>(row.families) : [];
  const roles = parseList<{ id: string; permissions: PermissionKey[] }>(row.roles);
  return {
    kind: 'key',
    keyId: row.id,
    companyId: row.company_id,
    roleIds: roles.map(({ id }) => id),
    permissions: roles.flatMap(({ permissions }) => permissions),
    // It works like a person with these roles. Without any, it has only what it was given in the drives.
    families: roles.length > 0 ? families : families.filter((family) => family.startsWith('drive:')),
    rateLimit: row.rate_limit,
    addresses: parseList(row.ip_allowlist)
  };
}

/**
 * The companies where a user may work, each with what he may do there: as a member, through his accountant
 * firm, or as an operator while a support grant lasts. An operator who is a member may do everything.
 */
const accessSql = `
  SELECT companies.id, companies.name, companies.pib, companies.region, companies.type, members.permissions,
    roles.permissions AS more, 1 AS is_member, NULL AS given, NULL AS families
  FROM members JOIN companies ON companies.id = members.company_id LEFT JOIN roles ON roles.id = members.role_id
  WHERE members.user_id = :userId AND (:companyId IS NULL OR companies.id = :companyId)
    AND companies.disabled_at IS NULL
  UNION ALL
  SELECT companies.id, companies.name, companies.pib, companies.region, 'accountant_client',
    members.permissions, roles.permissions, 1, accountant_clients.permissions, NULL
  FROM members JOIN accountant_clients ON accountant_clients.accountant_id = members.company_id AND accountant_clients.ended_at IS NULL
  JOIN companies ON companies.id = accountant_clients.client_id
  JOIN companies firms ON firms.id = members.company_id LEFT JOIN roles ON roles.id = members.role_id
  WHERE members.user_id = :userId AND (:companyId IS NULL OR companies.id = :companyId)
    AND companies.disabled_at IS NULL AND firms.disabled_at IS NULL
  UNION ALL
  SELECT companies.id, companies.name, companies.pib, companies.region, companies.type,
    support_grants.permissions, NULL, 0, NULL, support_grants.families
  FROM support_grants JOIN companies ON companies.id = support_grants.company_id
  WHERE support_grants.user_id = :userId AND (:companyId IS NULL OR companies.id = :companyId)
    AND revoked_at IS NULL AND starts_at <= :now AND ends_at > :now AND companies.disabled_at IS NULL`;

type AccessRow = Omit<CompanyAccess, 'permissions' | 'families'> & {
  permissions: string;
  more: string | null;
  is_member: number;
  /** What a client lets his accountant firm do. */
  given: string | null;
  /** Null for whoever belongs to the company, and reaches everything in it that his rights allow. */
  families: string | null;
};

/** What an accountant may do for a client: of all that his firm may, only what he may do at home, too. */
export const rightsAtClient = (atHome: readonly PermissionKey[], given: readonly PermissionKey[]) =>
  given.includes('*') ? [...atHome] : given.filter((key) => holdsAny(atHome, [key]));

/** The companies that the caller reaches with the request at hand, each with what he may do there by it. */
export function listCompanyAccess(
  db: Database,
  caller: Caller,
  now: string,
  companyId?: string
): CompanyAccess[] {
  const reaches = (families: FamilyAccess[]) => caller.needs !== undefined && families.includes(caller.needs);
  if (caller.kind === 'key') {
    if (!reaches(caller.families) || (companyId && companyId !== caller.companyId)) return [];
    return db
      .all<Omit<CompanyAccess, 'permissions'>>(
        'SELECT id, name, pib, region, type FROM companies WHERE id = :id AND disabled_at IS NULL',
        { id: caller.companyId }
      )
      .map((company) => ({ ...company, permissions: caller.permissions, families: caller.families }));
  }
  const { user } = caller;
  const companies = new Map<string, CompanyAccess>();
  for (const row of db.all<AccessRow>(accessSql, { userId: user.id, companyId, now })) {
    const families = row.families === null ? undefined : parseList<FamilyAccess>(row.families);
    if (families && !reaches(families)) continue;
    const held: PermissionKey[] =
      row.is_member && user.type === 'admin'
        ? ['*']
        : [...parseList<PermissionKey>(row.permissions), ...parseList<PermissionKey>(row.more)];
    const permissions = row.given === null ? held : rightsAtClient(held, parseList(row.given));
    if (row.given !== null && permissions.length === 0) continue;
    const known: CompanyAccess = companies.get(row.id) ?? {
      id: row.id,
      name: row.name,
      pib: row.pib,
      region: row.region,
      type: row.type,
      permissions: [],
      families: []
    };
    companies.set(row.id, {
      ...known,
      permissions: [...new Set([...known.permissions, ...permissions])],
      families: families && known.families && [...known.families, ...families]
    });
  }
  return [...companies.values()];
}

export function findCompanyAccess(db: Database, caller: Caller, companyId: string, now: string) {
  // A support grant ends by itself, so nothing is remembered beyond its second.
  const key = `access ${identityOf(caller)} ${companyId} ${now.slice(0, 19)}`;
  return db.remember(key, () => listCompanyAccess(db, caller, now, companyId)[0]);
}

/** For what is remembered of a caller's rights: they also depend on what he asks for. */
export const identityOf = (caller: Caller) => `${callerIdOf(caller)} ${caller.needs}`;

/** Whether what belongs to another family than the request's may be told, too. Only members see all. */
export const isTold = ({ families }: Pick<CompanyAccess, 'families'>, family: FamilyAccess) =>
  families?.includes(family) ?? true;

export function holdsAny(held: readonly PermissionKey[], needed: readonly PermissionKey[]) {
  return needed.length === 0 || held.includes('*') || needed.some((key) => held.includes(key));
}

function parseList<Item>(text: string | null) {
  return text ? (JSON.parse(text) as Item[]) : [];
}
