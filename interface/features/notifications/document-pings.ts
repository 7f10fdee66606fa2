import { listNotifications, type Notification } from '#contract/notifications.ts';
import type { DocumentPing } from '#core/document-ping.ts';
import { apiClient } from '#core/http.ts';
import { signedInUser } from '#core/tokens.svelte.ts';
import { groupNotifications } from './groups.ts';

const storagePrefix = 'velmora:document-ping:';
/** Opening a document takes seconds; whoever opens it later comes from somewhere else. */
const lifetime = 5 * 60_000;

export const isDocumentPing = (notification: Notification) =>
  notification.notification_type === 'document_ping';

export function pingFromNotification(notification: Notification): Omit<DocumentPing, 'capturedAt'> | null {
  if (!isDocumentPing(notification) || !notification.node_id) return null;
  const { data = {} } = notification;
  return {
    nodeId: notification.node_id,
    companyId: notification.company_id ?? '',
    actorId: firstText(notification, ['actor_id', 'sender_id']) || firstText(data, actorKeys('Id', 'id')),
    actorName:
      firstText(notification, ['actor_name', 'sender_name']) || firstText(data, actorKeys('Name', 'name')),
    message: firstText(data, ['message']),
    pingedAt: notification.occurred_at
  };
}

const actorKeys = (camel: string, snake: string) => [
  `actor${camel}`,
  `actor_${snake}`,
  `sender${camel}`,
  `sender_${snake}`
];

/** Reads a ping from any record that tells of one: a notification's, the drive's summary, or a stored hand-off. */
export function normalizeDocumentPing(record: object): DocumentPing | null {
  const nodeId = firstText(record, ['nodeId', 'node_id', 'documentId', 'document_id']);
  if (!nodeId) return null;
  const { capturedAt } = record as Partial<DocumentPing>;
  return {
    nodeId,
    companyId: firstText(record, ['companyId', 'company_id']),
    actorId: firstText(record, ['actorId', 'actor_id', 'latestActorId', 'latest_actor_id']),
    actorName: firstText(record, ['actorName', 'actor_name', 'latestActorName', 'latest_actor_name']),
    message: firstText(record, ['message', 'pingMessage', 'latestMessage', 'latest_message']),
    pingedAt: firstText(record, ['pingedAt', 'pinged_at', 'latestPingAt', 'latest_ping_at']) || null,
    capturedAt: typeof capturedAt === 'number' ? capturedAt : Date.now()
  };
}

/** Hands a ping over to the drive, which takes it when it opens the document. */
export function rememberDocumentPing(record: object | null) {
  const principalId = signedInUser();
  const ping = record && normalizeDocumentPing({ ...record, capturedAt: Date.now() });
  if (!ping || !principalId) return;
  try {
    localStorage.setItem(storagePrefix + principalId, JSON.stringify({ ...ping, principalId }));
  } catch {
    // Without storage the document opens all the same.
  }
}

/** The ping of a document that is being opened. It is given once. */
export function consumeDocumentPing(nodeId: string, companyId = ''): DocumentPing | null {
  const principalId = signedInUser();
  if (!nodeId || !principalId) return null;
  try {
    forgetOldPings();
    const key = storagePrefix + principalId;
    const ping = readPing(key);
    const isOther = ping?.nodeId !== nodeId || (companyId && ping.companyId && ping.companyId !== companyId);
    if (!ping || isOther) return null;
    localStorage.removeItem(key);
    return ping;
  } catch {
    return null;
  }
}

function forgetOldPings() {
  for (const key of Object.keys(localStorage).filter((name) => name.startsWith(storagePrefix))) {
    const ping = readPing(key);
    if (!ping || Date.now() - ping.capturedAt > lifetime) localStorage.removeItem(key);
  }
}

function readPing(key: string) {
  try {
    const record = JSON.parse(localStorage.getItem(key) ?? '') as { principalId?: string };
    return storagePrefix + record.principalId === key ? normalizeDocumentPing(record) : null;
  } catch {
    return null;
  }
}

/** The pings of one company that the user hasn't seen yet. */
export async function listDocumentPings(
  companyId: string,
  { limit, cursor }: { limit?: number; cursor?: string } = {}
) {
  const company_id = companyId.trim();
  if (!company_id) return { notifications: [], nextCursor: null, total: 0 };
  const answer = await apiClient.call(listNotifications, {
    query: {
      limit: Math.min(Math.max(limit || 100, 1), 100),
      notification_type: 'document_ping',
      company_id,
      unread_only: true,
      ...(cursor?.trim() && { cursor: cursor.trim() })
    },
    headers: { company_id }
  });
  const notifications = groupNotifications(answer.notifications).filter(
    (group) => isDocumentPing(group) && group.group_unread_count > 0 && group.company_id === company_id
  );
  return {
    notifications,
    nextCursor: answer.next_cursor,
    total: answer.total_groups || notifications.length
  };
}

function firstText(record: object, names: string[]) {
  const fields = record as Record<string, unknown>;
  return names.map((name) => String(fields[name] ?? '').trim()).find(Boolean) ?? '';
}
