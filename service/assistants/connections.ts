import type { AssistantTool, AssurancePortfolioGrant, McpAccessGrant } from '#contract/assistants.ts';
import { programs } from '../account/programs.ts';
import { findCompanyAccess, hashSecret, inNameOf, type Caller } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import { defineJob, growingPauses } from '../core/jobs.ts';
import './tables.ts';

type Row = {
  key_id: string;
  company_id: string;
  rate_limit: number;
  user_id: string;
  client_id: string;
  tools: string;
  grants: string;
  portfolios: string;
  code_hash: string;
  code_ends_at: string;
  challenge: string;
  redirect_uri: string;
  refresh_hash: string | null;
  previous_hash: string | null;
  replaced_at: string | null;
};

/** An assistant at work: it does what its user may do, and of that only what he has let it. */
export type Connection = {
  keyId: string;
  rateLimit: number;
  companyId: string;
  caller: Caller;
  tools: AssistantTool[];
  grants: McpAccessGrant[];
  portfolios: AssurancePortfolioGrant;
};

const accessSeconds = 15 * 60;
/** A lost answer, or a second window, may ask for the same renewal again. */
const repeatSeconds = 60;
const windowsAtOnce = 20;

export const findRow = (
  db: Database,
  column: 'key_id' | 'code_hash' | 'refresh_hash' | 'previous_hash',
  value: string
) =>
  db.one<Row>(
    `SELECT assistant_connections.*, company_id, rate_limit FROM assistant_connections JOIN api_keys ON api_keys.id = key_id
     WHERE ${column} = :value AND revoked_at IS NULL`,
    { value }
  );

export const endConnection = (db: Database, keyId: string) =>
  db.run('DELETE FROM api_keys WHERE id = :keyId', { keyId });

/** The access itself isn't stored: it is sealed, and counts while its connection stands. */
function issue(db: Database, keyId: string, refreshToken: string, now: string) {
  const until = Date.parse(now) + accessSeconds * 1000;
  return {
    access_token: `va_${db.vault.seal(JSON.stringify({ keyId, until }))}`,
    token_type: 'Bearer',
    expires_in: accessSeconds,
    refresh_token: refreshToken
  };
}

/** A token names its connection, so that also one from long ago is known. */
const successorOf = (db: Database, keyId: string, token: string) =>
  `vr_${keyId}.${db.vault.derive(`assistant refresh ${token}`)}`;

/** Those of earlier versions are known by their hash alone. */
function findRenewed(db: Database, refreshToken: string) {
  const [, keyId = ''] = /^vr_(.+)\./.exec(refreshToken) ?? [];
  const hash = hashSecret(refreshToken);
  return (
    findRow(db, 'key_id', keyId) ?? findRow(db, 'refresh_hash', hash) ?? findRow(db, 'previous_hash', hash)
  );
}

/**
 * The first tokens, for the code of a consent. A service on the web that has asked its user anew has let go of the access
 * that it had. Of a program on his own machines there may be several.
 */
export function begin(db: Database, connection: Row, now: string) {
  const { key_id: keyId, code_hash: codeHash, client_id, user_id, company_id } = connection;
  if (new URL(connection.redirect_uri).protocol === 'https:') {
    db.run(
      `DELETE FROM api_keys WHERE company_id = :company_id AND id <> :keyId AND id IN
         (SELECT key_id FROM assistant_connections WHERE user_id = :user_id AND client_id = :client_id)`,
      { keyId, client_id, user_id, company_id }
    );
  }
  const refreshToken = successorOf(db, keyId, codeHash);
  db.run('UPDATE assistant_connections SET refresh_hash = :hash WHERE key_id = :keyId', {
    keyId,
    hash: hashSecret(refreshToken)
  });
  return issue(db, keyId, refreshToken, now);
}

/** Answers nothing where the access has ended, also by this call. */
export function renew(db: Database, clientId: string, refreshToken: string, now: string) {
  const row = findRenewed(db, refreshToken);
  if (row?.client_id !== clientId || !row.refresh_hash) return;
  const hash = hashSecret(refreshToken);
  let next = successorOf(db, row.key_id, refreshToken);
  if (row.refresh_hash === hash) {
    db.run(
      `UPDATE assistant_connections SET refresh_hash = :next, previous_hash = :hash, replaced_at = :now
       WHERE key_id = :keyId`,
      { keyId: row.key_id, next: hashSecret(next), hash, now }
    );
  } else {
    const isCurrent = () => hashSecret(next) === row.refresh_hash;
    for (let others = 0; others < windowsAtOnce && !isCurrent(); others += 1)
      next = successorOf(db, row.key_id, next);
    if (!isCurrent() || Date.parse(now) - Date.parse(row.replaced_at ?? '') > repeatSeconds * 1000) {
      // Two have had this token, and one of them has stolen it. Nobody knows who, so the access ends for both.
      endConnection(db, row.key_id);
      return;
    }
  }
  return issue(db, row.key_id, next, now);
}

export function findConnection(db: Database, accessToken: string, now: string): Connection | undefined {
  const text = accessToken.startsWith('va_') ? db.vault.open(accessToken.slice(3)) : undefined;
  const { keyId, until } = JSON.parse(text ?? '{}') as { keyId?: string; until?: number };
  const row = keyId && until && until > Date.parse(now) ? findRow(db, 'key_id', keyId) : undefined;
  const caller = row && inNameOf(db, row.user_id);
  if (!caller || !findCompanyAccess(db, caller, row.company_id, now)) return;
  return {
    keyId: row.key_id,
    rateLimit: row.rate_limit,
    companyId: row.company_id,
    caller,
    tools: JSON.parse(row.tools) as AssistantTool[],
    grants: JSON.parse(row.grants) as McpAccessGrant[],
    portfolios: JSON.parse(row.portfolios) as AssurancePortfolioGrant
  };
}

programs.list = (db, userId) =>
  db.all(
    `SELECT key_id AS id, api_keys.name || ', ' || companies.name AS user_agent, api_keys.created_at AS login_at,
       coalesce(last_used_at, api_keys.created_at) AS last_activity_at, NULL AS expires_at
     FROM assistant_connections JOIN api_keys ON api_keys.id = key_id JOIN companies ON companies.id = company_id
     WHERE user_id = :userId AND refresh_hash IS NOT NULL AND revoked_at IS NULL`,
    { userId }
  );
programs.end = (db, userId, id) =>
  db.run(
    `DELETE FROM api_keys WHERE id IN (SELECT key_id FROM assistant_connections
       WHERE user_id = :userId AND (:id IS NULL OR key_id = :id))`,
    { userId, id }
  );

/** Whoever has left comes back to a new consent. */
during('member.removed', (db, values) => {
  db.run(
    `DELETE FROM api_keys WHERE company_id = :companyId
       AND id IN (SELECT key_id FROM assistant_connections WHERE user_id = :userId)`,
    values
  );
});

// Whoever has agreed, and whose program never came back for its access, would see it at work for ever.
defineJob(
  'ASSISTANT_TIDYING',
  async ({ service: { db } }) => {
    db.run(
      `DELETE FROM api_keys WHERE id IN
         (SELECT key_id FROM assistant_connections WHERE refresh_hash IS NULL AND code_ends_at < :now)`,
      { now: new Date().toISOString() }
    );
    return Promise.resolve();
  },
  { clock: '30 3 * * *', retryAfter: growingPauses, title: 'notifications.jobs.tidying' }
);
