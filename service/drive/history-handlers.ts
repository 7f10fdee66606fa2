import { drivePermission } from '#contract/drive.ts';
import {
  getDriveStorage,
  listDeletedWorkspaces,
  listDriveAudit,
  listFolderActivity,
  restoreDeletedWorkspace,
  seeFolderActivity,
  type DriveAuditEntry,
  type FolderActivityRecord
} from '#contract/drive-access.ts';
import { personSql } from '../core/access.ts';
import { Conditions, folded } from '../core/conditions.ts';
import { dayLength } from '../core/days.ts';
import { emit } from '../core/events.ts';
import { handle } from '../core/handle.ts';
import { notFound } from '../core/refusal.ts';
import { storageOf } from '../workspace/storage.ts';
import { eventOf } from './events.ts';
import { activityActions, writeLog } from './log.ts';
import { findNode, showWorkspace, visitOf, type Visit } from './nodes.ts';
import { toNodeId } from './rights.ts';
import { findWorkspace, isOwnedSql, listWorkspaces, type Workspace } from './workspaces.ts';

const { read } = drivePermission;

type LogRow = {
  id: number;
  at: string;
  user_id: string | null;
  actor_name: string;
  category: DriveAuditEntry['category'];
  outcome: DriveAuditEntry['outcome'];
  action: string;
  node_id: number | null;
  parent_id: number | null;
  is_file: number;
  name: string;
  workspace_name: string;
  details: string;
};
const logSql = `
  SELECT drive_log.*, ${personSql()} AS actor_name
  FROM drive_log LEFT JOIN users ON users.id = drive_log.user_id`;

// ---- What happened in shared folders

/** The shared folders of the company, its own and those of others, that the caller may see. */
function listSharedFolders({ db, viewer }: Visit, companyId: string) {
  const own = db.all<{ id: number }>(
    `SELECT DISTINCT node_id AS id FROM drive_folder_shares
     WHERE ${isOwnedSql('node_id')}`,
    { companyId }
  );
  const others = [...viewer.sharedRoots()]
    .filter(([, root]) => root.companyId === companyId)
    .map(([id]) => id);
  return [...new Set([...own.map(({ id }) => id), ...others])].filter((id) => {
    const rights = viewer.rightsOn(id);
    return rights && !rights.isTrashed && rights.childrenMask & read;
  });
}

const seenSql = `coalesce((
  SELECT max(through) FROM drive_activity_seen seen
  WHERE seen.user_id = :userId AND seen.node_id IN (0, drive_log.node_id)), 0)`;
const mostMarks = 1000;

handle(listFolderActivity, (call) => {
  const { db, company, user, query } = call;
  const { limit = 25, cursor, root_node_id: root } = query;
  const visible = listSharedFolders(visitOf(call), company.id);
  const folders = JSON.stringify(root ? visible.filter((id) => String(id) === root) : visible);
  const values = { folders, userId: user.id, actions: JSON.stringify(activityActions) };
  const within = `shared_root_id IN (SELECT value FROM json_each(:folders))
    AND action IN (SELECT value FROM json_each(:actions))`;
  const found = db.all<LogRow & { is_new: number }>(
    `SELECT *, id > seen AND user_id IS NOT :userId AS is_new
     FROM (SELECT log.*, ${seenSql.replaceAll('drive_log', 'log')} AS seen FROM (${logSql}) log)
     WHERE ${within} AND id < :before ORDER BY id DESC LIMIT :limit`,
    { ...values, before: Number(cursor) || Number.MAX_SAFE_INTEGER, limit: limit + 1 }
  );
  const marks = db.all<{ node_id: number }>(
    `SELECT DISTINCT node_id FROM drive_log
     WHERE ${within} AND user_id IS NOT :userId AND id > ${seenSql} ORDER BY id DESC LIMIT ${mostMarks}`,
    values
  );
  const entries = found.slice(0, limit);
  const hasMore = found.length > limit;
  return {
    entries: entries.map((row) => ({
      id: String(row.id),
      node_id: String(row.node_id),
      parent_node_id: row.parent_id === null ? null : String(row.parent_id),
      node_type: row.is_file ? ('file' as const) : ('folder' as const),
      action: row.action as FolderActivityRecord['action'],
      node_name: row.name,
      actor_name: row.actor_name,
      is_own_change: row.user_id === user.id,
      is_new: Boolean(row.is_new),
      created_at: row.at
    })),
    next_cursor: hasMore ? String(entries.at(-1)!.id) : null,
    has_more: hasMore,
    new_node_ids: marks.map((mark) => String(mark.node_id))
  };
});

/** Node 0 stands for all of them. */
handle(seeFolderActivity, ({ db, user, body }) => {
  const nodeId = body.node_id ? toNodeId(body.node_id) : 0;
  if (nodeId === undefined) throw notFound('This file or folder');
  const { last } = db.one<{ last: number }>('SELECT coalesce(max(id), 0) AS last FROM drive_log')!;
  db.run(
    `INSERT INTO drive_activity_seen (user_id, node_id, through) VALUES (:userId, :nodeId, :last)
     ON CONFLICT (user_id, node_id) DO UPDATE SET through = :last`,
    { userId: user.id, nodeId, last }
  );
  if (nodeId === 0)
    db.run('DELETE FROM drive_activity_seen WHERE user_id = :userId AND node_id > 0', { userId: user.id });
});

// ---- The administrator's view

handle(listDriveAudit, ({ db, company, query, now }) => {
  const { page = 1, limit = 25, days = 30 } = query;
  const { sql: where, values } = new Conditions()
    .add('company_id = ?', company.id)
    .add('at > ?', new Date(Date.parse(now) - days * dayLength).toISOString())
    .add('category = ?', query.category)
    .add('outcome = ?', query.outcome)
    .add('user_id = ?', query.user_id)
    .add(`instr(${folded("name || ' ' || workspace_name")}, ${folded('?')}) > 0`, query.q);
  const { total } = db.one<{ total: number }>(
    `SELECT count(*) AS total FROM drive_log WHERE ${where}`,
    values
  )!;
  const rows = db.all<LogRow>(
    `SELECT * FROM (${logSql}) WHERE ${where} ORDER BY at DESC, id DESC LIMIT :limit OFFSET :offset`,
    {
      ...values,
      limit,
      offset: (page - 1) * limit
    }
  );
  return {
    entries: rows.map((row) => ({
      id: String(row.id),
      created_at: row.at,
      category: row.category,
      outcome: row.outcome,
      severity:
        row.outcome === 'denied' || row.action === 'purged' ? ('warning' as const) : ('info' as const),
      action: row.action,
      node_id: row.node_id === null ? null : String(row.node_id),
      node_name: row.name,
      workspace_name: row.workspace_name,
      user_id: row.user_id ?? '',
      username: row.actor_name,
      metadata: JSON.parse(row.details) as unknown
    })),
    total,
    page,
    pages: Math.max(1, Math.ceil(total / limit)),
    users: db.all<{ user_id: string; username: string; email: string }>(
      `SELECT users.id AS user_id, ${personSql()} AS username, email FROM members JOIN users ON users.id = user_id
       WHERE company_id = :companyId ORDER BY ${folded(personSql())}`,
      { companyId: company.id }
    )
  };
});

handle(getDriveStorage, ({ db, company }) => {
  const workspaces = listWorkspaces(db, company.id).map((workspace) => ({
    workspace_id: String(workspace.id),
    name: workspace.name,
    is_system: Boolean(workspace.is_system),
    provider: workspace.provider,
    used_bytes: workspace.bytes,
    file_count: workspace.files,
    trash_bytes: db.one<{ bytes: number }>(
      'SELECT coalesce(sum(deleted_bytes), 0) AS bytes FROM drive_nodes WHERE parent_id = :id',
      { id: workspace.trash_id }
    )!.bytes
  }));
  const sum = (key: 'trash_bytes' | 'file_count') =>
    workspaces.reduce((total, record) => total + record[key], 0);
  return {
    ...storageOf(db, company.id),
    trash_bytes: sum('trash_bytes'),
    file_count: sum('file_count'),
    workspaces
  };
});

handle(listDeletedWorkspaces, (call) => {
  const deleted = call.db.all<Workspace & { deleted_by_name: string }>(
    `SELECT drive_workspaces.*, ${personSql()} AS deleted_by_name
     FROM drive_workspaces LEFT JOIN users ON users.id = deleted_by
     WHERE company_id = :companyId AND deleted_at IS NOT NULL ORDER BY deleted_at DESC`,
    { companyId: call.company.id }
  );
  return deleted.map((workspace) => ({
    id: String(workspace.id),
    name: workspace.name,
    deleted_at: workspace.deleted_at!,
    deleted_by_name: workspace.deleted_by_name,
    used_bytes: workspace.bytes,
    file_count: workspace.files
  }));
});

handle(restoreDeletedWorkspace, (call) => {
  const { db, company } = call;
  const workspace = findWorkspace(db, toNodeId(call.params.workspaceId) ?? 0);
  if (workspace?.company_id !== company.id || !workspace.deleted_at) throw notFound('This deleted drive');
  db.run('UPDATE drive_workspaces SET deleted_at = NULL, deleted_by = NULL WHERE id = :id', {
    id: workspace.id
  });
  const visit = visitOf(call);
  const root = findNode(visit, workspace.root_id);
  writeLog(visit, root, { action: 'drive_restored', category: 'drive' });
  emit(db, 'drive.restored', eventOf(visit, root));
  return { workspace: showWorkspace(visit, root.workspace) };
});
