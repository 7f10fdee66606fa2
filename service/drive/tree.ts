import { drivePermission } from '#contract/drive.ts';
import { cleanName, findFreeName, isFileName, isSameName, nameSortKey } from '#domain/drive-names.ts';
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { startJob } from '../core/jobs.ts';
import { forbidden, Refusal } from '../core/refusal.ts';
import { storageOf } from '../workspace/storage.ts';
import { eventOf, filesAt, foldersSql } from './events.ts';
import { writeLog } from './log.ts';
import { mimeTypeOf } from './mime-types.ts';
import {
  behindMount,
  findNode,
  findTarget,
  readRow,
  refuseFixed,
  refuseTooDeep,
  refuseTrashed,
  type Found,
  type NodeRow,
  type Visit
} from './nodes.ts';
import { findPlace } from './rights.ts';
import { readLater } from './texts.ts';
import { indexNode } from './words.ts';
import { nextId } from './workspaces.ts';

const { read, write, delete: remove } = drivePermission;

const countInside = (db: Database, id: number) =>
  db.one<{ count: number }>(
    `${foldersSql} SELECT count(*) AS count FROM folders JOIN drive_nodes n ON n.parent_id = folders.id`,
    { id }
  )!.count;

/** How many nodes lie in a folder, and the room that it takes with all versions of its files. */
const measureInside = (db: Database, id: number) =>
  db.one<{ count: number; bytes: number }>(
    `${foldersSql} SELECT count(DISTINCT n.id) AS count, coalesce(sum(versions.size), 0) AS bytes
     FROM folders JOIN drive_nodes n ON n.parent_id = folders.id
     LEFT JOIN drive_versions versions ON versions.node_id = n.id`,
    { id }
  )!;

const measureFile = (db: Database, id: number) => ({
  count: 0,
  ...db.one<{ bytes: number }>(
    'SELECT coalesce(sum(size), 0) AS bytes FROM drive_versions WHERE node_id = :id',
    { id }
  )!
});

const sizeInside = (db: Database, id: number) =>
  db.one<{ size: number }>(
    `${foldersSql} SELECT coalesce(sum(n.size), 0) AS size FROM folders JOIN drive_nodes n ON n.parent_id = folders.id`,
    { id }
  )!.size;

/** A folder and all those in which it lies. */
const levelsAbove = (db: Database, id: number) => findPlace(db, id)?.path.length ?? 0;

/** How many folders lie in one another, with the one at the top. */
const levelsBelow = (db: Database, id: number) =>
  db.one<{ levels: number }>(
    `WITH RECURSIVE folders (id, level) AS (
       SELECT :id, 1 UNION ALL
       SELECT n.id, level + 1 FROM folders JOIN drive_nodes n ON n.parent_id = folders.id AND n.is_file = 0
     ) SELECT max(level) AS levels FROM folders`,
    { id }
  )!.levels;

// ---- Names

export function readName(name: string) {
  const clean = cleanName(name);
  if (!isFileName(clean)) {
    throw new Refusal(400, 'INVALID_NAME', 'A name has 1 to 255 letters, without "/", "\\" and line breaks');
  }
  return clean;
}

/** The other node of a folder that has this name. */
export function findNamesake(db: Database, parentId: number, name: string, except?: number) {
  return db
    .all<NodeRow>(
      `SELECT * FROM drive_nodes
       WHERE parent_id = :parentId AND is_file IN (0, 1) AND sort_name = :sortName AND id IS NOT :except`,
      { parentId, sortName: nameSortKey(name), except }
    )
    .find((node) => isSameName(node.name, name));
}

export const freeNameIn = (db: Database, parentId: number, name: string, except?: number) =>
  findNamesake(db, parentId, name, except)
    ? findFreeName(name, (other) => findNamesake(db, parentId, other, except) !== undefined)
    : name;

// ---- Making

export function refuseFull(db: Database, companyId: string, size: number) {
  const { used_bytes: used, limit_bytes: limit } = storageOf(db, companyId);
  if (used + size > limit) throw new Refusal(507, 'STORAGE_FULL', 'The company has no more room for files');
}

type NewNode = { name: string } & Partial<
  Pick<NodeRow, 'mime_type' | 'appearance_color' | 'appearance_icon' | 'share_id'>
>;
export type Content = { hash: string; size: number };

export function insertNode(
  visit: Visit,
  folder: { row: NodeRow; companyId: string },
  node: NewNode,
  file?: Content
) {
  const { db, now, viewer } = visit;
  if (!file) refuseTooDeep(levelsAbove(db, folder.row.id) + 1);
  const id = nextId(db, folder.companyId);
  db.insert('drive_nodes', {
    id,
    parent_id: folder.row.id,
    workspace_id: folder.row.workspace_id,
    is_file: file !== undefined,
    sort_name: nameSortKey(node.name),
    created_by: viewer.userId,
    created_at: now,
    modified_at: now,
    updated_at: now,
    ...node
  });
  indexNode(db, id);
  if (file) addVersion(visit, readRow(db, id), file);
  return id;
}

/** An archived file leads to its document. */
export function noteDocument(db: Database, nodeId: number, documentId: string) {
  db.run('UPDATE drive_nodes SET document_id = :documentId WHERE id = :nodeId', { nodeId, documentId });
}

/** What somebody brings into the drive. A taken name gives way to a free one. */
export function uploadInto(
  visit: Visit,
  folder: Found,
  { name, type }: { name: string; type: string },
  file: Content,
  details: Record<string, unknown> = { size: file.size }
) {
  const { db, viewer } = visit;
  refuseFull(db, folder.workspace.company_id, file.size);
  const id = insertNode(
    visit,
    placeOf(folder),
    { name: freeNameIn(db, folder.row.id, name), mime_type: mimeTypeOf(name, type) },
    file
  );
  const place = viewer.rightsOn(id)!;
  writeLog(visit, place, { action: 'uploaded', isFile: true, details });
  emit(db, 'drive.uploaded', { ...eventOf(visit, place), isNew: true });
  return id;
}

/** A newer file that somebody brings in place of one that is there. */
export function uploadOver(visit: Visit, node: Found, file: Content) {
  refuseFull(visit.db, node.workspace.company_id, file.size);
  addVersion(visit, node.row, file);
  writeLog(visit, node, { action: 'changed', isFile: true, details: { size: file.size } });
  emit(visit.db, 'drive.uploaded', { ...eventOf(visit, node), isNew: false });
}

export const placeOf = ({ row, workspace }: Found) => ({ row, companyId: workspace.company_id });

/** Becomes the file's current content; those before it are kept. */
export function addVersion({ db, now, viewer }: Visit, row: NodeRow, { hash, size }: Content) {
  const number = row.content + 1;
  db.insert('drive_versions', {
    node_id: row.id,
    number,
    workspace_id: row.workspace_id,
    size,
    hash,
    created_by: viewer.userId,
    created_at: now
  });
  db.run(
    `UPDATE drive_nodes SET content = :number, size = :size, modified_at = :now, updated_at = :now,
       revision = revision + 1 WHERE id = :id`,
    { id: row.id, number, size, now }
  );
  readLater(db, row.id);
  emit(db, 'file.saved', { nodeId: row.id });
  return String(number);
}

export const currentHash = (db: Database, row: NodeRow, number = row.content) =>
  db.one<Content>('SELECT hash, size FROM drive_versions WHERE node_id = :id AND number = :number', {
    id: row.id,
    number
  });

/** The folder on a path below another, if it is there. */
export function findFolder(visit: Visit, target: Found, path: string) {
  let folder: Found | undefined = target;
  for (const part of path.split('/').filter(Boolean)) {
    const known = findNamesake(visit.db, folder.row.id, readName(part));
    if (!known || known.is_file) return undefined;
    folder = findTarget(visit, known.id);
  }
  return folder;
}

/** Folders on a path below another, made where they are missing. */
export function ensureFolders(visit: Visit, target: Found, path: string): Found {
  return path
    .split('/')
    .filter(Boolean)
    .reduce((folder, part) => {
      const name = readName(part);
      const known = findNamesake(visit.db, folder.row.id, name);
      if (known && !known.is_file) return findTarget(visit, known.id);
      const id = insertNode(visit, placeOf(folder), { name: freeNameIn(visit.db, folder.row.id, name) });
      const made = findTarget(visit, id);
      writeLog(visit, made, { action: 'created' });
      return made;
    }, target);
}

// ---- Changing

export function renameNode(visit: Visit, node: Found, wanted: string) {
  const { db, now } = visit;
  refuseFixed(node);
  refuseTrashed(node);
  const name = readName(wanted);
  const { row } = node;
  if (name === row.name) return;
  const before = row.name;
  db.run(
    'UPDATE drive_nodes SET name = :name, sort_name = :sortName, updated_at = :now, revision = revision + 1 WHERE id = :id',
    { id: row.id, name, sortName: nameSortKey(name), now }
  );
  indexNode(db, row.id);
  const [step, ...above] = node.path;
  writeLog(
    visit,
    { ...node, path: [{ ...step!, name }, ...above] },
    { action: 'renamed', isFile: Boolean(row.is_file), details: { before } }
  );
  emit(db, 'drive.renamed', { nodeId: row.id, name, before });
}

/** Onto a taken name it goes under a free one. To another company it goes as a copy, for `trashCopied` to end the move. */
export function moveNode(visit: Visit, id: string, targetId: string, coming = 0): Copy {
  const node = findNode(visit, id, write);
  refuseFixed(node);
  refuseTrashed(node);
  const target = findTarget(visit, targetId, 0);
  const takenBack = findMoveBack(visit, node.row, target.row);
  // What was given to him by itself he may put back where it lay, whatever he may do around it.
  const isHis = (visit.viewer.grantsIn(node.workspace.company_id).get(node.row.id)?.self ?? 0) & write;
  if (!takenBack || !isHis) findTarget(visit, targetId);
  if (liesIn(visit.db, target, node.row.id)) {
    throw new Refusal(409, 'INTO_ITSELF', 'A folder can not be moved into itself');
  }
  const unchanged = { id: node.row.id, original: node.row.id, size: 0, isWhole: true };
  if (target.row.id === node.row.parent_id) return unchanged;
  if (node.workspace.company_id !== target.workspace.company_id) {
    if (node.row.share_id) throw new Refusal(403, 'SHARED_FOLDER', 'A shared folder can not be shared on');
    if (holdsShared(visit.db, node.row))
      throw new Refusal(409, 'SHARED_MOUNT', 'Take the shared folder in it out of the drive first');
    findDeletable(visit, id);
    return copyNode(visit, node, target, coming);
  }
  if (!takenBack) refuseGains(visit.db, node, target);
  if (!node.row.is_file) refuseTooDeep(target.path.length + levelsBelow(visit.db, node.row.id));
  const { parent_id: fromId, name } = node.row;
  // What got another name on the way gets its own one back, unless somebody has renamed it since.
  const wanted = takenBack?.name === name ? takenBack.before : null;
  const moved = place(visit, node.row, target, wanted ?? name);
  writeLog(visit, moved, {
    action: 'moved',
    isFile: Boolean(node.row.is_file),
    details: {
      from: node.path[1]?.name ?? '',
      from_id: fromId,
      ...(moved.path[0]!.name !== name && { before: name })
    }
  });
  return unchanged;
}

/** What the caller may do with a node and all that it holds. */
function maskOnAll(db: Database, { row, mask, childrenMask }: Found) {
  const isEmpty =
    row.share_id === null && !db.one('SELECT 1 FROM drive_nodes WHERE parent_id = :id', { id: row.id });
  return isEmpty ? mask : mask & childrenMask;
}

/** A folder may hold what the caller doesn't see, or can't change: that stays so wherever he moves it. */
function refuseGains(db: Database, node: Found, target: Found) {
  const gained = target.childrenMask & ~maskOnAll(db, node);
  if (gained & remove) {
    throw new Refusal(403, 'GAINS_DELETING', 'Who may not delete this may not move it to where he could');
  }
  if (gained & (read | write)) {
    throw new Refusal(403, 'GAINS_RIGHTS', 'Who may not see all of this may not move it to where he could');
  }
}

/** Also by way of another company's folder that has its place in there: the caller would lose both from sight. */
const liesIn = (db: Database, { path, sharedRoot }: Found, id: number) =>
  [path, sharedRoot && findPlace(db, sharedRoot.mountId)?.path].some((way) =>
    way?.some((step) => step.id === id)
  );

/** Another company's folder that has its place in there can't go along to a third one. */
const holdsShared = (db: Database, { id, workspace_id: workspaceId }: NodeRow) =>
  db
    .all<{ id: number }>(
      'SELECT id FROM drive_nodes WHERE share_id IS NOT NULL AND workspace_id = :workspaceId',
      { workspaceId }
    )
    .some((place) => findPlace(db, place.id)?.path.some((step) => step.id === id));

/** The move by which the caller himself has taken it out of this folder, if nobody has moved it since. */
const findMoveBack = ({ db, viewer }: Visit, { id }: NodeRow, target: NodeRow) =>
  db.one<{ name: string; before: string | null }>(
    `SELECT name, details ->> 'before' AS before FROM drive_log
     WHERE id = (SELECT max(id) FROM drive_log WHERE node_id = :id AND action = 'moved')
       AND user_id = :userId AND details ->> 'from_id' = :targetId`,
    { id, userId: viewer.userId, targetId: target.id }
  );

/** Lays it into a folder, out of another or out of the trash, without a question about rights. */
export function place(visit: Visit, row: NodeRow, target: Pick<Found, 'row'>, wanted = row.name) {
  const { db, now } = visit;
  if (row.workspace_id !== target.row.workspace_id) changeWorkspace(db, row, target.row.workspace_id);
  const name = freeNameIn(db, target.row.id, wanted, row.id);
  db.run(
    `UPDATE drive_nodes SET parent_id = :parentId, name = :name, sort_name = :sortName, origin_id = NULL,
       deleted_at = NULL, deleted_by = NULL, descendant_count = 0, deleted_bytes = 0, updated_at = :now, revision = revision + 1
     WHERE id = :id`,
    { id: row.id, parentId: target.row.id, name, sortName: nameSortKey(name), now }
  );
  if (name !== row.name) indexNode(db, row.id);
  const placed = findPlace(db, row.id)!;
  if (row.deleted_at) emit(db, 'drive.restored', eventOf(visit, placed));
  else emit(db, 'drive.moved', { ...eventOf(visit, placed), fromId: row.parent_id });
  return placed;
}

function changeWorkspace(db: Database, { id }: NodeRow, workspaceId: number) {
  // What was deleted from here stays in its drive's trash, and comes back in that drive's root folder.
  db.run(
    `${foldersSql} UPDATE drive_nodes SET origin_id = NULL WHERE origin_id IN (SELECT id FROM folders)`,
    { id }
  );
  const inside = `${foldersSql}, inside (id) AS (
    SELECT :id UNION ALL SELECT n.id FROM folders JOIN drive_nodes n ON n.parent_id = folders.id)`;
  db.run(
    `${inside} UPDATE drive_versions SET workspace_id = :workspaceId WHERE node_id IN (SELECT id FROM inside)`,
    { id, workspaceId }
  );
  db.run(`${inside} UPDATE drive_nodes SET workspace_id = :workspaceId WHERE id IN (SELECT id FROM inside)`, {
    id,
    workspaceId
  });
}

const mostCopied = 10_000;
/** As many as are copied in some milliseconds. */
const copiedAtOnce = 40;

/** What a copied folder still lacks: all that comes after a node of the original. */
type Rest = { from: number; into: number; after: number };
/** `size` is the room that the rest will take. */
export type Copy = { id: number; original: number; size: number; isWhole: boolean };

/** Ends a copy that was broken off, should nobody ask for it again. */
export const copyJob = 'DRIVE_COPY';
const copyPatience = 60_000;

/**
 * A copy with the current content only. What lies in a folder follows by `copySome`; `coming` is the room that copies
 * which were begun before will still take.
 */
export function copyNode(visit: Visit, node: Found, target: Found, coming = 0): Copy {
  const { db } = visit;
  const { userId } = visit.viewer;
  const { company_id: companyId } = target.workspace;
  const { row, childrenMask } = behindMount(visit, node);
  refuseInside(target, row.id);
  if (!row.is_file && !(childrenMask & read)) throw forbidden();
  if (!row.is_file) refuseTooDeep(target.path.length + levelsBelow(db, row.id));
  if (!row.is_file && countInside(db, row.id) > mostCopied) {
    throw new Refusal(409, 'TOO_MANY_ITEMS', `More than ${mostCopied} items can't be copied at once`);
  }
  const size = row.is_file ? 0 : sizeInside(db, row.id);
  refuseFull(db, companyId, coming + size + row.size);
  const { id, rest } = copyInto(visit, { ...row, name: node.row.name }, placeOf(target));
  writeLog(visit, findPlace(db, id)!, { action: 'copied', isFile: Boolean(row.is_file) });
  const isWhole = rest.length === 0;
  if (!isWhole) {
    keepRest(db, id, rest);
    const at = new Date(Date.now() + copyPatience).toISOString();
    // A program asks again by itself, and its key may be worth nothing by then.
    if (userId) startJob(db, copyJob, { companyId, userId }, { id }, { at });
  }
  return { id, original: node.row.id, size, isWhole };
}

const keepRest = (db: Database, id: number, rest: Rest[]) =>
  db.insert('drive_copies_begun', { node_id: id, rest: JSON.stringify(rest) });

const findRest = (db: Database, id: number) =>
  db.one<{ rest: string }>('SELECT rest FROM drive_copies_begun WHERE node_id = :id', { id })?.rest;
export const isCopyBegun = (db: Database, id: number) => findRest(db, id) !== undefined;

function refuseInside(target: Found, id: number) {
  if (target.path.some((step) => step.id === id)) {
    throw new Refusal(409, 'INTO_ITSELF', 'A folder can not be copied into itself');
  }
}

/** Goes on with a copy, and answers whether it is whole then. */
export function copySome(visit: Visit, id: number) {
  const { db } = visit;
  const begun = findRest(db, id);
  // Taken out first: whoever is refused in the middle hears it, and nobody goes on with this copy.
  db.run('DELETE FROM drive_copies_begun WHERE node_id = :id', { id });
  findNode(visit, id);
  const rest = begun ? copyPart(visit, JSON.parse(begun) as Rest[]) : [];
  if (rest.length > 0) keepRest(db, id, rest);
  return rest.length === 0;
}

/** Answers what is left to copy then. Folders are finished one by one, which keeps that short. */
function copyPart(visit: Visit, waiting: Rest[]) {
  const { db } = visit;
  let left = copiedAtOnce;
  for (let next; left > 0 && (next = waiting.pop());) {
    const { from, into, after } = next;
    const target = findTarget(visit, into);
    // Somebody may have moved the copy into its original: it would never end.
    refuseInside(target, from);
    // Whoever has lost his right to the original meanwhile gets nothing more of it.
    if (!(findNode(visit, from).childrenMask & read)) throw forbidden();
    // What others share with this company isn't its own to copy.
    const children = db.all<NodeRow>(
      `SELECT * FROM drive_nodes WHERE parent_id = :from AND share_id IS NULL AND id > :after
       ORDER BY id LIMIT :left`,
      { from, after, left }
    );
    if (children.length === left) waiting.push({ from, into, after: children.at(-1)!.id });
    waiting.push(...children.flatMap((child) => copyInto(visit, child, placeOf(target)).rest));
    left -= children.length + 1;
  }
  return waiting;
}

function copyInto(visit: Visit, row: NodeRow, folder: { row: NodeRow; companyId: string }) {
  const { db } = visit;
  const { mime_type, appearance_color, appearance_icon } = row;
  const name = freeNameIn(db, folder.row.id, row.name);
  const content = row.is_file ? currentHash(db, row) : undefined;
  const id = insertNode(visit, folder, { name, mime_type, appearance_color, appearance_icon }, content);
  return { id, rest: row.is_file ? [] : [{ from: row.id, into: id, after: 0 }] };
}

const contentsAt = (db: Database, id: number) =>
  new Set(
    db
      .all<{ hash: string }>(
        `SELECT hash FROM drive_nodes n JOIN drive_versions ON node_id = n.id AND number = n.content
         WHERE n.id IN (SELECT value FROM json_each(:ids))`,
        { ids: JSON.stringify(filesAt(db, id)) }
      )
      .map(({ hash }) => hash)
  );

/** What was saved or filed in the original while it was copied must not go into the trash with it. */
export function trashCopied(visit: Visit, { id, original }: Copy) {
  if (!contentsAt(visit.db, original).isSubsetOf(contentsAt(visit.db, id))) {
    throw new Refusal(
      409,
      'REVISION_CONFLICT',
      'This was changed while it was copied, so the original stays'
    );
  }
  trashNode(visit, original);
}

// ---- Trash

/** With a folder goes all that it holds, also what the caller doesn't see. */
export function findDeletable(visit: Visit, id: string | number) {
  const node = findNode(visit, id, remove);
  if (!(maskOnAll(visit.db, node) & remove)) throw forbidden();
  return node;
}

export function trashNode(visit: Visit, id: string | number) {
  const { db, now, viewer } = visit;
  const node = findDeletable(visit, id);
  refuseFixed(node);
  const { row, workspace } = node;
  if (row.deleted_at) return;
  refuseTrashed(node);
  if (row.share_id) throw new Refusal(409, 'SHARED_MOUNT', 'Take the shared folder out of the drive instead');
  writeLog(visit, node, { action: 'deleted', isFile: Boolean(row.is_file) });
  const { count, bytes } = row.is_file ? measureFile(db, row.id) : measureInside(db, row.id);
  db.run(
    `UPDATE drive_nodes SET parent_id = :trashId, origin_id = parent_id, deleted_at = :now, deleted_by = :userId,
       descendant_count = :count, deleted_bytes = :bytes, revision = revision + 1 WHERE id = :id`,
    { id: row.id, trashId: workspace.trash_id, now, userId: viewer.userId, count, bytes }
  );
  emit(db, 'drive.trashed', eventOf(visit, node));
}

/**
 * Its old folder may be gone, or lie in the trash itself: then it comes back in the root folder. What the caller himself
 * has deleted he may put back where it lay, whatever he may do there.
 */
export function restoreNode(visit: Visit, id: string) {
  const { db, viewer } = visit;
  const { row, workspace } = findNode(visit, id);
  if (!row.deleted_at) throw new Refusal(409, 'NOT_IN_TRASH', 'This does not lie in the trash');
  const isOwnDeed = row.deleted_by !== null && row.deleted_by === viewer.userId;
  findNode(visit, id, isOwnDeed ? remove : write);
  const origin = row.origin_id === null ? undefined : findPlace(db, row.origin_id);
  const isOriginGone = !origin || origin.isTrashed;
  const folder =
    isOwnDeed && !isOriginGone
      ? { row: readRow(db, row.origin_id!) }
      : findTarget(visit, isOriginGone ? workspace.root_id : row.origin_id!);
  const restored = place(visit, row, folder);
  writeLog(visit, restored, { action: 'restored', isFile: Boolean(row.is_file) });
  return { id: row.id, isOriginGone };
}

/** Out of everybody's sight at once; the work of deleting comes later. */
export function putAside(visit: Visit, node: Found, purgeFolderId: number) {
  const { db } = visit;
  const { row } = node;
  emit(db, 'drive.deleted', eventOf(visit, node));
  // What was deleted from a folder that is now gone for ever has its place in the root folder.
  db.run(
    `${foldersSql} UPDATE drive_nodes SET origin_id = NULL WHERE origin_id IN (SELECT id FROM folders)`,
    {
      id: row.id
    }
  );
  db.run('UPDATE drive_nodes SET parent_id = :purgeFolderId, origin_id = NULL WHERE id = :id', {
    id: row.id,
    purgeFolderId
  });
}

/** Thick books take much longer than other files. */
const deletingMilliseconds = 10;

/** Deletes some of what lies in a folder, the deepest first. Answers how much; 0 when it is empty. */
export function deleteSome(db: Database, folderId: number, most = 100) {
  const end = performance.now() + deletingMilliseconds;
  let gone = 0;
  while (gone < most) {
    let at = folderId;
    const folderIn = 'SELECT id FROM drive_nodes WHERE parent_id = :at AND is_file = 0 LIMIT 1';
    for (let next; (next = db.one<{ id: number }>(folderIn, { at }));) at = next.id;
    const ids = db
      .all<{ id: number }>('SELECT id FROM drive_nodes WHERE parent_id = :at LIMIT :most', {
        at,
        most: most - gone
      })
      .map((node) => node.id);
    if (ids.length === 0 && at === folderId) return gone;
    for (const id of ids.length ? ids : [at]) {
      deleteNode(db, id);
      gone += 1;
      if (performance.now() > end) return gone;
    }
  }
  return gone;
}

/** A node in which nothing lies. Folders of it that other companies have placed go with it. */
export function deleteNode(db: Database, id: number) {
  const files = db.all<{ hash: string }>('SELECT DISTINCT hash FROM drive_versions WHERE node_id = :id', {
    id
  });
  const mounts = db.all<{ id: number }>(
    `SELECT mounts.id FROM drive_folder_shares JOIN drive_nodes mounts ON mounts.share_id = drive_folder_shares.id
     WHERE drive_folder_shares.node_id = :id`,
    { id }
  );
  for (const mount of mounts) deleteNode(db, mount.id);
  db.run('DELETE FROM drive_index WHERE rowid = :id', { id });
  db.run('DELETE FROM drive_nodes WHERE id = :id', { id });
  for (const { hash } of files) emit(db, 'file.dropped', { hash });
}
