/*
 * Serves the API keys of a company: listing, creating, reviewing, revoking and deleting them, and
 * summing up the calls made with them. Handlers that take a key id go through findKey first, so
 * the id is looked up within the caller's company, and keys are shown through the single query in
 * listKeys. A review gives a key its roles and marks it as reviewed. Usage is read from
 * api_key_calls, which has counts by day, method and path.
 */
import { randomBytes } from 'node:crypto';
import { v7 as newId } from 'uuid';
import {
  createApiKey,
  deleteApiKey,
  getApiUsage,
  listApiKeys,
  listApiUsageDays,
  listApiUsageEndpoints,
  reviewApiKey,
  revokeApiKey,
  type ApiKey,
  type ApiUsageEndpoint
} from '#contract/api-keys.ts';
import { hashSecret, mayBeHis, personSql } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { dayLength, dayOf } from '../core/days.ts';
import '../assistants/tables.ts';
import '../drive/tables.ts';
import '../microsoft365/tables.ts';
import { during } from '../core/events.ts';
import { companyOf, handle } from '../core/handle.ts';
import { isAddressRange } from '../core/keys.ts';
import { notFound, Refusal } from '../core/refusal.ts';

type Row = {
  id: string;
  name: string;
  families: string;
  role_ids: string;
  is_reviewed: number;
  rate_limit: number;
  ip_allowlist: string;
  expires_at: string | null;
  revoked_at: string | null;
  last_used_at: string | null;
  created_at: string;
  version: number;
  kind: ApiKey['kind'];
  user_name: string;
  drive_grants: string;
  document_grants: string;
};
type Grants = ApiKey['service_principal_grants'];

companyOf(
  'apiKeyId',
  (db, id) =>
    db.one<{ company_id: string }>('SELECT company_id FROM api_keys WHERE id = :id', { id })?.company_id
);

/**
 * The JSON columns become lists again, and is_active follows from revoked_at alone. An expired key
 * therefore still shows as active here; getApiUsage looks at expires_at itself.
 */
const toKey = ({ families, is_reviewed, ip_allowlist, ...row }: Row): ApiKey => ({
  id: row.id,
  name: row.name,
  permissions: JSON.parse(families) as ApiKey['permissions'],
  rate_limit: row.rate_limit,
  ip_allowlist: JSON.parse(ip_allowlist) as string[],
  expires_at: row.expires_at,
  is_active: !row.revoked_at,
  revoked_at: row.revoked_at,
  last_used_at: row.last_used_at,
  kind: row.kind,
  user_name: row.user_name,
  principal_status: is_reviewed ? 'active' : 'pending_review',
  service_principal_grants: {
    role_ids: JSON.parse(row.role_ids) as string[],
    drive_grants: JSON.parse(row.drive_grants) as Grants['drive_grants'],
    document_grants: JSON.parse(row.document_grants) as Grants['document_grants']
  },
  created_at: row.created_at,
  version: row.version
});

/**
 * Has to stand inside a query on api_keys, whose id it refers to. Ids are cast to text so that
 * JSON carries them as strings, and json() around iif makes applies_to_children a real boolean
 * instead of a quoted word. Without grants the aggregate gives an empty list.
 */
const grantsSql = (isFile: 0 | 1) => `
  SELECT json_group_array(json_object('workspace_id', CAST(workspace_id AS TEXT), 'node_id', CAST(node_id AS TEXT),
    'allow_mask', mask, 'applies_to_children', json(iif(with_children, 'true', 'false'))))
  FROM drive_grants JOIN drive_nodes ON drive_nodes.id = node_id
  WHERE drive_grants.key_id = api_keys.id AND is_file = ${isFile}`;

/**
 * Without an id the condition on it falls away and the whole company is listed. A key with an
 * assistant connection counts as 'assistant' even if the directory settings name it too. Keys in
 * force come before revoked ones, and among them those waiting for review come first, then the
 * newest.
 */
const listKeys = (db: Database, companyId: string, id?: string) =>
  db
    .all<Row>(
      `SELECT api_keys.*, CASE WHEN key_id IS NOT NULL THEN 'assistant'
         WHEN api_keys.id IN (SELECT scim_key_id FROM microsoft365_settings) THEN 'directory' ELSE 'program' END AS kind,
         ${personSql()} AS user_name, coalesce(grants, (${grantsSql(0)})) AS drive_grants,
         (${grantsSql(1)}) AS document_grants
       FROM api_keys LEFT JOIN assistant_connections ON key_id = api_keys.id LEFT JOIN users ON users.id = user_id
       WHERE company_id = :companyId AND (:id IS NULL OR api_keys.id = :id)
       ORDER BY revoked_at IS NOT NULL, is_reviewed, api_keys.created_at DESC, api_keys.id`,
      { companyId, id }
    )
    .map(toKey);

/**
 * A key of another company gives the same refusal as one that doesn't exist.
 */
function findKey(db: Database, companyId: string, id: string) {
  const [key] = listKeys(db, companyId, id);
  if (!key) throw notFound('This API key');
  return key;
}

handle(listApiKeys, ({ db, company }) => ({ keys: listKeys(db, company.id) }));

type Limits = Pick<ApiKey, 'name' | 'permissions' | 'rate_limit' | 'ip_allowlist' | 'expires_at'>;

function toColumns({ name, permissions, rate_limit, ip_allowlist: addresses, expires_at }: Limits) {
  const wrong = addresses.find((address) => !isAddressRange(address));
  // Compared with undefined because an empty string can be the wrong address, and that is falsy.
  if (wrong !== undefined) {
    throw new Refusal(400, 'IP_INVALID', `"${wrong}" is no address`, {
      details: { field: 'ip_allowlist', address: wrong }
    });
  }
  return {
    name: name.trim(),
    families: JSON.stringify([...new Set(permissions)]),
    rate_limit,
    ip_allowlist: JSON.stringify(addresses),
    expires_at
  };
}

handle(createApiKey, ({ db, company, user, body, now }) => {
  const id = newId();
  // 32 random bytes make 43 characters of base64url, so a key has 46 with its prefix. The table
  // gets the hash alone, so this answer is the one place where the raw key can be read.
  const rawKey = `vk_${randomBytes(32).toString('base64url')}`;
  db.insert('api_keys', {
    id,
    company_id: company.id,
    key_hash: hashSecret(rawKey),
    created_by: user.id,
    created_at: now,
    ...toColumns(body)
  });
  return { key: findKey(db, company.id, id), raw_key: rawKey };
});

handle(reviewApiKey, ({ db, company, params, body }) => {
  const { id, revoked_at: revokedAt, kind } = findKey(db, company.id, params.apiKeyId);
  if (kind !== 'program') throw new Refusal(409, 'KEY_NOT_REVIEWED', 'This key serves one purpose alone');
  if (revokedAt) throw new Refusal(409, 'KEY_REVOKED', 'This API key was revoked');
  // Repeated ids must go before the count: ['a', 'a'] would find one role, and 1 < 2 would refuse
  // a role that exists.
  const roleIds = [...new Set(body.service_principal_grants.role_ids)];
  const { known } = db.one<{ known: number }>(
    `SELECT count(*) AS known FROM roles
     WHERE company_id = :companyId AND id IN (SELECT value FROM json_each(:roleIds))`,
    { companyId: company.id, roleIds: JSON.stringify(roleIds) }
  )!;
  if (known < roleIds.length) throw notFound('This role');
  db.updateVersion('api_keys', id, body.version, {
    ...toColumns(body),
    role_ids: JSON.stringify(roleIds),
    is_reviewed: 1
  });
  return findKey(db, company.id, id);
});

handle(revokeApiKey, ({ db, company, params, now }) => {
  const { id } = findKey(db, company.id, params.apiKeyId);
  // The condition on revoked_at keeps the first time of revocation; a second call changes nothing
  // and succeeds as well.
  db.run(
    'UPDATE api_keys SET revoked_at = :now, version = version + 1 WHERE id = :id AND revoked_at IS NULL',
    { id, now }
  );
});

// Revokes the keys matched by mayBeHis within one company, and leaves those of assistant
// connections as they are.
during('member.programsEnded', (db, { companyId, userId }) =>
  db.run(
    `UPDATE api_keys SET revoked_at = :now, version = version + 1
     WHERE company_id = :companyId AND ${mayBeHis} AND revoked_at IS NULL
       AND id NOT IN (SELECT key_id FROM assistant_connections)`,
    { companyId, userId, now: new Date().toISOString() }
  )
);

handle(deleteApiKey, ({ db, company, params }) => {
  const { id } = findKey(db, company.id, params.apiKeyId);
  db.run('DELETE FROM api_keys WHERE id = :id', { id });
});

// ---- How they are used

const dayBefore = (day: string, days: number) =>
  new Date(Date.parse(day) - days * dayLength).toISOString().slice(0, 10);
/**
 * SUM over no rows is NULL, so COALESCE turns a period without calls into zeros.
 */
const sums = 'COALESCE(SUM(calls), 0) AS total_calls, COALESCE(SUM(errors), 0) AS error_calls';
type Sums = { total_calls: number; error_calls: number };

handle(getApiUsage, ({ db, company, now }) => {
  const today = dayOf(now);
  const sumSince = (since: string) =>
    db.one<Sums>(`SELECT ${sums} FROM api_key_calls WHERE company_id = :companyId AND day >= :since`, {
      companyId: company.id,
      since
    })!;
  // Today and the 29 days before it make 30: on 2026-03-30 the sum starts with 2026-03-01.
  const month = sumSince(dayBefore(today, 29));
  // The filter below compares expires_at with now as text, which holds while both are ISO times of
  // one format. The latest use skips keys that were never used and stays null if there is no
  // other.
  const keys = listKeys(db, company.id);
  return {
    calls_today: sumSince(today).total_calls,
    calls: month.total_calls,
    errors: month.error_calls,
    active_keys: keys.filter(
      ({ is_active: isActive, principal_status: status, expires_at: end }) =>
        isActive && status === 'active' && (!end || end > now)
    ).length,
    last_call_at: keys.map((key) => key.last_used_at).reduce((a, b) => (!a || (b && b > a) ? b : a), null)
  };
});

const longestPeriod = 366;

handle(listApiUsageDays, ({ db, company, query }) => {
  const counts = new Map(
    db
      .all<Sums & { day: string }>(
        `SELECT day, ${sums} FROM api_key_calls
         WHERE company_id = :companyId AND day BETWEEN :from AND :to GROUP BY day`,
        { companyId: company.id, ...query }
      )
      .map(({ day, ...sum }) => [day, sum])
  );
  // Both ends count, so 2026-03-01 to 2026-03-07 gives 7. A period that ends before it starts
  // comes out at 0 or less and yields an empty list.
  const length = Math.round((Date.parse(query.to) - Date.parse(query.from)) / dayLength) + 1;
  // Days are counted back from the end, so a period over the limit loses its earliest days, then
  // turned round to run forwards.
  const days = Array.from({ length: Math.max(0, Math.min(length, longestPeriod)) }, (_, place) =>
    dayBefore(query.to, place)
  ).reverse();
  return {
    data: days.map((day) => ({ day_bucket: day, total_calls: 0, error_calls: 0, ...counts.get(day) }))
  };
});

// Endpoints with equally many calls are ordered by path, and ten are given when no limit is asked
// for.
handle(listApiUsageEndpoints, ({ db, company, query }) => ({
  data: db.all<ApiUsageEndpoint>(
    `SELECT method, path, ${sums} FROM api_key_calls
     WHERE company_id = :companyId AND day BETWEEN :from AND :to
     GROUP BY method, path ORDER BY total_calls DESC, path LIMIT :limit`,
    { companyId: company.id, from: query.from, to: query.to, limit: query.limit ?? 10 }
  )
}));
