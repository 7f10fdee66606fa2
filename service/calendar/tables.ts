import { defineTables } from '../core/database.ts';

defineTables('calendar', [
  `CREATE TABLE calendar_events (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     title TEXT NOT NULL, description TEXT NOT NULL,
     start_date TEXT NOT NULL, start_time TEXT NOT NULL, end_date TEXT NOT NULL, end_time TEXT NOT NULL,
     all_day INTEGER NOT NULL, color TEXT NOT NULL,
     drive_node_ids TEXT NOT NULL, links TEXT NOT NULL, participants TEXT NOT NULL,
     version INTEGER NOT NULL DEFAULT 1, created_at TEXT NOT NULL
   );
   CREATE INDEX calendar_events_by_end ON calendar_events (company_id, end_date);

   CREATE TABLE google_accounts (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
     google_email TEXT NOT NULL COLLATE NOCASE, refresh_token TEXT NOT NULL, connected_at TEXT NOT NULL,
     UNIQUE (company_id, user_id, google_email)
   );

   CREATE TABLE linked_calendars (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     account_id TEXT NOT NULL REFERENCES google_accounts (id) ON DELETE CASCADE,
     google_calendar_id TEXT NOT NULL, name TEXT NOT NULL, is_default INTEGER NOT NULL,
     UNIQUE (company_id, google_calendar_id)
   );`,
  // The tokens once lay there as they are, and must not stay behind in emptied places of the file.
  (db) => {
    db.run('PRAGMA secure_delete = ON');
    for (const { id, token } of db.all<{ id: string; token: string }>(
      'SELECT id, refresh_token AS token FROM google_accounts'
    )) {
      db.update('google_accounts', id, { refresh_token: db.vault.seal(token) });
    }
  }
]);
