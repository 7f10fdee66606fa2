import { v7 as newId } from 'uuid';
import type { DeliveryMode, Notification, NotificationSubject } from '#contract/notifications.ts';
import { notificationCategory } from '#domain/notification-category.ts';
import type { Database } from '../core/database.ts';
import { during, type EventMap } from '../core/events.ts';

type EventName = keyof EventMap & string;

/** What one notification says beyond its title, and where it leads. */
type Content = Partial<Pick<Notification, 'subtitle' | 'body' | 'values' | 'importance'>> &
  NotificationSubject;

/** A row of the table: who hears of an event, and in which words. */
export type NotificationRow<Data> = {
  /** The kind by which pages tell notifications apart, such as "invoice_received". */
  type: string;
  /** Only where the type doesn't tell what it is about. */
  category?: Notification['category'];
  /** A message key of the page, filled with the content's `values`. */
  title: string;
  /** None for what concerns the account and not a company. */
  company: (data: Data) => string | null;
  /** For events that mean one thing or another: each meaning has its own row. */
  when?: (data: Data, db: Database) => boolean;
  receivers: (data: Data, db: Database) => string[];
  /** Notifications of one company with the same key are one entry of the list. */
  groupKey: (data: Data) => string;
  content?: (data: Data, db: Database) => Content;
};

type Summary = { companyId: string | null; subtitle: string };
/** Of each row: what it is about, for those who are told by other ways than a notification. */
export const notificationTable: {
  event: string;
  title: string;
  summarise: (data: unknown, db: Database) => Summary;
}[] = [];

/** Adds a row to the table of what users are told. It stands beside the event in the event's own feature. */
export function notifyOn<Name extends EventName>(event: Name, row: NotificationRow<EventMap[Name]>) {
  notificationTable.push({
    event,
    title: row.title,
    summarise: (data, db) => ({
      companyId: row.company(data as EventMap[Name]),
      subtitle: row.content?.(data as EventMap[Name], db).subtitle ?? ''
    })
  });
  during(event, (db, data) => {
    if (row.when?.(data, db) ?? true) notify(db, row, data);
  });
}

export function notify<Data>(
  db: Database,
  row: NotificationRow<Data>,
  data: Data,
  // The moment of writing and not of the call: a poll in between would take a late one for known.
  at = new Date().toISOString()
) {
  const {
    subtitle = '',
    body = '',
    values = {},
    importance = 'normal',
    ...subject
  } = row.content?.(data, db) ?? {};
  const companyId = row.company(data);
  const category = notificationCategory({ category: row.category, notification_type: row.type });
  for (const userId of new Set(row.receivers(data, db))) {
    const delivery = deliveryOf(db, userId, companyId, category);
    if (delivery === 'off') continue;
    db.insert('notifications', {
      id: newId(),
      user_id: userId,
      company_id: companyId,
      notification_type: row.type,
      category,
      group_key: [companyId, row.groupKey(data)].filter(Boolean).join(':'),
      title: row.title,
      subtitle,
      body,
      text_values: JSON.stringify(values),
      importance,
      desktop_notice: delivery === 'notice',
      subject: JSON.stringify(subject),
      occurred_at: at
    });
  }
}

/** Whoever has seen what a notification is about needn't open it any more. */
export function settleNotifications(db: Database, userId: string, groupKey: string, now: string) {
  db.run(
    `UPDATE notifications SET read_at = :now
     WHERE user_id = :userId AND read_at IS NULL AND substr(group_key, -length(:groupKey)) = :groupKey`,
    { userId, groupKey, now }
  );
}

function deliveryOf(db: Database, userId: string, companyId: string | null, category: string): DeliveryMode {
  const chosen = db.one<{ delivery: DeliveryMode }>(
    `SELECT delivery FROM notification_preferences
     WHERE user_id = :userId AND company_id = :companyId AND category = :category`,
    { userId, companyId, category }
  );
  return chosen?.delivery ?? 'notice';
}
