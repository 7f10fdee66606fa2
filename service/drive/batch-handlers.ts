import {
  copyDriveNodes,
  deleteDriveNodes,
  downloadDriveNodes,
  emptyDriveTrash,
  getPurgeOperation,
  moveDriveNodes,
  purgeDriveNodes,
  restoreDriveNodes,
  type BatchError,
  type PurgeOperation
} from '#contract/drive-batches.ts';
import { moveDriveNode } from '#contract/drive.ts';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { v7 as newId } from 'uuid';
import { inNameOf } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { emptyBy, keepOfEnded } from '../core/ending.ts';
import { companyOf, FileAnswer, handle, handleSlowly, type ChangeInParts } from '../core/handle.ts';
import { defineJob, growingPauses, startJob } from '../core/jobs.ts';
import { eachInTurn } from '../core/pieces.ts';
import { forbidden, notFound, Refusal } from '../core/refusal.ts';
import { writeLog } from './log.ts';
import {
  findNode,
  findTarget,
  refuseTrashed,
  showNode,
  showNodes,
  visitOf,
  type Found,
  type Visit
} from './nodes.ts';
import { toNodeId } from './rights.ts';
import {
  copyJob,
  copyNode,
  copySome,
  deleteNode,
  deleteSome,
  findDeletable,
  isCopyBegun,
  moveNode,
  putAside,
  restoreNode,
  trashCopied,
  trashNode,
  type Copy
} from './tree.ts';
import { findWorkspace, nextId, type Workspace } from './workspaces.ts';
import { zipOf } from './zip.ts';

type BigCall = Parameters<typeof visitOf>[0] & { changeInParts: ChangeInParts };

/** Does it for each node; one that is refused leaves the others alone. */
function forEach<Result>(ids: string[], work: (id: string) => Result) {
  const results: Result[] = [];
  const errors: BatchError[] = [];
  for (const id of ids) {
    try {
      results.push(work(id));
    } catch (error) {
      if (!(error instanceof Refusal)) throw error;
      errors.push({ node_id: id, code: error.code, message: error.message });
    }
  }
  return { results, errors };
}

/** The same for thousands of nodes. What others change meanwhile counts: rights and places are looked up anew. */
async function forMany<Result>(call: BigCall, nodeIds: string[], work: (visit: Visit, id: string) => Result) {
  const parts = await call.changeInParts([...new Set(nodeIds)], (ids) => {
    const visit = visitOf(call);
    return forEach(ids, (id) => work(visit, id));
  });
  return { results: parts.flatMap((part) => part.results), errors: parts.flatMap((part) => part.errors) };
}

/** Folders before what lies in them, or was deleted from them. */
const fromTop = (db: Database, nodeIds: string[]) =>
  db
    .all<{ id: string }>(
      `WITH RECURSIVE up (place, id, above) AS (
         SELECT key, value, value FROM json_each(:ids)
         UNION ALL
         SELECT place, up.id, coalesce(n.origin_id, n.parent_id) FROM up JOIN drive_nodes n ON n.id = above
       ) SELECT id FROM up GROUP BY place ORDER BY count(*), place`,
      { ids: JSON.stringify(nodeIds) }
    )
    .map(({ id }) => id);

/** Without what lies in another one of them: it goes along with that. */
const outermost = (db: Database, nodeIds: string[]) =>
  db
    .all<{ id: string }>(
      `WITH RECURSIVE named (id) AS (SELECT value FROM json_each(:ids)),
         up (id, above) AS (
           SELECT named.id, parent_id FROM named JOIN drive_nodes n ON n.id = CAST(named.id AS INTEGER)
           UNION ALL SELECT up.id, parent_id FROM up JOIN drive_nodes n ON n.id = above
         )
       SELECT id FROM named
       WHERE id NOT IN (SELECT id FROM up WHERE CAST(above AS TEXT) IN (SELECT id FROM named))`,
      { ids: JSON.stringify(nodeIds) }
    )
    .map(({ id }) => id);

/** Copies, or moves that may be copies. The room that a begun one will take isn't given to the next. */
function beginCopies(
  call: BigCall & { body: { node_ids: string[] } },
  begin: (visit: Visit, id: string, coming: number) => Copy
) {
  let coming = 0;
  return forMany(call, outermost(call.db, call.body.node_ids), (visit, id) => {
    const copy = begin(visit, id, coming);
    coming += copy.size;
    return copy;
  });
}

/** Copies what lies in copied folders. Answers those that are whole then. */
async function fillCopies(call: BigCall, copies: Copy[]) {
  const whole: Copy[] = [];
  const errors: BatchError[] = [];
  for (const copy of copies) {
    let { isWhole } = copy;
    let refused: BatchError[] = [];
    while (!isWhole && refused.length === 0) {
      const some = await forMany(call, [String(copy.original)], (visit) => copySome(visit, copy.id));
      isWhole = some.results.includes(true);
      refused = some.errors;
    }
    if (isWhole) whole.push(copy);
    errors.push(...refused);
  }
  return { whole, errors };
}

defineJob<{ id: number }>(
  copyJob,
  async ({ service, userId }, { id }) => {
    const { db } = service;
    const goOn = () => {
      const caller = inNameOf(db, userId!);
      if (!caller) throw forbidden();
      copySome(visitOf({ db, caller, now: new Date().toISOString() }), id);
    };
    while (!service.closed && isCopyBegun(db, id)) {
      db.withoutWaiting(() => db.transaction(goOn));
      await nextTurn();
    }
  },
  { canStop: false, retryAfter: growingPauses, title: 'notifications.jobs.folderCopy' }
);

/** Fills those that went to another company, and answers how many these are. Only then their originals may go. */
async function finishMoves(call: BigCall, moves: Copy[]) {
  const { whole, errors } = await fillCopies(
    call,
    moves.filter(({ id, original }) => id !== original)
  );
  const copies = new Map(whole.map((copy) => [String(copy.original), copy]));
  const gone = await forMany(call, [...copies.keys()], (visit, id) => trashCopied(visit, copies.get(id)!));
  // Whatever keeps an original here, its copy lies there by now.
  const kept = gone.errors.map((error) => ({ ...error, code: 'ORIGINAL_STAYS' }));
  return { copied: whole.length, errors: [...errors, ...kept] };
}

handleSlowly(moveDriveNode, async (call) => {
  const { params, body } = call;
  const [move] = await call.changeInParts([params.nodeId], ([id]) =>
    moveNode(visitOf(call), id!, body.new_parent_id)
  );
  const [error] = (await finishMoves(call, [move!])).errors;
  if (error) throw new Refusal(409, error.code, error.message);
  return { node: showNode(visitOf(call), move!.id) };
});

handleSlowly(moveDriveNodes, async (call) => {
  const { new_parent_id: targetId } = call.body;
  findTarget(visitOf(call), targetId, 0);
  const begun = await beginCopies(call, (visit, id, coming) => moveNode(visit, id, targetId, coming));
  const { copied, errors } = await finishMoves(call, begun.results);
  return {
    moved: begun.results.length - errors.length,
    copied,
    errors: [...begun.errors, ...errors]
  };
});

handleSlowly(copyDriveNodes, async (call) => {
  const { new_parent_id: targetId } = call.body;
  // A copy shares its content, but its text and its place in the search are its own.
  call.service.files.refuseFullDisk();
  const begun = await beginCopies(call, (visit, id, coming) => {
    const node = findNode(visit, id);
    refuseTrashed(node);
    const target = findTarget(visit, targetId ?? node.row.parent_id ?? node.workspace.root_id);
    return copyNode(visit, node, target, coming);
  });
  const { whole, errors } = await fillCopies(call, begun.results);
  const ids = whole.map(({ id }) => id);
  return {
    copied: whole.length,
    nodes: showNodes(visitOf(call), ids),
    errors: [...begun.errors, ...errors]
  };
});

handleSlowly(deleteDriveNodes, async (call) => {
  // What lies in a folder that goes along is in the trash by itself, too, and comes back into it.
  const ids = fromTop(call.db, call.body.node_ids).reverse();
  const { results, errors } = await forMany(call, ids, trashNode);
  return { deleted: results.length, errors };
});

handleSlowly(restoreDriveNodes, async (call) => {
  const ids = fromTop(call.db, call.body.node_ids);
  const { results, errors } = await forMany(call, ids, restoreNode);
  return {
    restored: results.length,
    moved_to_root: results.filter(({ isOriginGone }) => isOriginGone).length,
    errors
  };
});

handleSlowly(downloadDriveNodes, async (call) => {
  const visit = visitOf(call);
  const nodes: Found[] = [];
  await eachInTurn(new Set(call.body.node_ids), (id) => nodes.push(findNode(visit, id)));
  const zip = await zipOf(call.service, visit, nodes);
  // The company's log says who has taken them.
  return call.change(() => new FileAnswer(`download-${nodes.length}-files.zip`, 'application/zip', zip));
});

// ---- For ever

type PurgeRow = {
  id: string;
  company_id: string;
  workspace_id: number;
  folder_id: number;
  status: PurgeOperation['status'];
  total: number;
  purged: number;
  last_error: string | null;
};

const purgeJob = 'DRIVE_PURGE';
const stepSize = 100;

companyOf(
  'purgeId',
  (db, id) => db.one<PurgeRow>('SELECT company_id FROM drive_purges WHERE id = :id', { id })?.company_id
);

/** Should the service end before all is out of the trash, what is out by then goes all the same. */
const latestPurge = 10 * 60_000;

function beginPurge({ db, now }: Visit, workspaceId: string) {
  const workspace = findWorkspace(db, toNodeId(workspaceId) ?? 0);
  if (!workspace || workspace.deleted_at) throw notFound('This drive');
  if (workspace.is_system) throw new Refusal(403, 'PROTECTED_DRIVE', 'The system keeps this drive');
  if (workspace.provider === 'google_drive')
    throw new Refusal(409, 'PROVIDER_MANAGED', 'Delete these files for ever in Google Drive');

  const folderId = nextId(db, workspace.company_id);
  db.insert('drive_nodes', {
    id: folderId,
    parent_id: workspace.purge_id,
    workspace_id: workspace.id,
    is_file: false,
    name: '',
    sort_name: '',
    created_at: now,
    modified_at: now,
    updated_at: now
  });
  const id = newId();
  db.insert('drive_purges', {
    id,
    company_id: workspace.company_id,
    workspace_id: workspace.id,
    folder_id: folderId,
    status: 'running',
    total: 0
  });
  const at = new Date(Date.parse(now) + latestPurge).toISOString();
  startJob(db, purgeJob, { companyId: workspace.company_id }, { id }, { at });
  return id;
}

/** All of it is gone from the trash once this is answered; the files themselves go step by step. */
async function purge(call: BigCall, workspaceId: string, named?: string[]) {
  const { db } = call;
  const [begun] = await call.changeInParts([workspaceId], () => {
    const id = beginPurge(visitOf(call), workspaceId);
    // What was deleted from a folder goes before it: the caller's rights may come from there.
    return { id, ids: fromTop(db, named ?? listTrash(db, workspaceId)).reverse() };
  });
  const { id, ids } = begun!;
  const { results, errors } = await forMany(call, ids, (visit, nodeId) => {
    // What the caller can't even see is none of his business.
    if (!named && !visit.viewer.rightsOn(Number(nodeId))?.mask) return false;
    const { workspace_id, folder_id } = findPurge(db, id);
    const node = findDeletable(visit, nodeId);
    if (!node.row.deleted_at || node.workspace.id !== workspace_id) {
      throw new Refusal(409, 'NOT_IN_TRASH', 'Only what lies in the trash is deleted for ever');
    }
    writeLog(visit, node, { action: 'purged', category: 'trash', isFile: Boolean(node.row.is_file) });
    db.run('UPDATE drive_purges SET total = total + 1 + :inside WHERE id = :id', {
      id,
      inside: node.row.descendant_count
    });
    putAside(visit, node, folder_id);
    return true;
  });
  await call.changeInParts([id], () => {
    const { total, company_id: companyId } = findPurge(db, id);
    if (total > stepSize || !purgeStep(db, id))
      startJob(db, purgeJob, { companyId, userId: visitOf(call).viewer.userId }, { id });
  });
  return { purged: results.filter(Boolean).length, errors, ...showPurge(findPurge(db, id)) };
}

const listTrash = (db: Database, workspaceId: string) =>
  db
    .all<{ id: number }>(
      `SELECT id FROM drive_nodes WHERE deleted_at IS NOT NULL
         AND parent_id = (SELECT trash_id FROM drive_workspaces WHERE id = :id)`,
      { id: toNodeId(workspaceId) }
    )
    .map(({ id }) => String(id));

const findPurge = (db: Database, id: string) =>
  db.one<PurgeRow>('SELECT * FROM drive_purges WHERE id = :id', { id })!;

const showPurge = (row: PurgeRow): PurgeOperation => ({
  operation_id: row.id,
  status: row.status,
  purged_count: row.purged,
  total_nodes: row.total,
  last_error: row.last_error,
  retryable: row.status === 'failed'
});

/** The tree itself says what is left, also after a crash. */
function purgeStep(db: Database, id: string) {
  return db.transaction(() => {
    const row = findPurge(db, id);
    const gone = deleteSome(db, row.folder_id, stepSize);
    const isDone = !db.one('SELECT 1 FROM drive_nodes WHERE parent_id = :id', { id: row.folder_id });
    if (isDone && row.status === 'running') deleteNode(db, row.folder_id);
    db.update('drive_purges', id, { purged: row.purged + gone, status: isDone ? 'completed' : 'running' });
    return isDone;
  });
}

defineJob<{ id: string }>(
  purgeJob,
  async ({ service }, { id }) => {
    while (!service.closed && findPurge(service.db, id).status !== 'completed') {
      purgeStep(service.db, id);
      await nextTurn();
    }
  },
  { canStop: false, retryAfter: growingPauses, title: 'notifications.jobs.folderDeletion' }
);

emptyBy((db, companyId) => {
  const drives = db.all<Workspace>('SELECT * FROM drive_workspaces WHERE company_id = :companyId', {
    companyId
  });
  for (const folderId of drives.flatMap((drive) => [drive.root_id, drive.trash_id, drive.purge_id])) {
    const gone = deleteSome(db, folderId, 10);
    if (gone > 0) return gone;
    if (!db.one('SELECT 1 FROM drive_nodes WHERE id = :folderId', { folderId })) continue;
    deleteNode(db, folderId);
    return 1;
  }
  return 0;
});
// The numbers of its files come from there.
keepOfEnded('drive_companies');

handleSlowly(purgeDriveNodes, (call) => purge(call, call.body.workspace_id, call.body.node_ids));

handleSlowly(emptyDriveTrash, (call) => purge(call, call.body.workspace_id));

handle(getPurgeOperation, ({ db, params }) => showPurge(findPurge(db, params.purgeId)));
