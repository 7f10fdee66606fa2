import type { Notification, NotificationSubject } from '#contract/notifications.ts';
import { listCompanyAccess, type User } from '../core/access.ts';
import type { Database } from '../core/database.ts';

/** Whoever has lost access to a company no longer reads what it was told about it. */
const readable = `user_id = :userId
  AND (company_id IS NULL OR company_id IN (SELECT value FROM json_each(:companyIds)))`;

const groupsSql = `
  SELECT group_key, COUNT(*) AS group_count, SUM(read_at IS NULL) AS group_unread_count,
    MAX(occurred_at || id) AS position
  FROM notifications
  WHERE ${readable} AND (:companyId IS NULL OR company_id = :companyId)
    AND (:type IS NULL OR notification_type = :type)
  GROUP BY group_key HAVING :unreadOnly = 0 OR group_unread_count > 0`;

/** A group stands where its newest notification stands; the position tells both its moment and its id. */
const pageSql = `
  WITH groups AS (${groupsSql})
  SELECT notifications.*, companies.name AS company_name, group_count, group_unread_count, position,
    (SELECT json_group_array(id) FROM (
       SELECT id FROM notifications AS members
       WHERE members.user_id = :userId AND members.group_key = groups.group_key
       ORDER BY occurred_at DESC LIMIT 100)) AS notification_ids
  FROM groups JOIN notifications ON notifications.id = substr(position, 25)
  LEFT JOIN companies ON companies.id = notifications.company_id
  WHERE :cursor IS NULL OR position < :cursor
  ORDER BY position DESC LIMIT :limit`;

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

export function listGroups(db: Database, user: User, now: string, wanted: Wanted) {
  const { limit = 100, cursor } = wanted;
  const filter = {
    ...readableBy(db, user, now),
    companyId: wanted.company_id,
    type: wanted.notification_type,
    unreadOnly: wanted.unread_only ?? false
  };
  const rows = db.all<Row>(pageSql, { ...filter, cursor, limit: limit + 1 });
  const total = db.one<{ count: number }>(`SELECT COUNT(*) AS count FROM (${groupsSql})`, filter)!;
  const page = rows.slice(0, limit);
  return {
    notifications: page.map(toNotification),
    next_cursor: rows.length > limit ? page.at(-1)!.position : null,
    total_groups: total.count,
    total_unread: countUnread(db, user, now)
  };
}

export function countUnread(db: Database, user: User, now: string) {
  return db.one<{ count: number }>(
    `SELECT COUNT(DISTINCT group_key) AS count FROM notifications WHERE ${readable} AND read_at IS NULL`,
    readableBy(db, user, now)
  )!.count;
}

function readableBy(db: Database, user: User, now: string) {
  const companies = listCompanyAccess(db, user, now);
  return { userId: user.id, companyIds: JSON.stringify(companies.map((company) => company.id)) };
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
