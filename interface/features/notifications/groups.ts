import type { Notification } from '#contract/notifications.ts';

export const timestampOf = (notification: Notification) => Date.parse(notification.occurred_at) || 0;

/** One entry for each group key, newest first. The newest notification of a group speaks for all of it. */
export function groupNotifications(list: unknown): Notification[] {
  const groups = new Map<string, Notification>();
  const seen = new Set<string>();
  for (const entry of Array.isArray(list) ? (list as Notification[]) : []) {
    const id = String(entry?.id ?? '').trim();
    if (!id || seen.has(id)) continue;
    seen.add(id);
    const known = groups.get(entry.group_key);
    groups.set(entry.group_key, known ? merge(known, entry) : entry);
  }
  return [...groups.values()].sort((a, b) => timestampOf(b) - timestampOf(a));
}

function merge(known: Notification, entry: Notification): Notification {
  const newest = timestampOf(entry) > timestampOf(known) ? entry : known;
  const count = known.group_count + entry.group_count;
  const unread = Math.min(count, known.group_unread_count + entry.group_unread_count);
  return {
    ...newest,
    group_count: count,
    group_unread_count: unread,
    notification_ids: [...new Set([...known.notification_ids, ...entry.notification_ids])],
    is_read: unread === 0
  };
}
