import { v7 as newId } from 'uuid';
import type { PermissionKey } from '#contract/permissions.ts';
import type { Region } from '#contract/shapes.ts';
import type { Database } from '../core/database.ts';

type SystemRole = { key: string; name: Record<Region, string>; permissions: PermissionKey[] };

/** The roles that every company has from its first day; it can't change them. */
const systemRoles: SystemRole[] = [
  { key: 'administrator', name: { rs: 'Administrator', eu: 'Administrator' }, permissions: ['*'] },
  {
    key: 'accounting',
    name: { rs: 'Računovodstvo', eu: 'Accounting' },
    permissions: ['archive-document', 'ap-cases-read', 'ap-audit-export']
  },
  {
    key: 'approval',
    name: { rs: 'Odobravanje', eu: 'Approval' },
    permissions: ['ap-cases-read', 'ap-approvals-decide']
  },
  {
    key: 'office',
    name: { rs: 'Kancelarija', eu: 'Office' },
    permissions: ['email-access', 'archive-document']
  }
];

export function addSystemRoles(db: Database, companyId: string, region: Region) {
  for (const { key, name, permissions } of systemRoles) {
    db.insert('roles', {
      id: newId(),
      company_id: companyId,
      key,
      name: name[region],
      is_system: true,
      permissions: JSON.stringify(permissions)
    });
  }
}

/** Makes somebody a member, in the system role that stands for these permissions where there is one. */
export function addMember(
  db: Database,
  companyId: string,
  userId: string,
  permissions: PermissionKey[],
  now: string
) {
  const role = db.one<{ id: string }>(
    'SELECT id FROM roles WHERE company_id = :companyId AND is_system AND permissions = :permissions',
    { companyId, permissions: JSON.stringify(permissions) }
  );
  db.insert('members', {
    id: newId(),
    company_id: companyId,
    user_id: userId,
    role_id: role?.id,
    permissions: JSON.stringify(role ? [] : permissions),
    created_at: now
  });
}
