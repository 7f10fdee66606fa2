import { defineTables } from '../core/database.ts';

const count = (group: 'old' | 'new', by: 1 | -1) => `
  INSERT INTO notification_counts
    SELECT id, coalesce(${group}.company_id, ''), ${group}.notification_type, ${by}, ${by} * (${group}.unread > 0)
    FROM users WHERE id = ${group}.user_id
  ON CONFLICT DO UPDATE SET groups = groups + excluded.groups, unread = unread + excluded.unread;`;

/** Every open page asks for its groups once a minute, so that each group has a row of its own. */
defineTables('notifications', [
  `CREATE TABLE notifications (
     id TEXT PRIMARY KEY, user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
     company_id TEXT REFERENCES companies (id) ON DELETE CASCADE,
     notification_type TEXT NOT NULL, category TEXT NOT NULL, group_key TEXT NOT NULL,
     title TEXT NOT NULL, subtitle TEXT NOT NULL, body TEXT NOT NULL, text_values TEXT NOT NULL,
     importance TEXT NOT NULL, desktop_notice INTEGER NOT NULL, subject TEXT NOT NULL,
     occurred_at TEXT NOT NULL, read_at TEXT
   );
   CREATE INDEX notifications_by_group
     ON notifications (user_id, group_key, occurred_at, id, read_at, company_id, notification_type);

   CREATE TABLE notification_preferences (
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     category TEXT NOT NULL, delivery TEXT NOT NULL,
     PRIMARY KEY (user_id, company_id, category)
   ) WITHOUT ROWID;`,
  `CREATE TABLE notification_groups (
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE, group_key TEXT NOT NULL,
     -- Of the newest notification; the position tells both its moment and its id.
     position TEXT NOT NULL, company_id TEXT, notification_type TEXT NOT NULL,
     count INTEGER NOT NULL, unread INTEGER NOT NULL,
     PRIMARY KEY (user_id, group_key)
   ) WITHOUT ROWID;
   INSERT INTO notification_groups
     SELECT user_id, group_key, MAX(occurred_at || id), company_id, notification_type, COUNT(*), SUM(read_at IS NULL)
     FROM notifications GROUP BY user_id, group_key;
   CREATE INDEX notification_groups_by_position
     ON notification_groups (user_id, position, company_id, notification_type);
   CREATE INDEX notification_groups_unread
     ON notification_groups (user_id, position, company_id, notification_type) WHERE unread > 0;
   DROP INDEX notifications_by_group;
   CREATE INDEX notifications_by_group ON notifications (user_id, group_key, occurred_at, id);
   CREATE INDEX notifications_unread ON notifications (user_id, occurred_at) WHERE read_at IS NULL;

   CREATE TABLE notification_counts (
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
     -- Empty for what concerns the account itself.
     company TEXT NOT NULL, notification_type TEXT NOT NULL, groups INTEGER NOT NULL, unread INTEGER NOT NULL,
     PRIMARY KEY (user_id, company, notification_type)
   ) WITHOUT ROWID;
   INSERT INTO notification_counts
     SELECT user_id, coalesce(company_id, ''), notification_type, COUNT(*), SUM(unread > 0)
     FROM notification_groups GROUP BY user_id, company_id, notification_type;
   CREATE TRIGGER notification_group_added AFTER INSERT ON notification_groups BEGIN
     ${count('new', 1)}
   END;
   CREATE TRIGGER notification_group_changed AFTER UPDATE OF unread, notification_type ON notification_groups
   WHEN (old.unread > 0, old.notification_type) <> (new.unread > 0, new.notification_type) BEGIN
     ${count('old', -1)} ${count('new', 1)}
   END;
   CREATE TRIGGER notification_group_deleted AFTER DELETE ON notification_groups BEGIN
     ${count('old', -1)}
   END;

   CREATE TRIGGER notification_added AFTER INSERT ON notifications BEGIN
     INSERT INTO notification_groups
       VALUES (new.user_id, new.group_key, new.occurred_at || new.id, new.company_id, new.notification_type, 1,
         new.read_at IS NULL)
     ON CONFLICT DO UPDATE SET count = count + 1, unread = unread + excluded.unread,
       notification_type = iif(excluded.position > position, excluded.notification_type, notification_type),
       position = max(position, excluded.position);
   END;
   CREATE TRIGGER notification_read AFTER UPDATE OF read_at ON notifications
   WHEN (old.read_at IS NULL) <> (new.read_at IS NULL) BEGIN
     UPDATE notification_groups SET unread = unread + iif(new.read_at IS NULL, 1, -1)
     WHERE user_id = new.user_id AND group_key = new.group_key;
   END;
   CREATE TRIGGER notification_deleted AFTER DELETE ON notifications BEGIN
     DELETE FROM notification_groups
     WHERE user_id = old.user_id AND group_key = old.group_key AND count = 1;
     UPDATE notification_groups SET count = count - 1, unread = unread - (old.read_at IS NULL),
       position = (SELECT MAX(occurred_at || id) FROM notifications
                   WHERE user_id = old.user_id AND group_key = old.group_key)
     WHERE user_id = old.user_id AND group_key = old.group_key;
   END;`
]);
