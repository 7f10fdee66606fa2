import { v7 as newId } from 'uuid';
import type { PermissionKey } from '#contract/permissions.ts';
import type { Language } from '#contract/shapes.ts';
import type { Database } from '../core/database.ts';

type SystemRole = { key: string; name: Record<Language, string>; permissions: PermissionKey[] };

/** The roles that every company has from its first day; it can't change them. */
const systemRoles: SystemRole[] = [
  {
    key: 'administrator',
    name: { sr: 'Administrator', en: 'Administrator', de: 'Administrator', sl: 'Administrator' },
    permissions: ['*']
  },
  {
    key: 'accounting',
    name: { sr: 'Računovodstvo', en: 'Accounting', de: 'Buchhaltung', sl: 'Računovodstvo' },
    permissions: ['archive-document', 'ap-cases-read', 'ap-audit-export']
  },
  {
    key: 'approval',
    name: { sr: 'Odobravanje', en: 'Approval', de: 'Freigabe', sl: 'Odobravanje' },
    permissions: ['ap-cases-read', 'ap-approvals-decide']
  },
  {
    key: 'office',
    name: { sr: 'Kancelarija', en: 'Office', de: 'Büro', sl: 'Pisarna' },
    permissions: ['email-access', 'archive-document']
  }
];

export function addSystemRoles(db: Database, companyId: string, language: Language) {
  for (const { key, name, permissions } of systemRoles) {
    db.insert('roles', {
      id: newId(),
      company_id: companyId,
      key,
      name: name[language],
      is_system: true,
      permissions: JSON.stringify(permissions)
    });
  }
}

/** Makes somebody a member, in the system role that stands for these permissions where there is one. */
export function addMemberWith(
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
