import { drivePermission } from '#contract/drive.ts';
import {
  downloadDriveNode,
  listDriveVersions,
  openEditSession,
  saveNodeContent,
  uploadDriveFile,
  checkDriveUpload
} from '#contract/drive-files.ts';
import { holdsAny, personSql, type CompanyAccess } from '../core/access.ts';
import type { Call, Upload } from '../core/handle.ts';
import { FileAnswer, handle, handleSlowly } from '../core/handle.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { addsOnlySignatures } from '../office/signatures.ts';
import { refuseConflict } from './conflicts.ts';
import { writeLog } from './log.ts';
import {
  answerNamed,
  findNode,
  findTarget,
  refuseKept,
  refuseTrashed,
  showNode,
  visitOf,
  type Found,
  type NodeRow,
  type Visit
} from './nodes.ts';
import {
  addVersion,
  currentHash,
  ensureFolders,
  findFolder,
  findNamesake,
  readName,
  refuseFull,
  uploadInto,
  uploadOver
} from './tree.ts';
import { zipOf } from './zip.ts';

const { write } = drivePermission;

function onlyFile(uploads: Upload[]) {
  const file = uploads.find((upload) => upload.field === 'file');
  if (!file) throw new Refusal(400, 'FILE_REQUIRED', 'There is no file in the part "file"');
  return file;
}

handle(uploadDriveFile, (call) => {
  const { db, uploads, params, body } = call;
  const visit = visitOf(call);
  const file = onlyFile(uploads);
  const target = findTarget(visit, params.nodeId);
  refuseFull(db, target.workspace.company_id, file.size);
  const folder = body.folder_path ? ensureFolders(visit, target, body.folder_path) : target;
  const name = readName(file.name);
  const namesake = findNamesake(db, folder.row.id, name);
  if (namesake && body.conflict_action === 'overwrite') {
    return answerNamed(call, overwrite(visit, folder, namesake, file, body));
  }
  if (namesake && body.conflict_action !== 'keep_both') {
    refuseConflict(visit, folder, name, namesake, ['cancel', 'overwrite', 'keep_both']);
  }
  const id = uploadInto(visit, folder, { name, type: file.type }, file);
  return answerNamed(call, showNode(visit, id));
});

handle(checkDriveUpload, (call) => {
  const { db, service, params, body } = call;
  const visit = visitOf(call);
  const target = findTarget(visit, params.nodeId);
  service.files.refuseFullDisk(body.size);
  refuseFull(db, target.workspace.company_id, body.size);
  const folder = findFolder(visit, target, body.folder_path ?? '');
  const name = readName(body.name);
  const namesake = folder && findNamesake(db, folder.row.id, name);
  if (namesake) refuseConflict(visit, folder, name, namesake, ['cancel', 'overwrite', 'keep_both']);
});

/** Only over what the user saw when he decided so. */
function overwrite(
  visit: Visit,
  folder: Found,
  namesake: NodeRow,
  file: Upload,
  {
    expected_conflict_node_id: nodeId,
    expected_conflict_revision: conflictRevision,
    expected_revision: revision
  }: Call<typeof uploadDriveFile>['body']
) {
  if (!nodeId || !conflictRevision || !revision) {
    throw new Refusal(400, 'OVERWRITE_UNCONFIRMED', 'An overwrite names the file and both of its revisions');
  }
  const isAsSeen =
    String(namesake.id) === nodeId &&
    String(namesake.revision) === conflictRevision &&
    String(namesake.content) === revision;
  if (!isAsSeen || !namesake.is_file) {
    refuseConflict(visit, folder, namesake.name, namesake, ['cancel', 'overwrite', 'keep_both']);
  }
  const node = findNode(visit, namesake.id, write);
  uploadOver(visit, node, file);
  return showNode(visit, namesake.id);
}

function findFile(visit: Visit, id: string, need?: number) {
  const node = findNode(visit, id, need);
  if (!node.row.is_file) throw new Refusal(409, 'NOT_A_FILE', 'This is a folder');
  return node;
}

const changedMeanwhile = (row: NodeRow) =>
  new Refusal(409, 'REVISION_CONFLICT', `Somebody else has changed "${row.name}" meanwhile`, {
    details: { content_revision: String(row.content) }
  });

/** What the system keeps stays as it is; who archives may add signatures and time-stamps to it, and nothing else. */
function findEditable(visit: Visit, id: string, company: CompanyAccess) {
  const { workspace } = findFile(visit, id);
  const mayAddSignatures =
    workspace.is_system &&
    workspace.company_id === company.id &&
    holdsAny(company.permissions, ['archive-document']);
  const node = findFile(visit, id, mayAddSignatures ? undefined : write);
  refuseTrashed(node);
  return node;
}

handle(openEditSession, (call) => {
  const visit = visitOf(call);
  const node = findEditable(visit, call.params.nodeId, call.company);
  return { content_revision: String(node.row.content), node: showNode(visit, node.row.id) };
});

handleSlowly(saveNodeContent, async (call) => {
  const { db, service, params, body, company, change } = call;
  const visit = visitOf(call);
  const file = onlyFile(call.uploads);
  const kept = findEditable(visit, params.nodeId, company);
  const before = kept.workspace.is_system && currentHash(db, kept.row, Number(body.expected_revision));
  const isUnchanged = !before || (await addsOnlySignatures(service, before, file));

  return change(() => {
    const node = findEditable(visit, params.nodeId, company);
    if (body.expected_revision !== String(node.row.content)) throw changedMeanwhile(node.row);
    if (!isUnchanged) refuseKept();
    refuseFull(db, node.workspace.company_id, file.size);
    const revision = addVersion(visit, node.row, file);
    writeLog(visit, node, { action: 'changed', isFile: true, details: { size: file.size } });
    return { node: showNode(visit, node.row.id), content_revision: revision };
  });
});

/** Only these can't run script in the page's own origin. */
const shownInline = /^(application\/pdf|image\/(png|jpeg|gif|webp|bmp|avif))$/;

handleSlowly(downloadDriveNode, async (call) => {
  const { db, params, query } = call;
  const visit = visitOf(call);
  const node = findNode(visit, params.nodeId);
  const { row } = node;
  if (!row.is_file)
    return new FileAnswer(`${row.name}.zip`, 'application/zip', await zipOf(call.service, visit, [node]));
  const { expected_revision: revision } = query;
  if (revision && !/^\d{1,9}$/.test(revision)) throw changedMeanwhile(row);
  const content = currentHash(db, row, revision ? Number(revision) : undefined);
  if (!content) throw revision ? changedMeanwhile(row) : notFound('The content of this file');
  const isInline = query.inline === true && shownInline.test(row.mime_type);
  return new FileAnswer(row.name, row.mime_type || 'application/octet-stream', content, isInline);
});

type VersionRow = { number: number; created_at: string; size: number; author_name: string };

handle(listDriveVersions, (call) => {
  const { db, params, query } = call;
  const { row } = findFile(visitOf(call), params.nodeId);
  const limit = query.limit ?? 25;
  const before = query.cursor && /^\d{1,9}$/.test(query.cursor) ? Number(query.cursor) : row.content + 1;
  const found = db.all<VersionRow>(
    `SELECT number, versions.created_at, size, ${personSql()} AS author_name
     FROM drive_versions versions LEFT JOIN users ON users.id = created_by
     WHERE node_id = :id AND number < :before ORDER BY number DESC LIMIT :limit`,
    { id: row.id, before, limit: limit + 1 }
  );
  const versions = found.slice(0, limit);
  const hasMore = found.length > limit;
  return {
    versions: versions.map((version) => ({
      id: `${row.id}-${version.number}`,
      modified_at: version.created_at,
      size_bytes: version.size,
      is_current: version.number === row.content,
      content_revision: String(version.number),
      author_name: version.author_name
    })),
    next_cursor: hasMore ? String(versions.at(-1)!.number) : null,
    has_more: hasMore,
    content_revision: String(row.content)
  };
});
