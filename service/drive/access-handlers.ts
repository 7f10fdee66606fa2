import { v7 as newId } from 'uuid';
import { drivePermission, fullMask } from '#contract/drive.ts';
import {
  addDriveGrant,
  changeDriveGrant,
  getUserDriveAccess,
  listDriveGrants,
  removeDriveGrant,
  type FolderAccessEntry
} from '#contract/drive-access.ts';
import { personSql, type User } from '../core/access.ts';
import { folded } from '../core/conditions.ts';
import { during } from '../core/events.ts';
import { handle } from '../core/handle.ts';
import { forbidden, notFound, Refusal } from '../core/refusal.ts';
import { writeLog } from './log.ts';
import { findNode, nameFor, visitOf, type Found, type Visit } from './nodes.ts';
import { findPlace, Viewer } from './rights.ts';
import { listWorkspaces } from './workspaces.ts';

const { read, share } = drivePermission;

type GrantRow = {
  id: string;
  node_id: number;
  user_id: string | null;
  role_id: string | null;
  key_id: string | null;
  username: string;
  email: string | null;
  role_name: string | null;
  key_name: string | null;
  mask: number;
  with_children: number;
};
const grantsSql = `
  SELECT grants.*, ${personSql()} AS username, users.email, roles.name AS role_name, api_keys.name AS key_name
  FROM drive_grants grants LEFT JOIN users ON users.id = grants.user_id LEFT JOIN roles ON roles.id = grants.role_id
  LEFT JOIN api_keys ON api_keys.id = grants.key_id`;

const showGrant = (row: GrantRow, inheritedFrom = ''): FolderAccessEntry => ({
  id: inheritedFrom ? '' : row.id,
  user_id: row.user_id ?? '',
  username: row.username,
  email: row.email ?? '',
  role_id: row.role_id ?? '',
  role_name: row.role_name ?? '',
  key_id: row.key_id ?? '',
  key_name: row.key_name ?? '',
  allow_mask: row.mask,
  applies_to_children: Boolean(row.with_children),
  is_owner: false,
  inherited_from: inheritedFrom
});

/** Only an administrator or a holder of the right to share gives rights, and only in his own company. */
function findGranted(visit: Visit, id: string): Found {
  const node = findNode(visit, id, share);
  if (node.sharedRoot && !visit.viewer.isMember(node.workspace.company_id)) throw forbidden();
  return node;
}

type Member = { user_id: string; username: string; email: string; is_owner: number };

const listMembers = ({ db }: Visit, companyId: string) =>
  db.all<Member>(
    `SELECT users.id AS user_id, ${personSql()} AS username, email,
       coalesce(instr(members.permissions, '"*"') > 0, 0) OR coalesce(instr(roles.permissions, '"*"') > 0, 0) AS is_owner
     FROM members JOIN users ON users.id = members.user_id LEFT JOIN roles ON roles.id = members.role_id
     WHERE members.company_id = :companyId AND disabled_at IS NULL ORDER BY ${folded(personSql())}`,
    { companyId }
  );

handle(listDriveGrants, (call) => {
  const { db } = call;
  const visit = visitOf(call);
  const { path, workspace, mask } = findGranted(visit, call.params.nodeId);
  const members = listMembers(visit, workspace.company_id);
  const owners: FolderAccessEntry[] = members
    .filter((member) => member.is_owner)
    .map(({ user_id, username, email }) => ({
      id: '',
      user_id,
      username,
      email,
      role_id: '',
      role_name: '',
      key_id: '',
      key_name: '',
      allow_mask: fullMask,
      applies_to_children: true,
      is_owner: true,
      inherited_from: ''
    }));
  const grants = path.flatMap(({ id, name }, step) =>
    db
      .all<GrantRow>(
        `${grantsSql} WHERE grants.node_id = :id AND revoked_at IS NULL ${step ? 'AND with_children' : ''}`,
        { id }
      )
      .map((row) => showGrant(row, step ? name : ''))
  );
  const listed = [
    ...owners,
    ...grants.filter((grant) => !owners.some((owner) => owner.user_id === grant.user_id))
  ];
  const own = new Set(
    listed
      .filter((entry) => entry.id || entry.is_owner)
      .flatMap((entry) => [entry.user_id, entry.role_id, entry.key_id])
  );
  const roles = db.all<{ role_id: string; role_name: string }>(
    `SELECT id AS role_id, name AS role_name FROM roles
     WHERE company_id = :companyId AND instr(permissions, '"*"') = 0 ORDER BY name`,
    { companyId: workspace.company_id }
  );
  const keys = db.all<{ key_id: string; key_name: string }>(
    `SELECT id AS key_id, name AS key_name FROM api_keys
     WHERE company_id = :companyId AND revoked_at IS NULL AND instr(families, '"drive:') > 0 ORDER BY name`,
    { companyId: workspace.company_id }
  );
  return {
    grants: listed,
    candidates: members
      .filter((member) => !own.has(member.user_id) && member.user_id !== visit.viewer.userId)
      .map(({ user_id, username, email }) => ({ user_id, username, email })),
    roles: roles.filter((role) => !own.has(role.role_id)),
    keys: keys.filter((key) => !own.has(key.key_id)),
    grantable_mask: mask
  };
});

/** Nobody gives more than he has, and a right to change something without seeing it is none. */
function checkMask({ mask: own, childrenMask, row }: Found, mask: number, isDeep: boolean) {
  const held = isDeep && !row.is_file ? own & childrenMask : own;
  if (mask & ~held) throw new Refusal(403, 'MORE_THAN_HELD', 'You can only give rights that you have');
  if (!(mask & read)) throw new Refusal(400, 'READ_REQUIRED', 'Every access includes reading');
}

/** Whoever has a right by his role would keep it without that role. */
function refuseHimself({ viewer }: Visit, userId: string | null | undefined) {
  if (userId && userId === viewer.userId) throw forbidden();
}

handle(addDriveGrant, (call) => {
  const { db, body, now } = call;
  const visit = visitOf(call);
  const node = findGranted(visit, call.params.nodeId);
  const {
    user_id: userId,
    role_id: roleId,
    key_id: keyId,
    allow_mask: mask,
    applies_to_children: deep
  } = body;
  if ([userId, roleId, keyId].filter(Boolean).length !== 1) {
    throw new Refusal(400, 'HOLDER_REQUIRED', 'Rights go to one person, one role or one API key');
  }
  checkMask(node, mask, deep);
  refuseHimself(visit, userId);
  const holder = db.one(
    `SELECT 1 FROM members WHERE user_id = :userId AND company_id = :companyId
     UNION ALL SELECT 1 FROM roles WHERE id = :roleId AND company_id = :companyId
     UNION ALL SELECT 1 FROM api_keys WHERE id = :keyId AND company_id = :companyId AND revoked_at IS NULL`,
    { userId, roleId, keyId, companyId: node.workspace.company_id }
  );
  if (!holder) throw notFound('This member');
  const known = db.one(
    `SELECT 1 FROM drive_grants
     WHERE node_id = :nodeId AND (user_id = :userId OR role_id = :roleId OR key_id = :keyId)`,
    { nodeId: node.row.id, userId, roleId, keyId }
  );
  if (known) throw new Refusal(409, 'GRANT_EXISTS', 'There are rights already: change them');
  const id = newId();
  db.insert('drive_grants', {
    id,
    node_id: node.row.id,
    user_id: userId,
    role_id: roleId,
    key_id: keyId,
    mask,
    with_children: deep,
    created_at: now
  });
  return logGrant(visit, node, 'granted', findGrant(visit, node, id));
});

function findGrant({ db }: Visit, { row }: Found, id: string) {
  const grant = db.one<GrantRow>(`${grantsSql} WHERE grants.id = :id AND grants.node_id = :nodeId`, {
    id,
    nodeId: row.id
  });
  if (!grant) throw notFound('This access');
  return grant;
}

function logGrant(visit: Visit, node: Found, action: string, grant: GrantRow) {
  writeLog(visit, node, {
    action,
    category: 'access',
    isFile: Boolean(node.row.is_file),
    details: { holder: grant.username || (grant.role_name ?? grant.key_name), allow_mask: grant.mask }
  });
  return showGrant(grant);
}

handle(changeDriveGrant, (call) => {
  const visit = visitOf(call);
  const node = findGranted(visit, call.params.nodeId);
  const grant = findGrant(visit, node, call.params.grantId);
  const mask = call.body.allow_mask ?? grant.mask;
  const isDeep = call.body.applies_to_children ?? Boolean(grant.with_children);
  // Whoever holds less than the other can't take rights away from him either.
  checkMask(node, mask | grant.mask, isDeep);
  checkMask(node, mask, isDeep);
  if (mask & ~grant.mask || (isDeep && !grant.with_children)) refuseHimself(visit, grant.user_id);
  call.db.update('drive_grants', grant.id, { mask, with_children: isDeep });
  return logGrant(visit, node, 'access_changed', findGrant(visit, node, grant.id));
});

handle(removeDriveGrant, (call) => {
  const visit = visitOf(call);
  const node = findGranted(visit, call.params.nodeId);
  const grant = findGrant(visit, node, call.params.grantId);
  checkMask(node, grant.mask, false);
  call.db.run('DELETE FROM drive_grants WHERE id = :id', { id: grant.id });
  logGrant(visit, node, 'revoked', grant);
});

/** Should he come back one day, the company decides anew what he may see. */
during('member.removed', (db, { companyId, userId }) => {
  db.run(
    `DELETE FROM drive_grants WHERE user_id = :userId AND node_id IN
       (SELECT n.id FROM drive_nodes n JOIN drive_workspaces w ON w.id = n.workspace_id WHERE company_id = :companyId)`,
    { companyId, userId }
  );
});

const roleNames: Record<number, string> = { 1: 'viewer', 3: 'editor', 7: 'editor', 15: 'manager' };

handle(getUserDriveAccess, (call) => {
  const { db, company, params, now } = call;
  const user = db.one<User>(
    'SELECT id, username, email, first_name, last_name, type FROM users WHERE id = :userId',
    {
      userId: params.userId
    }
  );
  if (!user) throw notFound('This member');
  const member = new Viewer(db, { kind: 'person', user, sessionId: '' }, now);
  if (!member.isMember(company.id)) throw notFound('This member');

  const workspaces = listWorkspaces(db, company.id);
  const rows = db.all<GrantRow>(
    `${grantsSql} WHERE grants.user_id = :userId
       OR grants.role_id IN (SELECT role_id FROM members WHERE user_id = :userId AND company_id = :companyId)`,
    { userId: user.id, companyId: company.id }
  );
  const grants = rows.flatMap((grant) => {
    const place = findPlace(db, grant.node_id);
    if (!place || place.isTrashed || place.workspace.company_id !== company.id) return [];
    const { workspace } = place;
    return [
      {
        grant,
        isRoot: grant.node_id === workspace.root_id,
        workspace: { workspace_id: String(workspace.id), workspace_name: workspace.name }
      }
    ];
  });
  const isAdministrator = member.isAdministrator(company.id);
  const reached = new Set(grants.map(({ workspace }) => workspace.workspace_id));
  const single = Map.groupBy(
    grants.filter(({ isRoot }) => !isRoot),
    ({ grant }) => grant.node_id
  );
  const visit = visitOf(call);
  return {
    company_admin: isAdministrator,
    workspaces: workspaces
      .filter(({ id }) => isAdministrator || reached.has(String(id)))
      .map(({ id, name }) => ({ id: String(id), name })),
    memberships: grants
      .filter(({ grant, isRoot }) => grant.user_id && isRoot)
      .map(({ grant, workspace }) => ({
        ...workspace,
        role: roleNames[grant.mask] ?? 'member',
        allow_mask: grant.mask
      })),
    acls: [...single].map(([nodeId, held]) => ({
      ...held[0]!.workspace,
      node_id: String(nodeId),
      // Whoever manages people may have no business in closed drives.
      node_name: nameFor(visit, nodeId),
      is_dir: !db.one('SELECT 1 FROM drive_nodes WHERE id = :nodeId AND is_file = 1', { nodeId }),
      allow_mask: held.reduce((mask, { grant }) => mask | grant.mask, 0)
    })),
    role_acls: grants
      .filter(({ grant, isRoot }) => grant.role_id && isRoot)
      .map(({ grant, workspace }) => ({
        ...workspace,
        role_id: grant.role_id!,
        role_name: grant.role_name ?? '',
        allow_mask: grant.mask
      }))
  };
});
