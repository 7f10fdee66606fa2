import { v7 as newId } from 'uuid';
import { drivePermission } from '#contract/drive.ts';
import {
  listDocumentPings,
  listPingCandidates,
  pingColleagues,
  seeDocumentPings
} from '#contract/drive-access.ts';
import { foldText } from '#domain/search-text.ts';
import { personName, personSql, type User } from '../core/access.ts';
import { emit } from '../core/events.ts';
import { handle } from '../core/handle.ts';
import { notFound } from '../core/refusal.ts';
import { notifyOn, settleNotifications } from '../notifications/notify.ts';
import { findNode, visitOf, type Found, type Visit } from './nodes.ts';
import { Viewer, type Rights } from './rights.ts';

const { read } = drivePermission;

declare module '../core/events.ts' {
  interface EventMap {
    'drive.pinged': {
      company_id: string;
      node_id: string;
      workspace_id: string;
      name: string;
      shared_root_id: string;
      user_id: string;
      actor_id: string;
      actor_name: string;
      message: string;
    };
  }
}

const keyOf = (nodeId: string | number) => `document_ping:${nodeId}`;

notifyOn('drive.pinged', {
  type: 'document_ping',
  title: 'notifications.events.documentPing',
  company: (ping) => ping.company_id,
  receivers: (ping) => [ping.user_id],
  groupKey: (ping) => keyOf(ping.node_id),
  content: (ping) => ({
    subtitle: ping.name,
    body: ping.message,
    values: { name: ping.actor_name },
    resource_type: 'drive_node',
    resource_id: ping.node_id,
    node_id: ping.node_id,
    workspace_id: ping.workspace_id,
    access_scope: ping.shared_root_id ? 'shared' : 'workspace',
    // Its link opens the file itself, wherever it lies in the shared folder.
    shared_root_id: ping.shared_root_id && ping.node_id,
    actor_id: ping.actor_id,
    actor_name: ping.actor_name,
    data: { message: ping.message }
  })
});

type PingRow = {
  node_id: number;
  count: number;
  at: string;
  actor_id: string | null;
  actor_name: string;
  message: string;
};

handle(listDocumentPings, (call) => {
  const { db, user, company } = call;
  const visit = visitOf(call);
  // Of grouped rows, SQLite takes the other columns from the one with the largest time.
  const rows = db.all<PingRow>(
    `SELECT node_id, count(*) AS count, max(at) AS at, actor_id, message,
       ${personSql()} AS actor_name
     FROM drive_pings LEFT JOIN users ON users.id = actor_id
     WHERE user_id = :userId AND seen_at IS NULL GROUP BY node_id ORDER BY at DESC`,
    { userId: user.id }
  );
  const summaries = rows.flatMap((row) => {
    const rights = visit.viewer.rightsOn(row.node_id);
    if (!rights || rights.isTrashed || !(rights.mask & read)) return [];
    const { workspace, path, sharedRoot } = rights;
    const isOwn = workspace.company_id === company.id;
    if (!isOwn && sharedRoot?.companyId !== company.id) return [];
    const ancestors = path.slice(1).filter(({ id }) => (visit.viewer.rightsOn(id)?.mask ?? 0) & read);
    return [
      {
        node_id: String(row.node_id),
        node_name: path[0]!.name,
        unseen_count: row.count,
        latest_ping_at: row.at,
        latest_actor_id: row.actor_id ?? '',
        latest_actor_name: row.actor_name,
        latest_message: row.message,
        workspace_id: String(workspace.id),
        ancestor_node_ids: ancestors.map(({ id }) => String(id)).reverse(),
        access_scope: isOwn ? ('workspace' as const) : ('shared' as const),
        shared_root_id: isOwn ? '' : String(sharedRoot!.nodeId)
      }
    ];
  });
  return { summaries, total: summaries.reduce((sum, { unseen_count: count }) => sum + count, 0) };
});

/** People of the node's company, and of the companies that share the folder, who may see it. */
function listReaders({ db, viewer, now }: Visit, node: Found) {
  const companies = new Set([node.workspace.company_id]);
  for (const { id } of node.path) {
    const shares = db.all<{ company_id: string }>(
      'SELECT company_id FROM drive_folder_shares WHERE node_id = :id',
      { id }
    );
    for (const share of shares) companies.add(share.company_id);
  }
  const people = db.all<User>(
    `SELECT DISTINCT users.id, username, email, first_name, last_name, type
     FROM members JOIN users ON users.id = members.user_id
     WHERE members.company_id IN (SELECT value FROM json_each(:companies)) AND disabled_at IS NULL
     ORDER BY first_name, last_name, users.id`,
    { companies: JSON.stringify([...companies]) }
  );
  return people.flatMap((user) => {
    const reader = new Viewer(db, { kind: 'person', user, sessionId: '' }, now);
    const rights = user.id === viewer.userId ? undefined : reader.rightsAt(node);
    if (!rights || !(rights.mask & read)) return [];
    return [{ user, sharedRoot: rights.sharedRoot }];
  });
}

handle(listPingCandidates, (call) => {
  const { q = '', limit = 100, cursor } = call.query;
  const visit = visitOf(call);
  const wanted = foldText(q);
  const found = listReaders(visit, findNode(visit, call.params.nodeId))
    .map(({ user }) => user)
    .filter((user) => foldText(`${personName(user)} ${user.username} ${user.email}`).includes(wanted));
  const start = Number(cursor) || 0;
  return {
    candidates: found.slice(start, start + limit).map((user) => ({
      user_id: user.id,
      username: personName(user),
      email: user.email
    })),
    next_cursor: start + limit < found.length ? String(start + limit) : null
  };
});

type NewPing = { user: User; sharedRoot?: Rights['sharedRoot']; message: string };

/** He sees it beside the file and among his notifications. */
export function addPing(
  { db, now }: Visit,
  node: Pick<Found, 'row' | 'workspace'>,
  from: User,
  { user, sharedRoot, message }: NewPing
) {
  db.insert('drive_pings', {
    id: newId(),
    node_id: node.row.id,
    user_id: user.id,
    actor_id: from.id,
    message,
    at: now
  });
  emit(db, 'drive.pinged', {
    company_id: sharedRoot?.companyId ?? node.workspace.company_id,
    node_id: String(node.row.id),
    workspace_id: String(node.workspace.id),
    name: node.row.name,
    shared_root_id: sharedRoot ? String(sharedRoot.nodeId) : '',
    user_id: user.id,
    actor_id: from.id,
    actor_name: personName(from),
    message
  });
}

handle(pingColleagues, (call) => {
  const { user } = call;
  const visit = visitOf(call);
  const node = findNode(visit, call.params.nodeId);
  const readers = new Map(listReaders(visit, node).map((reader) => [reader.user.id, reader]));
  const message = call.body.message.trim();
  const wanted = [...new Set(call.body.user_ids)].map((id) => {
    const reader = readers.get(id);
    if (!reader) throw notFound('This colleague');
    return reader;
  });
  for (const reader of wanted) addPing(visit, node, user, { ...reader, message });
  return { sent: wanted.length };
});

handle(seeDocumentPings, (call) => {
  const { row } = findNode(visitOf(call), call.params.nodeId);
  call.db.run(
    'UPDATE drive_pings SET seen_at = :now WHERE user_id = :userId AND node_id = :nodeId AND seen_at IS NULL',
    { now: call.now, userId: call.user.id, nodeId: row.id }
  );
  settleNotifications(call.db, call.user.id, keyOf(row.id), call.now);
});
