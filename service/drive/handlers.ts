import {
  changeNodeAppearance,
  changeWorkspaceAppearance,
  createDriveFolder,
  createDriveWorkspace,
  deleteDriveNode,
  drivePermission,
  getDriveBreadcrumb,
  getDriveNode,
  getDriveWorkspace,
  listDriveChildren,
  listDriveFavorites,
  listDriveRoot,
  listDriveTrash,
  listDriveWorkspaces,
  listRecentNodes,
  listSharedNodes,
  noteDriveAccess,
  renameDriveNode,
  restoreDriveNode,
  type DriveNode
} from '#contract/drive.ts';
import { during } from '../core/events.ts';
import { companyOf, handle, type Call } from '../core/handle.ts';
import { forbidden, notFound, Refusal } from '../core/refusal.ts';
import { refuseConflict } from './conflicts.ts';
import { writeLog } from './log.ts';
import {
  answerNamed,
  behindMount,
  findNode,
  findTarget,
  isVisible,
  listChildren,
  listRoot,
  refuseFixed,
  refuseTrashed,
  showNode,
  showNodes,
  showWorkspace,
  visitOf,
  wayTo
} from './nodes.ts';
import { companyThrough, toNodeId } from './rights.ts';
import './access-handlers.ts';
import './batch-handlers.ts';
import './context-handlers.ts';
import './denials.ts';
import './file-handlers.ts';
import './google.ts';
import './history-handlers.ts';
import './ping-handlers.ts';
import './previews.ts';
import './search.ts';
import './tables.ts';
import { findNamesake, insertNode, placeOf, readName, renameNode, restoreNode, trashNode } from './tree.ts';
import { addCompanyDrive, addWorkspace, findWorkspace, listWorkspaces } from './workspaces.ts';

const { write } = drivePermission;

for (const name of [
  'nodeId',
  'workspaceId',
  'mountId',
  'new_parent_id',
  'node_id',
  'workspace_id',
  'parent_node_id'
])
  companyOf(name, companyThrough);

during('company.created', (db, { company_id, language }) => {
  addCompanyDrive(db, company_id, language, new Date().toISOString());
});

// ---- Drives

function findOwnWorkspace({ db, company }: Pick<Call, 'db'> & { company: { id: string } }, id: string) {
  const number = toNodeId(id);
  const workspace = number === undefined ? undefined : findWorkspace(db, number);
  if (!workspace || workspace.deleted_at || workspace.company_id !== company.id) throw notFound('This drive');
  return workspace;
}

/** A drive of the company in which the caller may see something. */
function findVisibleWorkspace(call: Parameters<typeof visitOf>[0] & { company: { id: string } }, id: string) {
  const workspace = findOwnWorkspace(call, id);
  if (!isVisible(visitOf(call).viewer, workspace)) throw forbidden();
  return workspace;
}

handle(listDriveWorkspaces, (call) => {
  const visit = visitOf(call);
  return listWorkspaces(call.db, call.company.id)
    .filter((workspace) => isVisible(visit.viewer, workspace))
    .map((workspace) => showWorkspace(visit, workspace));
});

handle(getDriveWorkspace, (call) =>
  showWorkspace(visitOf(call), findVisibleWorkspace(call, call.params.workspaceId))
);

handle(listDriveRoot, (call) =>
  listRoot(visitOf(call), findVisibleWorkspace(call, call.params.workspaceId), call.query)
);

handle(createDriveWorkspace, (call) => {
  const { db, company, body, now } = call;
  const { provider = 'local', oauth_connection_id: connection, google_drive_root_id: folder } = body;
  if (provider === 'google_drive' && !(connection && folder)) {
    throw new Refusal(400, 'GOOGLE_FOLDER_REQUIRED', 'Choose a Google account and a folder first');
  }
  const { id } = addWorkspace(
    db,
    {
      companyId: company.id,
      name: readName(body.name),
      provider,
      ...(provider === 'google_drive' && { oauth_connection_id: connection, google_root_id: folder })
    },
    now
  );
  const workspace = findWorkspace(db, id)!;
  const visit = visitOf(call);
  writeLog(visit, visit.viewer.rightsOn(workspace.root_id)!, { action: 'drive_created', category: 'drive' });
  return { workspace: showWorkspace(visit, workspace) };
});

handle(changeWorkspaceAppearance, (call) => {
  const { db, body } = call;
  const workspace = findVisibleWorkspace(call, call.params.workspaceId);
  findNode(visitOf(call), workspace.root_id, write);
  db.run('UPDATE drive_workspaces SET appearance_color = :color, appearance_icon = :icon WHERE id = :id', {
    id: workspace.id,
    ...body
  });
  return { workspace: showWorkspace(visitOf(call), findWorkspace(db, workspace.id)!) };
});

// ---- Lists

handle(listDriveChildren, (call) => {
  const visit = visitOf(call);
  const folder = behindMount(visit, findNode(visit, call.params.nodeId));
  if (folder.row.is_file) throw new Refusal(409, 'NOT_A_FOLDER', 'This is not a folder');
  refuseTrashed(folder);
  return listChildren(visit, folder, call.query);
});

handle(getDriveBreadcrumb, (call) => {
  const visit = visitOf(call);
  return wayTo(visit, findNode(visit, call.params.nodeId)).map(({ id, name }) => ({ id: String(id), name }));
});

/** Those of the ids that belong to the company, and to the one drive where only that is asked for. */
const showOwn = (
  call: Parameters<typeof visitOf>[0] & { company: { id: string } },
  ids: number[],
  workspaceId?: string
) =>
  showNodes(visitOf(call), ids, ({ workspace, isTrashed, sharedRoot }) => {
    const isOurs = workspace.company_id === call.company.id || sharedRoot?.companyId === call.company.id;
    return !isTrashed && isOurs && (!workspaceId || String(workspace.id) === workspaceId);
  });

handle(listDriveFavorites, (call) => {
  const stars = call.db.all<{ node_id: number }>(
    'SELECT node_id FROM drive_stars WHERE user_id = :userId ORDER BY node_id LIMIT 1000',
    { userId: call.user.id }
  );
  return showOwn(
    call,
    stars.map((star) => star.node_id),
    call.query.workspace_id
  );
});

handle(listRecentNodes, (call) => {
  const { db, user, query } = call;
  // Some of them belong to the user's other companies, or are gone.
  const recent = db.all<{ node_id: number }>(
    'SELECT node_id FROM drive_recent WHERE user_id = :userId ORDER BY at DESC LIMIT 400',
    { userId: user.id }
  );
  return showOwn(
    call,
    recent.map((entry) => entry.node_id)
  ).slice(0, query.limit ?? 50);
});

handle(listDriveTrash, (call) => {
  const visit = visitOf(call);
  const workspaces = call.query.workspace_id
    ? [findVisibleWorkspace(call, call.query.workspace_id)]
    : listWorkspaces(call.db, call.company.id);
  const deleted = call.db
    .all<{ id: number }>(
      `SELECT id FROM drive_nodes WHERE parent_id IN (SELECT value FROM json_each(:trash)) AND deleted_at IS NOT NULL
       ORDER BY deleted_at DESC, id DESC`,
      { trash: JSON.stringify(workspaces.map((workspace) => workspace.trash_id)) }
    )
    .map((node) => node.id);
  const { limit = deleted.length, after } = call.query;
  const nodes: DriveNode[] = [];
  // What the caller may not see leaves no gap: a page that isn't full is the last one.
  for (
    let at = deleted.indexOf(Number(after)) + 1;
    at < deleted.length && nodes.length < limit;
    at += limit
  ) {
    nodes.push(...showNodes(visit, deleted.slice(at, at + limit)));
  }
  return nodes.slice(0, limit);
});

handle(listSharedNodes, (call) => {
  const { page = 1, limit = 100 } = call.query;
  const visit = visitOf(call);
  const ids = [...visit.viewer.sharedRoots()]
    .filter(([, root]) => root.companyId === call.company.id)
    .map(([id]) => id);
  const nodes = showNodes(visit, ids, ({ isTrashed }) => !isTrashed);
  return {
    nodes: nodes.slice((page - 1) * limit, page * limit),
    total: nodes.length,
    has_more: nodes.length > page * limit
  };
});

// ---- One node

handle(getDriveNode, (call) => {
  const visit = visitOf(call);
  return { node: showNode(visit, findNode(visit, call.params.nodeId).row.id) };
});

handle(createDriveFolder, (call) => {
  const { db, params, body } = call;
  const visit = visitOf(call);
  const folder = findTarget(visit, params.nodeId);
  if (body.workspace_id && body.workspace_id !== String(folder.workspace.id)) {
    throw new Refusal(409, 'WRONG_DRIVE', 'This folder lies in another drive');
  }
  const name = readName(body.name);
  const namesake = findNamesake(db, folder.row.id, name);
  if (namesake) refuseConflict(visit, folder, name, namesake, ['cancel', 'keep_both']);
  const id = insertNode(visit, placeOf(folder), { name });
  writeLog(visit, visit.viewer.rightsOn(id)!, { action: 'created' });
  return answerNamed(call, showNode(visit, id));
});

handle(renameDriveNode, (call) => {
  const visit = visitOf(call);
  const node = findNode(visit, call.params.nodeId, write);
  const name = readName(call.body.name);
  const { seen_name: seen = node.row.name } = call.body;
  if (![seen, name].includes(node.row.name)) {
    const details = { name: node.row.name };
    throw new Refusal(409, 'RENAMED', 'Somebody else has given it another name meanwhile', { details });
  }
  const namesake = node.row.parent_id && findNamesake(call.db, node.row.parent_id, name, node.row.id);
  if (namesake) refuseConflict(visit, node, name, namesake, ['cancel', 'keep_both']);
  renameNode(visit, node, name);
  return { node: showNode(visit, node.row.id) };
});

handle(deleteDriveNode, (call) => trashNode(visitOf(call), call.params.nodeId));

handle(restoreDriveNode, (call) => {
  const visit = visitOf(call);
  return { node: showNode(visit, restoreNode(visit, call.params.nodeId).id) };
});

handle(changeNodeAppearance, (call) => {
  const visit = visitOf(call);
  const node = findNode(visit, call.params.nodeId, write);
  refuseFixed(node);
  refuseTrashed(node);
  call.db.update('drive_nodes', String(node.row.id), {
    appearance_color: call.body.color,
    appearance_icon: call.body.icon,
    updated_at: call.now
  });
  return { node: showNode(visit, node.row.id) };
});

handle(noteDriveAccess, (call) => {
  const { row } = findNode(visitOf(call), call.params.nodeId);
  call.db.run(
    `INSERT INTO drive_recent (node_id, user_id, at) VALUES (:nodeId, :userId, :now)
     ON CONFLICT (node_id, user_id) DO UPDATE SET at = :now`,
    { nodeId: row.id, userId: call.user.id, now: call.now }
  );
});
