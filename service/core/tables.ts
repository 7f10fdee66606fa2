/*
 * Declares the SQL for the service's shared tables, among them jobs, mails, the audit log and
 * error reports, and the changes made to them since. It exports nothing: importing it makes the
 * calls, which is why `service.ts` imports it for its effect alone. The list builds the tables up,
 * and the two dated steps after it rely on its result, one adding to `operations`, the other
 * updating `jobs` by the `start_at` that the list adds.
 */
import { defineStep, defineTables } from './database.ts';
import { defineFileReference } from './files.ts';

// Order matters, as later entries use what earlier ones made. Attachments are copied out of their
// JSON column before it is dropped: a list of two gives rows with place 0 and 1, '[]' gives none.
// Likewise `waiting_events` goes only after both inserts have read it; without HAVING, an empty
// table would still yield one job, its id NULL. The default '' of `start_at` sorts before every
// ISO time, so such jobs count as due at once. `once_key` is unique per type, but any number of
// jobs may have none.
defineTables('core', [
  `CREATE TABLE settings (name TEXT PRIMARY KEY, value TEXT NOT NULL);

   CREATE TABLE waiting_events (id INTEGER PRIMARY KEY, name TEXT NOT NULL, data TEXT NOT NULL);

   CREATE TABLE audit_log (
     id TEXT PRIMARY KEY, at TEXT NOT NULL, company_id TEXT, user_id TEXT, session_id TEXT,
     action TEXT NOT NULL, path TEXT NOT NULL, details TEXT NOT NULL, ip TEXT, user_agent TEXT
   );
   CREATE INDEX audit_log_by_company ON audit_log (company_id, at);

   CREATE TABLE operations (
     caller TEXT NOT NULL, operation_id TEXT NOT NULL, action TEXT NOT NULL, answer TEXT NOT NULL, at TEXT NOT NULL,
     PRIMARY KEY (caller, operation_id, action)
   ) WITHOUT ROWID;

   CREATE TABLE jobs (
     id TEXT PRIMARY KEY, type TEXT NOT NULL, company_id TEXT, user_id TEXT, status TEXT NOT NULL,
     progress INTEGER NOT NULL DEFAULT 0, counters TEXT NOT NULL DEFAULT '[]', logs TEXT NOT NULL DEFAULT '[]',
     can_stop INTEGER NOT NULL DEFAULT 1, input TEXT NOT NULL, result TEXT,
     created_at TEXT NOT NULL, finished_at TEXT
   );
   CREATE INDEX jobs_by_company ON jobs (company_id, created_at);

   CREATE TABLE mails (
     id TEXT PRIMARY KEY, at TEXT NOT NULL, recipient TEXT NOT NULL, subject TEXT NOT NULL, text TEXT NOT NULL
   );

   CREATE TABLE error_reports (
     id TEXT PRIMARY KEY, at TEXT NOT NULL, fingerprint TEXT NOT NULL, request_id TEXT NOT NULL,
     method TEXT NOT NULL, path TEXT NOT NULL, stack TEXT NOT NULL, user_id TEXT, company_id TEXT, description TEXT
   );`,
  `ALTER TABLE mails ADD COLUMN attachments TEXT NOT NULL DEFAULT '[]';`,
  'CREATE INDEX jobs_by_status ON jobs (status);',
  `CREATE TABLE mail_attachments (
     mail_id TEXT NOT NULL, place INTEGER NOT NULL, name TEXT NOT NULL, type TEXT NOT NULL, hash TEXT NOT NULL,
     PRIMARY KEY (mail_id, place)
   ) WITHOUT ROWID;
   CREATE INDEX mail_attachments_by_hash ON mail_attachments (hash);
   INSERT INTO mail_attachments
     SELECT mails.id, key, value ->> 'name', value ->> 'type', value ->> 'hash' FROM mails, json_each(attachments);
   ALTER TABLE mails DROP COLUMN attachments;`,
  `ALTER TABLE jobs ADD COLUMN start_at TEXT NOT NULL DEFAULT '';
   ALTER TABLE jobs ADD COLUMN tries INTEGER NOT NULL DEFAULT 0;
   ALTER TABLE jobs ADD COLUMN once_key TEXT;
   CREATE UNIQUE INDEX jobs_by_key ON jobs (type, once_key) WHERE once_key IS NOT NULL;
   DROP INDEX jobs_by_status;
   CREATE INDEX jobs_in_line ON jobs (status, type, start_at);
   DROP INDEX jobs_by_company;
   CREATE INDEX jobs_by_company ON jobs (company_id, type, created_at);

   CREATE TABLE unsettled_files (hash TEXT PRIMARY KEY) WITHOUT ROWID;
   INSERT INTO unsettled_files SELECT DISTINCT data ->> 'hash' FROM waiting_events WHERE name = 'file.dropped';
   INSERT INTO jobs (id, type, status, input, created_at)
     SELECT 'waiting-event-' || MIN(id), 'EXCHANGE_CLOCK', 'queued', 'null', strftime('%Y-%m-%dT%H:%M:%fZ', 'now')
     FROM waiting_events WHERE name = 'invoice.issued' HAVING COUNT(*) > 0;
   DROP TABLE waiting_events;`,
  // Here, since older steps of other features start jobs.
  `ALTER TABLE jobs ADD COLUMN line TEXT NOT NULL DEFAULT '';
   UPDATE jobs SET line = coalesce(company_id, '') WHERE finished_at IS NULL;
   DROP INDEX jobs_in_line;
   CREATE INDEX jobs_in_line ON jobs (type, line, start_at) WHERE status = 'queued';
   CREATE INDEX jobs_by_time ON jobs (start_at, type, line) WHERE status = 'queued';
   CREATE INDEX jobs_under_way ON jobs (status) WHERE status IN ('running', 'cancelling');`
]);

// Operations from before this column can't tell what was asked for.
defineStep(
  '2027-01-01 core: operations know what was asked for',
  'ALTER TABLE operations ADD COLUMN wish TEXT'
);

// These look each minute. Older versions didn't note when they had put it off, so that nobody saw the clock's fault.
defineStep(
  '2027-01-15 core: mailboxes that a clock ahead has stopped are looked at again',
  `UPDATE jobs SET start_at = strftime('%Y-%m-%dT%H:%M:%fZ', 'now')
   WHERE type = 'EMAIL_SYNC' AND status = 'queued' AND start_at > strftime('%Y-%m-%dT%H:%M:%fZ', 'now', '+1 hour')`
);

// The hash is what an attachment's row keeps of its file; the content lies elsewhere. Both names
// must match the table created above, so renaming either there means changing it here. The primary
// key begins with `mail_id`, so finding rows by hash needs the separate index.
defineFileReference('mail_attachments', 'hash');
