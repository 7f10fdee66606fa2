import { drivePermission, fullMask } from '#contract/drive.ts';
import type { PermissionKey } from '#contract/permissions.ts';
import type { CompanyAccess, User } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';
import { Viewer } from '../drive/rights.ts';

/** Nobody gives to others, or takes from them, what he may not do himself. */
export const mayGrant = ({ permissions: held }: CompanyAccess, wanted: readonly PermissionKey[]) =>
  held.includes('*') || wanted.every((key) => held.includes(key));

export function refuseUngrantable(company: CompanyAccess, wanted: readonly PermissionKey[]) {
  if (!mayGrant(company, wanted)) throw tooMuch();
}

export const tooMuch = () =>
  new Refusal(403, 'ROLE_FORBIDDEN', 'This is more than you may do yourself', { details: { field: 'role' } });

type Giving = { db: Database; now: string; user: User; company: CompanyAccess };

/** A role is more than its permissions: it also opens drives and folders. */
export function mayGrantRole(
  { db, now, user, company }: Giving,
  role: { id: string; permissions: readonly PermissionKey[] }
) {
  if (company.permissions.includes('*')) return true;
  if (!mayGrant(company, role.permissions)) return false;
  const viewer = new Viewer(db, { kind: 'person', user, sessionId: '' }, now);
  const opened = db.all<{ node_id: number; mask: number; with_children: number }>(
    'SELECT node_id, mask, with_children FROM drive_grants WHERE role_id = :id',
    { id: role.id }
  );
  return opened.every(({ node_id: nodeId, mask, with_children: isDeep }) => {
    const own = viewer.rightsOn(nodeId);
    const given = mask & (own?.workspace.is_system ? drivePermission.read : fullMask);
    return (given & ~(own?.mask ?? 0)) === 0 && (!isDeep || (given & ~(own?.childrenMask ?? 0)) === 0);
  });
}

/** Whether somebody may do less with a role than he may now, by his permissions or in the drives. */
export const takesRights = (
  db: Database,
  from: { role_id: string | null; permissions: readonly PermissionKey[] },
  { id, permissions }: { id: string; permissions: readonly PermissionKey[] }
) =>
  !permissions.includes('*') &&
  (!from.permissions.every((key) => permissions.includes(key)) ||
    db.one(
      `SELECT 1 FROM drive_grants AS former WHERE role_id = :formerId AND NOT EXISTS (
         SELECT 1 FROM drive_grants AS next WHERE role_id = :id AND next.node_id = former.node_id
           AND next.mask & former.mask = former.mask AND next.with_children >= former.with_children)`,
      { formerId: from.role_id, id }
    ) !== undefined);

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
