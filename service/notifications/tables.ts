import { defineTables } from '../core/database.ts';

/** The index holds all that grouping needs: every open page asks for its groups once a minute. */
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
   ) WITHOUT ROWID;`
]);
