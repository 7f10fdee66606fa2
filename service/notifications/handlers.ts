import {
  changeDeliveryPreferences,
  getDeliveryPreferences,
  listNotifications,
  readAllNotifications,
  readNotification,
  readNotificationGroup,
  type DeliveryMode,
  type DeliveryPreferences
} from '#contract/notifications.ts';
import { notificationCategories, type NotificationCategory } from '#domain/notification-category.ts';
import { handle } from '../core/handle.ts';
import { notFound } from '../core/refusal.ts';
import { countUnread, listGroups } from './list.ts';
import './tables.ts';

handle(listNotifications, ({ db, caller, now, query }) => listGroups(db, caller, now, query));

handle(readNotification, ({ db, user, caller, now, params }) => {
  const found = db.run(
    'UPDATE notifications SET read_at = coalesce(read_at, :now) WHERE id = :id AND user_id = :userId',
    { now, id: params.notificationId, userId: user.id }
  );
  if (!found) throw notFound('This notification');
  return { total_unread: countUnread(db, caller, now) };
});

handle(readNotificationGroup, ({ db, user, caller, now, params, query }) => {
  db.run(
    `UPDATE notifications SET read_at = :now
     WHERE user_id = :userId AND group_key = :groupKey AND read_at IS NULL
       AND (:companyId IS NULL OR company_id = :companyId)`,
    { now, userId: user.id, groupKey: params.groupKey, companyId: query.company_id }
  );
  return { total_unread: countUnread(db, caller, now) };
});

handle(readAllNotifications, ({ db, user, caller, now, body }) => {
  db.run(
    'UPDATE notifications SET read_at = :now WHERE user_id = :userId AND read_at IS NULL AND occurred_at <= :until',
    { now, userId: user.id, until: body.until }
  );
  return { total_unread: countUnread(db, caller, now) };
});

handle(getDeliveryPreferences, ({ db, user, company }) => {
  const chosen = db.all<{ category: NotificationCategory; delivery: DeliveryMode }>(
    'SELECT category, delivery FROM notification_preferences WHERE user_id = :userId AND company_id = :companyId',
    { userId: user.id, companyId: company.id }
  );
  return Object.fromEntries(
    notificationCategories.map((category) => [
      category,
      chosen.find((choice) => choice.category === category)?.delivery ?? 'notice'
    ])
  ) as DeliveryPreferences;
});

handle(changeDeliveryPreferences, ({ db, user, company, body }) => {
  for (const [category, delivery] of Object.entries(body)) {
    db.run(
      `INSERT OR REPLACE INTO notification_preferences (user_id, company_id, category, delivery)
       VALUES (:userId, :companyId, :category, :delivery)`,
      { userId: user.id, companyId: company.id, category, delivery }
    );
  }
});
