import type { Notification, NotificationSubject } from '#contract/notifications.ts';
import { listCompanyAccess, userIdOf, type Caller } from '../core/access.ts';
import type { Database } from '../core/database.ts';

/** Whoever has lost access to a company no longer reads what it was told about it. */
const isMeant = (
  company: string
) => `user_id = :userId AND ${company} IN (SELECT value FROM json_each(:companyIds))
  AND (:companyId IS NULL OR ${company} = :companyId) AND (:type IS NULL OR notification_type = :type)`;

/** A group stands where its newest notification stands; the position tells both its moment and its id. */
const pageSql = (isUnread: boolean) => `
  WITH page AS MATERIALIZED (
    SELECT group_key, position, count, unread FROM notification_groups
      INDEXED BY ${isUnread ? 'notification_groups_unread' : 'notification_groups_by_position'}
    WHERE ${isMeant("coalesce(company_id, '')")} ${isUnread ? 'AND unread > 0' : ''}
      AND position < coalesce(:cursor, '~')
    ORDER BY position DESC LIMIT :limit)
  SELECT notifications.*, companies.name AS company_name, position,
    page.count AS group_count, page.unread AS group_unread_count,
    (SELECT json_group_array(id) FROM (
       SELECT id FROM notifications AS members
       WHERE members.user_id = :userId AND members.group_key = page.group_key
       ORDER BY occurred_at DESC LIMIT 100)) AS notification_ids
  FROM page JOIN notifications ON notifications.id = substr(position, 25)
  LEFT JOIN companies ON companies.id = notifications.company_id
  ORDER BY position DESC`;

type Row = Omit<
  Notification,
  keyof NotificationSubject | 'values' | 'desktop_notice' | 'is_read' | 'notification_ids'
> & {
  text_values: string;
  subject: string;
  desktop_notice: number;
  notification_ids: string;
  position: string;
};

type Wanted = {
  limit?: number;
  cursor?: string;
  notification_type?: string;
  company_id?: string;
  unread_only?: boolean;
};

export function listGroups(db: Database, caller: Caller, now: string, wanted: Wanted) {
  const { limit = 100, cursor, unread_only: isUnread = false } = wanted;
  const filter = {
    ...readableBy(db, caller, now),
    companyId: wanted.company_id,
    type: wanted.notification_type
  };
  const rows = db.all<Row>(pageSql(isUnread), { ...filter, cursor, limit: limit + 1 });
  const page = rows.slice(0, limit);
  return {
    notifications: page.map(toNotification),
    next_cursor: rows.length > limit ? page.at(-1)!.position : null,
    total_groups: countGroups(db, filter)[isUnread ? 'unread' : 'groups'],
    total_unread: countUnread(db, caller, now)
  };
}

export const countUnread = (db: Database, caller: Caller, now: string) =>
  countGroups(db, { ...readableBy(db, caller, now), companyId: undefined, type: undefined }).unread;

/** As they were counted when notifications came and were read. */
const countGroups = (db: Database, filter: Record<string, string | undefined>) =>
  db.one<{ groups: number; unread: number }>(
    `SELECT coalesce(SUM(groups), 0) AS groups, coalesce(SUM(unread), 0) AS unread
     FROM notification_counts WHERE ${isMeant('company')}`,
    filter
  )!;

function readableBy(db: Database, caller: Caller, now: string) {
  const companies = listCompanyAccess(db, caller, now);
  // What concerns the account itself has no company.
  return {
    userId: userIdOf(caller),
    companyIds: JSON.stringify(['', ...companies.map((company) => company.id)])
  };
}

function toNotification(row: Row): Notification {
  return {
    id: row.id,
    company_id: row.company_id,
    company_name: row.company_name,
    notification_type: row.notification_type,
    category: row.category,
    title: row.title,
    subtitle: row.subtitle,
    body: row.body,
    values: JSON.parse(row.text_values) as Notification['values'],
    importance: row.importance,
    desktop_notice: Boolean(row.desktop_notice),
    occurred_at: row.occurred_at,
    is_read: row.group_unread_count === 0,
    group_key: row.group_key,
    group_count: row.group_count,
    group_unread_count: row.group_unread_count,
    notification_ids: JSON.parse(row.notification_ids) as string[],
    ...(JSON.parse(row.subject) as NotificationSubject)
  };
}
