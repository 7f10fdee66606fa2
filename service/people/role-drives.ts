import type { Body } from '#contract/endpoint.ts';
import { changeRoleDrive, listRoleDrives } from '#contract/people.ts';
import { keepSecurityEvent } from '../account/security-events.ts';
import type { Database } from '../core/database.ts';
import { handle } from '../core/handle.ts';
import { notFound, versionConflict } from '../core/refusal.ts';
import { listWorkspaces, openDrive } from '../drive/workspaces.ts';
import { findRole, type Managing } from './roles.ts';

handle(listRoleDrives, (call) => drivesOf(call.db, call.company.id, findRole(call, call.params.roleId).id));

handle(changeRoleDrive, (call) => openDriveFor(call, { ...call.params, ...call.body }));

export function openDriveFor(
  call: Managing,
  {
    roleId,
    workspaceId,
    allow_mask: mask,
    known_mask: known
  }: Body<typeof changeRoleDrive> & { roleId: string; workspaceId: string }
) {
  const { db, company, user, now } = call;
  const role = findRole(call, roleId);
  const drive = listWorkspaces(db, company.id).find(({ id }) => String(id) === workspaceId);
  if (!drive) throw notFound('This drive');
  if (known !== undefined && known !== maskOn(db, role.id, drive.root_id)) throw versionConflict();
  openDrive(db, drive, { roleId: role.id, mask }, now);
  keepSecurityEvent(call, 'role_changed', {
    userId: user.id,
    companyId: company.id,
    subject: role.name,
    details: { drive: drive.name, allow_mask: mask }
  });
  return drivesOf(db, company.id, role.id);
}

/** A role's rights on a drive are those on its root folder. */
export const drivesOf = (db: Database, companyId: string, roleId: string) =>
  listWorkspaces(db, companyId).map(({ id, name, root_id: nodeId }) => ({
    workspace_id: String(id),
    workspace_name: name,
    allow_mask: maskOn(db, roleId, nodeId)
  }));

const maskOn = (db: Database, roleId: string, nodeId: number) =>
  db.one<{ mask: number }>('SELECT mask FROM drive_grants WHERE role_id = :roleId AND node_id = :nodeId', {
    roleId,
    nodeId
  })?.mask ?? 0;
