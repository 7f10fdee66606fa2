import type { PermissionKey } from '#contract/permissions.ts';
import { holdsAny } from '../core/access.ts';
import type { Database } from '../core/database.ts';

/**
 * The company's own people who may do any of this; all of them where nothing is named. Whoever caused an event
 * knows of it already: `except` leaves him out.
 */
export function membersOf(
  db: Database,
  companyId: string,
  { mayDo = [], except }: { mayDo?: PermissionKey[]; except?: string } = {}
) {
  const members = db.all<{ user_id: string; permissions: string; more: string | null }>(
    `SELECT members.user_id, members.permissions, roles.permissions AS more
     FROM members JOIN users ON users.id = members.user_id LEFT JOIN roles ON roles.id = members.role_id
     WHERE members.company_id = :companyId AND users.disabled_at IS NULL`,
    { companyId }
  );
  return members
    .filter(({ permissions, more }) => holdsAny([...parse(permissions), ...parse(more)], mayDo))
    .map((member) => member.user_id)
    .filter((userId) => userId !== except);
}

/** Who can mend what somebody has set up: he himself, and without him those who manage the company. */
export const mendersOf = (db: Database, companyId: string, userId: string | null) =>
  userId && membersOf(db, companyId).includes(userId)
    ? [userId]
    : membersOf(db, companyId, { mayDo: ['settings-access'] });

const parse = (permissions: string | null) => JSON.parse(permissions ?? '[]') as PermissionKey[];
