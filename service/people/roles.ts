import { v7 as newId } from 'uuid';
import {
  changeRole,
  createRole,
  deleteRole,
  listPermissions,
  listRoles,
  type CompanyRole
} from '#contract/people.ts';
import type { Body } from '#contract/endpoint.ts';
import { permissionKeys, type PermissionKey } from '#contract/permissions.ts';
import { forgetInvitedRole } from '../account/invitations.ts';
import { keepSecurityEvent } from '../account/security-events.ts';
import type { CompanyAccess, User } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { handle } from '../core/handle.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { keepingAdministrator, mayGrant, mayGrantRole, refuseUngrantable, tooMuch } from './rights.ts';

type Row = {
  id: string;
  name: string;
  is_system: number;
  permissions: string;
  user_count: number;
  key_count: number;
  version: number;
};

/** What a company's roles are changed by: its own people, or an operator who helps it. */
export type Managing = Parameters<typeof keepSecurityEvent>[0] & { company: CompanyAccess; user: User };

export type Asking = Pick<Managing, 'db' | 'company' | 'user' | 'now'>;

export const showRoles = (call: Asking) => ({
  roles: readRoles(call),
  custom_roles_enabled: true,
  custom_roles_read_only: false
});
export const showPermissions = ({ company }: Pick<Managing, 'company'>) => ({
  permissions: [...permissionKeys],
  grantable: permissionKeys.filter((key) => mayGrant(company, [key]))
});

handle(listRoles, showRoles);
handle(listPermissions, showPermissions);

handle(createRole, (call) => addRole(call, call.body));

/** `key` names what it was made from, so that it is found again under another name. */
export function addRole(
  call: Managing,
  { name: wanted, permissions, key }: { name: string; permissions: PermissionKey[]; key?: string }
) {
  const { db, company, user } = call;
  refuseUngrantable(company, permissions);
  const name = freeName(db, company.id, wanted);
  const id = newId();
  db.insert('roles', {
    id,
    company_id: company.id,
    name,
    permissions: listed(permissions),
    key: key ?? null
  });
  keepSecurityEvent(call, 'role_created', {
    userId: user.id,
    companyId: company.id,
    subject: name,
    details: { permissions }
  });
  return findRole(call, id);
}

handle(changeRole, (call) => editRole(call, call.params.roleId, call.body));

export function editRole(call: Managing, roleId: string, body: Body<typeof changeRole>) {
  const { db, company, user } = call;
  const role = findOwnRole(call, roleId);
  refuseUngrantable(company, body.permissions);
  const name = freeName(db, company.id, body.name, role.id);
  keepingAdministrator(db, company.id, () =>
    db.updateVersion('roles', role.id, body.version, { name, permissions: listed(body.permissions) })
  );
  keepSecurityEvent(call, 'role_changed', {
    userId: user.id,
    companyId: company.id,
    subject: name,
    details: { before: role.permissions, permissions: body.permissions }
  });
  return findRole(call, role.id);
}

handle(deleteRole, (call) => dropRole(call, call.params.roleId));

export function dropRole(call: Managing, roleId: string) {
  const { db, company, user } = call;
  const role = findOwnRole(call, roleId);
  if (role.user_count + role.key_count > 0)
    throw new Refusal(409, 'ROLE_IN_USE', 'Give its members and API keys another role first');
  forgetInvitedRole(db, role.id);
  db.run('DELETE FROM roles WHERE id = :id', { id: role.id });
  keepSecurityEvent(call, 'role_deleted', { userId: user.id, companyId: company.id, subject: role.name });
}

function readRoles(call: Asking, id?: string): CompanyRole[] {
  const { db, company, now } = call;
  const rows = db.all<Row>(
    `SELECT id, name, is_system, permissions, version,
       (SELECT COUNT(*) FROM members WHERE role_id = roles.id) +
       (SELECT COUNT(*) FROM invitations
        WHERE role_id = roles.id AND accepted_at IS NULL AND withdrawn_at IS NULL AND expires_at > :now) AS user_count,
       (SELECT COUNT(*) FROM api_keys WHERE company_id = roles.company_id AND revoked_at IS NULL
        AND roles.id IN (SELECT value FROM json_each(role_ids))) AS key_count
     FROM roles WHERE company_id = :companyId AND (:id IS NULL OR id = :id) ORDER BY is_system DESC, id`,
    { companyId: company.id, now, id }
  );
  return rows.map((row) => {
    const permissions = JSON.parse(row.permissions) as PermissionKey[];
    return {
      ...row,
      is_system: Boolean(row.is_system),
      permissions,
      grantable: mayGrantRole(call, { id: row.id, permissions })
    };
  });
}

export function findRole(call: Asking, id: string) {
  const [role] = readRoles(call, id);
  if (!role) throw notFound('This role');
  return role;
}

/** A role that the caller gives to somebody, or takes an offer of it back. */
export function findGrantable(call: Asking, id: string) {
  const role = findRole(call, id);
  if (!role.grantable) throw tooMuch();
  return role;
}

function findOwnRole(call: Asking, id: string) {
  const role = findGrantable(call, id);
  if (role.is_system) throw new Refusal(409, 'ROLE_FIXED', 'Every company has this role as it is');
  return role;
}

function freeName(db: Database, companyId: string, typed: string, ownId = '') {
  const name = typed.trim();
  const names = db.all<{ name: string }>(
    'SELECT name FROM roles WHERE company_id = :companyId AND id <> :ownId',
    { companyId, ownId }
  );
  if (names.some((known) => known.name.toLowerCase() === name.toLowerCase())) {
    throw new Refusal(409, 'ROLE_NAME_TAKEN', `There is a role "${name}" already`, {
      details: { field: 'name' }
    });
  }
  return name;
}

const listed = (permissions: PermissionKey[]) => JSON.stringify([...new Set(permissions)]);
