import { BlockList, isIP } from 'node:net';
import type { ServerResponse } from 'node:http';
import type { Endpoint } from '#contract/endpoint.ts';
import { hashSecret, type Caller } from './access.ts';
import { collect } from './counting.ts';
import type { Database } from './database.ts';
import { dayOf } from './days.ts';
import { Refusal } from './refusal.ts';

type Key = Extract<Caller, { kind: 'key' }>;
type Use = {
  db: Database;
  key: Pick<Key, 'keyId' | 'companyId'>;
  endpoint: Pick<Endpoint, 'method' | 'path'>;
  now: string;
};

const minute = 60_000;
/** How many calls each key has made in its present minute. */
const present = new WeakMap<Database, Map<string, { since: number; calls: number }>>();

/** A program keeps to its addresses and its pace. What is refused here counts among its calls, too. */
export function admitKey({ db, key, ip, now }: Use & { key: Key; ip: string }) {
  if (key.addresses.length > 0 && !isAmong(key.addresses, ip)) {
    throw new Refusal(403, 'ADDRESS_FORBIDDEN', 'This API key may not be used from this address');
  }
  keepPace(db, key, now);
}

export function keepPace(db: Database, key: Pick<Key, 'keyId' | 'rateLimit'>, now: string) {
  const minutes = present.get(db) ?? new Map<string, { since: number; calls: number }>();
  present.set(db, minutes);
  const time = Date.parse(now);
  let own = minutes.get(key.keyId);
  if (!own || time - own.since >= minute) minutes.set(key.keyId, (own = { since: time, calls: 0 }));
  own.calls += 1;
  if (own.calls <= key.rateLimit) return;
  const seconds = Math.max(1, Math.ceil((own.since + minute - time) / 1000));
  throw new Refusal(429, 'TOO_MANY_CALLS', `This API key may make ${key.rateLimit} calls a minute`, {
    headers: { 'Retry-After': String(seconds) }
  });
}

/** An address, or a range such as "10.1.0.0/16". */
export function isAddressRange(text: string) {
  const [address = '', bits, ...more] = text.split('/');
  const version = isIP(address);
  if (!version || more.length > 0) return false;
  return bits === undefined || (/^\d{1,3}$/.test(bits) && Number(bits) <= (version === 4 ? 32 : 128));
}

function isAmong(ranges: string[], ip: string) {
  const list = new BlockList();
  for (const range of ranges) {
    const [address = '', bits] = range.split('/');
    const family = isIP(address) === 6 ? 'ipv6' : 'ipv4';
    list.addSubnet(address, bits === undefined ? (family === 'ipv6' ? 128 : 32) : Number(bits), family);
  }
  return list.check(ip, isIP(ip) === 6 ? 'ipv6' : 'ipv4');
}

type Counts = { calls: number; errors: number };
const merge = (known: Counts, next: Counts): Counts => ({
  calls: known.calls + next.calls,
  errors: known.errors + next.errors
});
const countCalls = collect<Counts>({
  merge,
  write: (db, key, { calls, errors }) => {
    const [companyId = '', hour = '', method = '', path = ''] = key.split(' ');
    const day = dayOf(`${hour}:00:00.000Z`);
    db.run(
      `INSERT INTO api_key_calls SELECT id, :day, :method, :path, :calls, :errors FROM companies WHERE id = :companyId
       ON CONFLICT DO UPDATE SET calls = calls + excluded.calls, errors = errors + excluded.errors`,
      { companyId, day, method, path, calls, errors }
    );
  }
});
const noteKeyUse = collect<string>({
  merge: (_, at) => at,
  write: (db, keyId, at) => db.run('UPDATE api_keys SET last_used_at = :at WHERE id = :keyId', { keyId, at })
});

/** Counts a call by its answer, once that is known. */
export function countKeyCall({ db, key, endpoint, now }: Use, response: ServerResponse) {
  noteKeyUse(db, key.keyId, now);
  response.once('finish', () =>
    countCalls(db, [key.companyId, now.slice(0, 13), endpoint.method, endpoint.path].join(' '), {
      calls: 1,
      errors: response.statusCode >= 400 ? 1 : 0
    })
  );
}

/** A company sees that a program still calls with a key that was revoked or has expired. */
export function countEndedKey(
  { authorization = '', ...use }: Omit<Use, 'key'> & { authorization?: string },
  response: ServerResponse
) {
  const key = use.db.one<Use['key']>(
    'SELECT id AS keyId, company_id AS companyId FROM api_keys WHERE key_hash = :hash',
    { hash: hashSecret(authorization.replace(/^\S+ /, '')) }
  );
  if (key) countKeyCall({ ...use, key }, response);
}
