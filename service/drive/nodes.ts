import { drivePermission, type DriveNode, type DriveWorkspace, type Party } from '#contract/drive.ts';
import { logoUrlOf } from '../company/logo.ts';
import { personSql, userIdOf, type Caller, type CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import type { CallContext } from '../core/handle.ts';
import { forbidden, notFound, Refusal } from '../core/refusal.ts';
import { sharedFolders } from './log.ts';
import { findPlace, isShared, placesIn, toNodeId, Viewer, type Rights } from './rights.ts';
import { findWorkspace, idsBeside, type Workspace } from './workspaces.ts';

const { read, write, delete: remove } = drivePermission;

export type NodeRow = {
  id: number;
  parent_id: number | null;
  workspace_id: number;
  is_file: number;
  name: string;
  sort_name: string;
  mime_type: string;
  size: number;
  content: number;
  revision: number;
  created_by: string | null;
  created_at: string;
  modified_at: string;
  updated_at: string;
  appearance_color: string | null;
  appearance_icon: string | null;
  document_id: string | null;
  share_id: string | null;
  origin_id: number | null;
  deleted_at: string | null;
  deleted_by: string | null;
  descendant_count: number;
  deleted_bytes: number;
};

/** Who calls, and what he may do: what most functions of the drive need. */
export type Visit = { db: Database; viewer: Viewer; now: string };
export type Found = Rights & { row: NodeRow };

export const visitOf = ({ db, caller, now }: { db: Database; caller: Caller; now: string }): Visit => ({
  db,
  now,
  viewer: new Viewer(db, caller, now)
});

export const readRow = (db: Database, id: number) =>
  db.one<NodeRow>('SELECT * FROM drive_nodes WHERE id = :id', { id })!;

/** Where something lies whose id a feature has kept. Names are for those who may see it: `findNode` knows them. */
export function whereIs(db: Database, id: number) {
  const place = findPlace(db, id);
  if (!place) return;
  const { workspace, path, isTrashed } = place;
  return { companyId: workspace.company_id, path: path.map((step) => step.id), isTrashed };
}

/** What something is called, for whoever may see it, and nothing for others. The top of a drive is called like the drive. */
export function nameFor({ viewer }: Visit, id: number) {
  const rights = viewer.rightsOn(id);
  if (!rights || !(rights.mask & read)) return '';
  const [step] = rights.path;
  return step!.parent_id === null ? rights.workspace.name : step!.name;
}

/** Whether the caller may read what a feature has noted of a file. Of one that is gone, administrators may. */
export const mayKnow = (visit: Visit, { companyId, nodeId }: { companyId: string; nodeId: number }) =>
  nameFor(visit, nodeId) !== '' || (!findPlace(visit.db, nodeId) && visit.viewer.isAdministrator(companyId));

/** A node that the caller may see, and on which he has the rights that he needs. */
export function findNode({ db, viewer }: Visit, id: string | number, needed: number = read): Found {
  const number = typeof id === 'number' ? id : toNodeId(id);
  const rights = number === undefined ? undefined : viewer.rightsOn(number);
  // Ids follow each other: strangers could count what others have.
  const isKnown = rights && (rights.mask > 0 || viewer.isMember(rights.workspace.company_id));
  if (!isKnown || rights.path[0]!.id === rights.workspace.trash_id) throw notFound('This file or folder');
  checkRights(rights, rights.mask, needed | read);
  return { ...rights, row: readRow(db, rights.path[0]!.id) };
}

/** The top, and a hundred below it. Whoever asks for something waits for each folder above it. */
const mostLevels = 101;

export function refuseTooDeep(levels: number) {
  if (levels > mostLevels)
    throw new Refusal(409, 'TOO_DEEP', 'No more than 100 folders can lie in one another');
}

/** A folder into which the caller may put something. A mounted folder stands for the one behind it. */
export function findTarget(visit: Visit, id: string | number, needed: number = write): Found {
  const folder = behindMount(visit, findNode(visit, id));
  if (folder.row.is_file) throw new Refusal(409, 'NOT_A_FOLDER', 'This is not a folder');
  if (folder.isTrashed) throw new Refusal(409, 'IN_TRASH', 'This folder lies in the trash');
  checkRights(folder, folder.childrenMask, needed);
  return folder;
}

export function behindMount(visit: Visit, node: Found): Found {
  if (!node.row.share_id) return node;
  const source = findShareSource(visit.db, node.row.share_id);
  if (!source) throw notFound('The shared folder');
  return findNode(visit, source.node_id);
}

export const findShareSource = (db: Database, shareId: string) =>
  db.one<{ node_id: number }>('SELECT node_id FROM drive_folder_shares WHERE id = :shareId', { shareId });

function checkRights({ workspace }: Rights, mask: number, needed: number) {
  if ((mask & needed) === needed) return;
  if (workspace.is_system && mask & read) refuseKept();
  throw forbidden();
}

export function refuseKept(): never {
  throw new Refusal(403, 'PROTECTED_DRIVE', 'The system keeps this drive: nobody changes it by hand');
}

/** From the highest folder that the caller may see, which is the one that was given to him, down to the node itself. */
export function wayTo({ db, viewer }: Visit, { path, sharedRoot }: Pick<Rights, 'path' | 'sharedRoot'>) {
  const hidden = path.findIndex(({ id }) => !((viewer.rightsOn(id)?.mask ?? 0) & read));
  const way = path.slice(0, hidden < 0 ? undefined : hidden).reverse();
  // What another company shares is called here as it stands in the own drive, where the name may have been taken.
  return way.map((step) =>
    step.id === sharedRoot?.nodeId ? { ...step, name: readRow(db, sharedRoot.mountId).name } : step
  );
}

/** The root folder, and what another company shares, are not there to be renamed, moved or deleted. */
export function refuseFixed({ row, workspace, sharedRoot }: Found) {
  if (row.id === workspace.root_id)
    throw new Refusal(409, 'ROOT_FOLDER', 'The root folder of a drive stays as it is');
  if (sharedRoot?.nodeId === row.id) {
    throw new Refusal(403, 'SHARED_FOLDER', 'Only the company that shares this folder can do this');
  }
}

export function refuseTrashed({ isTrashed }: Found) {
  if (isTrashed) throw new Refusal(409, 'IN_TRASH', 'Take it out of the trash first');
}

// ---- Records

type ShownRow = NodeRow & {
  created_by_name: string;
  deleted_by_name: string;
  accessed_at: string | null;
  is_starred: number;
  origin_name: string | null;
};

/** All that a list shows, of the rows that the rest of the statement chooses from `n`. */
export const shownSql = `
  SELECT n.*, ${personSql('creator')} AS created_by_name, ${personSql('deleter')} AS deleted_by_name,
    recent.at AS accessed_at, stars.node_id IS NOT NULL AS is_starred, origin.name AS origin_name
  FROM drive_nodes n
  LEFT JOIN users creator ON creator.id = n.created_by
  LEFT JOIN users deleter ON deleter.id = n.deleted_by
  LEFT JOIN drive_nodes origin ON origin.id = n.origin_id
  LEFT JOIN drive_recent recent ON recent.node_id = n.id AND recent.user_id = :userId
  LEFT JOIN drive_stars stars ON stars.node_id = n.id AND stars.user_id = :userId`;

export const workspaceReference = ({ id, name, is_system }: Workspace) => ({
  id: String(id),
  name,
  is_system: Boolean(is_system),
  is_synthetic: false
});

type Seen = Pick<Rights, 'workspace' | 'mask' | 'childrenMask' | 'sharedRoot'> & { isParentSeen: boolean };

function toRecord({ db, viewer }: Visit, row: ShownRow, seen: Seen): DriveNode {
  const { workspace, mask, childrenMask, sharedRoot } = seen;
  const share = row.share_id ?? sharedRoot?.shareId;
  const source = row.share_id ? findShareSource(db, row.share_id) : undefined;
  const sourceWorkspace = source && findWorkspace(db, readRow(db, source.node_id).workspace_id);
  const parties = share ? findParties(db, share) : undefined;
  return {
    id: String(row.id),
    name: row.name,
    node_type: row.is_file ? 'file' : 'folder',
    isDir: !row.is_file,
    mime_type: row.mime_type,
    size_bytes: row.size,
    modified: Math.floor(Date.parse(row.modified_at) / 1000),
    created_at: row.created_at,
    updated_at: row.updated_at,
    accessed_at: row.accessed_at,
    created_by_name: row.created_by_name,
    parent_id: seen.isParentSeen && row.parent_id ? String(row.parent_id) : null,
    workspace_id: String(workspace.id),
    workspace: workspaceReference(workspace),
    allow_mask: mask,
    // What is put onto another company's folder goes into that folder.
    children_mask: source ? (viewer.rightsOn(source.node_id)?.childrenMask ?? 0) : childrenMask,
    applies_to_children: (mask & ~childrenMask) === 0,
    is_external_read_only: sharedRoot !== undefined && (mask & (write | remove)) === 0,
    is_starred: Boolean(row.is_starred),
    appearance_color: row.appearance_color,
    appearance_icon: row.appearance_icon,
    document_id: row.document_id,
    content_revision: row.is_file ? String(row.content) : '',
    version_history_supported: Boolean(row.is_file),
    has_version_history: row.content > 1,
    deleted_at: row.deleted_at,
    deleted_by_name: row.deleted_by_name,
    original_parent_name: row.deleted_at ? (row.origin_name ?? '') : '',
    descendant_count: row.descendant_count,
    is_shared_mount: row.share_id !== null,
    mount_id: row.share_id ? String(row.id) : null,
    can_relocate_mount: row.share_id !== null && (mask & write) !== 0,
    source_node_id: source ? String(source.node_id) : null,
    source_workspace: sourceWorkspace ? workspaceReference(sourceWorkspace) : null,
    shared_by: parties?.sharedBy ?? null,
    source_company: parties?.company ?? null,
    is_shared_out: !sharedRoot && sharedFolders(db).has(row.id)
  };
}

type Parties = {
  user_id: string | null;
  user_name: string;
  email: string | null;
  company_id: string;
  company: string;
};

function findParties(db: Database, shareId: string): { sharedBy: Party; company: Party } {
  return db.remember(`drive share parties ${shareId}`, () => {
    const row = db.one<Parties>(
      `SELECT users.id AS user_id, ${personSql()} AS user_name, users.email,
         companies.id AS company_id, companies.name AS company
       FROM drive_folder_shares shares JOIN drive_nodes n ON n.id = shares.node_id
       JOIN drive_workspaces ON drive_workspaces.id = n.workspace_id
       JOIN companies ON companies.id = drive_workspaces.company_id
       LEFT JOIN users ON users.id = shares.shared_by WHERE shares.id = :shareId`,
      { shareId }
    )!;
    return {
      sharedBy: { id: row.user_id ?? '', name: row.user_name, email: row.email ?? '', logo_url: '' },
      company: { id: row.company_id, name: row.company, email: '', logo_url: logoUrlOf(db, row.company_id) }
    };
  });
}

/** The whole record of one node, as it is now. */
export function showNode(visit: Visit, id: number): DriveNode {
  const [node] = showNodes(visit, [id]);
  if (!node) throw notFound('This file or folder');
  return node;
}

type Naming = Pick<CallContext, 'actedFor'> & { caller: Caller; company: CompanyAccess };

/** For what a call brings into a folder: the log would find only the folder's name. */
export function answerNamed({ caller, company, actedFor }: Naming, node: DriveNode) {
  actedFor(userIdOf(caller), company.id, node.name, Number(node.id));
  return { node };
}

/** Those of the nodes that the caller may see, in the order of the ids. */
export function showNodes(visit: Visit, ids: number[], keep: (rights: Rights) => boolean = () => true) {
  const { db, viewer } = visit;
  const rows = db.all<ShownRow>(`${shownSql} WHERE n.id IN (SELECT value FROM json_each(:ids))`, {
    ids: JSON.stringify(ids),
    userId: viewer.userId
  });
  const rowOf = new Map(rows.map((row) => [row.id, row]));
  const placeOf = placesIn(db);
  const seenParents = new Map<number, boolean>();
  const isParentSeen = ({ workspace }: Rights, { parent_id: id }: NodeRow) => {
    if (id === null || id === workspace.trash_id) return false;
    if (!seenParents.has(id)) seenParents.set(id, ((viewer.rightsOn(id)?.mask ?? 0) & read) !== 0);
    return seenParents.get(id)!;
  };
  return ids.flatMap((id) => {
    const row = rowOf.get(id);
    const place = row && placeOf(row);
    const rights = place && viewer.rightsAt(place);
    if (!rights || !(rights.mask & read) || !keep(rights)) return [];
    return [toRecord(visit, row, { ...rights, isParentSeen: isParentSeen(rights, row) })];
  });
}

// ---- Lists

export type Page = { folders_only?: boolean; limit?: number; after?: string };

export function listChildren(visit: Visit, folder: Rights, page: Page = {}): DriveNode[] {
  const { db, viewer } = visit;
  const parentId = folder.path[0]!.id;
  const { workspace, childrenMask: inherited, sharedRoot } = folder;
  const last = page.after
    ? db.one<NodeRow>('SELECT * FROM drive_nodes WHERE id = :id', { id: toNodeId(page.after) })
    : undefined;
  const grants = viewer.isAdministrator(workspace.company_id)
    ? new Map()
    : viewer.grantsIn(workspace.company_id);
  // Without a right on the whole folder, only what was given one by one.
  const single = inherited & read ? undefined : [...grants.keys()];
  const rows = db.all<ShownRow>(
    `${shownSql}
     WHERE n.parent_id = :parentId ${page.folders_only ? 'AND n.is_file = 0' : ''}
       ${sharedRoot ? 'AND n.share_id IS NULL' : 'AND n.id NOT IN (SELECT value FROM json_each(:deserted))'}
       ${last ? 'AND (n.is_file, n.sort_name, n.id) > (:lastIsFile, :lastName, :lastId)' : ''}
       ${single ? 'AND n.id IN (SELECT value FROM json_each(:single))' : ''}
     ORDER BY n.is_file, n.sort_name, n.id LIMIT :limit`,
    {
      parentId,
      userId: viewer.userId,
      limit: page.limit ?? -1,
      ...(last && { lastIsFile: last.is_file, lastName: last.sort_name, lastId: last.id }),
      ...(!sharedRoot && { deserted: JSON.stringify(listDeserted(db, workspace.company_id)) }),
      ...(single && { single: JSON.stringify(single) })
    }
  );
  const protection = workspace.is_system ? read : -1;
  const canSeeFolder = (folder.mask & read) !== 0;
  return rows.flatMap((row) => {
    const own = grants.get(row.id) ?? { self: 0, inside: 0 };
    const mask = (inherited | own.self) & protection;
    if (!(mask & read)) return [];
    const childrenMask = (inherited | own.inside) & protection;
    return [toRecord(visit, row, { workspace, sharedRoot, mask, childrenMask, isParentSeen: canSeeFolder })];
  });
}

/** Places of other companies' folders that are shared no more. They are seen again when the folder comes back. */
const listDeserted = (db: Database, companyId: string) =>
  db.remember(`drive deserted ${companyId}`, () =>
    db
      .all<{ id: number; node_id: number }>(
        `SELECT mounts.id, shares.node_id FROM drive_folder_shares shares
         JOIN drive_nodes mounts ON mounts.share_id = shares.id WHERE shares.company_id = :companyId`,
        { companyId }
      )
      .filter((mount) => {
        const source = findPlace(db, mount.node_id);
        return !source || !isShared(db, source);
      })
      .map(({ id }) => id)
  );

/** Whoever may not see all that lies in the root folder finds there the highest of what was given to him. */
export function listRoot(visit: Visit, workspace: Workspace, page: Page = {}): DriveNode[] {
  const root = visit.viewer.rightsOn(workspace.root_id)!;
  if (root.childrenMask & read) return listChildren(visit, root, page);
  const deserted = listDeserted(visit.db, workspace.company_id);
  const highest = listHighest(visit.viewer, workspace).filter((id) => !deserted.includes(id));
  const nodes = showNodes(visit, highest, ({ isTrashed }) => !isTrashed)
    .filter((node) => node.isDir || !page.folders_only)
    .toSorted((one, other) => Number(other.isDir) - Number(one.isDir));
  const start = nodes.findIndex((node) => node.id === page.after) + 1;
  return nodes.slice(start, page.limit && start + page.limit);
}

/** The nodes of a drive that were given to the caller and don't lie in a folder that he may see anyway. */
function listHighest(viewer: Viewer, workspace: Workspace) {
  const { first, last } = idsBeside(workspace.id);
  return [...viewer.grantsIn(workspace.company_id).keys()].filter((id) => {
    if (id < first || id > last || id === workspace.root_id) return false;
    const rights = viewer.rightsOn(id);
    if (rights?.workspace.id !== workspace.id || !(rights.mask & read)) return false;
    const parent = rights.path[1] && viewer.rightsOn(rights.path[1].id);
    return !parent || !(parent.childrenMask & read);
  });
}

/** Drives in which the caller may see anything at all. */
export function isVisible(viewer: Viewer, workspace: Workspace) {
  const root = viewer.rightsOn(workspace.root_id);
  return Boolean(root && root.mask & read) || listHighest(viewer, workspace).length > 0;
}

export function showWorkspace({ viewer }: Visit, workspace: Workspace): DriveWorkspace {
  return {
    ...workspaceReference(workspace),
    appearance_color: workspace.appearance_color,
    appearance_icon: workspace.appearance_icon,
    provider: workspace.provider,
    root_node_id: String(workspace.root_id),
    allow_mask: viewer.rightsOn(workspace.root_id)?.mask ?? 0,
    sync_status: workspace.sync_status,
    sync_error: workspace.sync_error,
    last_synced_at: workspace.last_synced_at,
    oauth_connection_id: workspace.oauth_connection_id
  };
}
