/*
 * Fills a company with four sample keys in different states and thirty days of calls, for the
 * usage pages to have something to show. Times are reckoned from the given now, and the counts
 * come from a formula, so they are the same on each run.
 */
import { v7 as newId } from 'uuid';
import { hashSecret } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { dayLength } from '../core/days.ts';

const calls = [
  ['GET', '/company/:companyId/invoices/search', 46],
  ['GET', '/company/:companyId/items', 38],
  ['POST', '/company/partner', 7],
  ['GET', '/company/:companyId/inventory/items', 21]
] as const;

/** A web shop, scales in the warehouse, and a shop that is gone. Nobody knows these keys. */
export function addSampleKeys(db: Database, companyId: string, now: string) {
  // Negative days lie ahead: at(-360) is 360 days after now, which is how the expiry dates are
  // made.
  const at = (days: number) => new Date(Date.parse(now) - days * dayLength).toISOString();
  // Takes the first role by name whose permissions have no "*" entry; a company without one gets
  // keys with no roles.
  const role = db.one<{ id: string }>(
    `SELECT id FROM roles WHERE company_id = :companyId AND permissions NOT LIKE '%"*"%' ORDER BY name LIMIT 1`,
    { companyId }
  );
  const roleIds = JSON.stringify(role ? [role.id] : []);
  const add = (name: string, families: string[], more: Record<string, string | number>) =>
    db.insert('api_keys', {
      id: newId(),
      company_id: companyId,
      name,
      key_hash: hashSecret(`vk_${crypto.randomUUID()}`),
      families: JSON.stringify(families),
      created_at: at(40),
      ...more
    });
  add('Prodavnica na mreži', ['invoices:read', 'articles:read', 'articles:write'], {
    ip_allowlist: '["203.0.113.18"]',
    expires_at: at(-360)
  });
  add('Vaga u magacinu', ['stock:read', 'stock:write'], {
    role_ids: roleIds,
    is_reviewed: 1,
    last_used_at: at(0.1)
  });
  add('Izveštaji', ['invoices:read', 'partners:read'], {
    role_ids: roleIds,
    is_reviewed: 1,
    last_used_at: at(6),
    expires_at: at(-80)
  });
  add('Stara prodavnica', ['invoices:read'], {
    is_reviewed: 1,
    revoked_at: at(12),
    last_used_at: at(12)
  });
  for (let day = 0; day < 30; day += 1) {
    // The remainders vary the counts without chance. On day 5 the items path (place 1) gets 38 +
    // 40 % 23 = 55 calls, and as 5 + 1 divides by 6, also 1 + 5 % 4 = 2 errors.
    for (const [place, [method, path, count]] of calls.entries()) {
      db.insert('api_key_calls', {
        company_id: companyId,
        day: at(day).slice(0, 10),
        method,
        path,
        calls: count + ((day * 7 + place * 5) % 23),
        errors: (day + place) % 6 === 0 ? 1 + (day % 4) : 0
      });
    }
  }
}
