import type { PermissionKey } from '#contract/permissions.ts';
import type { CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';

/** Nobody gives to others, or takes from them, what he may not do himself. */
export const mayGrant = ({ permissions: held }: CompanyAccess, wanted: readonly PermissionKey[]) =>
  held.includes('*') || wanted.every((key) => held.includes(key));

export function refuseUngrantable(company: CompanyAccess, wanted: readonly PermissionKey[]) {
  if (mayGrant(company, wanted)) return;
  throw new Refusal(403, 'ROLE_FORBIDDEN', 'This is more than you may do yourself', {
    details: { field: 'role' }
  });
}

/** Does a change after which somebody must still be able to do everything. */
export function keepingAdministrator<Result>(db: Database, companyId: string, change: () => Result) {
  const hadOne = hasAdministrator(db, companyId);
  const result = change();
  if (hadOne && !hasAdministrator(db, companyId)) {
    throw new Refusal(409, 'LAST_ADMINISTRATOR', 'The company needs at least one administrator');
  }
  return result;
}

const hasAdministrator = (db: Database, companyId: string) =>
  db.one(
    `SELECT 1 FROM members JOIN users ON users.id = user_id LEFT JOIN roles ON roles.id = role_id
     WHERE members.company_id = :companyId AND disabled_at IS NULL
       AND (members.permissions LIKE '%"*"%' OR roles.permissions LIKE '%"*"%') LIMIT 1`,
    { companyId }
  ) !== undefined;
