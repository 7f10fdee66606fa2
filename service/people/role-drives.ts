import { changeRoleDrive, listRoleDrives } from '#contract/people.ts';
import { keepSecurityEvent } from '../account/security-events.ts';
import type { Database } from '../core/database.ts';
import { handle } from '../core/handle.ts';
import { notFound } from '../core/refusal.ts';
import { listWorkspaces, openDrive } from '../drive/workspaces.ts';
import { findRole } from './roles.ts';

handle(listRoleDrives, ({ db, company, params, now }) =>
  drivesOf(db, company.id, findRole(db, company, params.roleId, now).id)
);

handle(changeRoleDrive, (call) => {
  const { db, company, user, params, body, now } = call;
  const role = findRole(db, company, params.roleId, now);
  const drive = listWorkspaces(db, company.id).find(({ id }) => String(id) === params.workspaceId);
  if (!drive) throw notFound('This drive');
  openDrive(db, drive, { roleId: role.id, mask: body.allow_mask }, now);
  keepSecurityEvent(call, 'role_changed', {
    userId: user.id,
    companyId: company.id,
    subject: role.name,
    details: { drive: drive.name, allow_mask: body.allow_mask }
  });
  return drivesOf(db, company.id, role.id);
});

/** A role's rights on a drive are those on its root folder. */
const drivesOf = (db: Database, companyId: string, roleId: string) =>
  listWorkspaces(db, companyId).map(({ id, name, root_id: nodeId }) => ({
    workspace_id: String(id),
    workspace_name: name,
    allow_mask:
      db.one<{ mask: number }>(
        'SELECT mask FROM drive_grants WHERE role_id = :roleId AND node_id = :nodeId',
        {
          roleId,
          nodeId
        }
      )?.mask ?? 0
  }));
