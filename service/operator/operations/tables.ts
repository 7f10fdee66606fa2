/*
 * Defines the tables and indexes behind the operator's pages, as named steps that are registered
 * when the module is loaded; presence.ts imports it for that effect alone. The steps build on each
 * other: the last one replaces indexes that the second has made, so their order matters.
 */
import { defineStep } from '../../core/database.ts';

// People start with the last activity of their sessions, or NULL without one, while companies
// start with NULL until the first visit. company_id in active_days has no foreign key, because ''
// is a value there. The index by user and day serves the question whether somebody was already
// counted that day. Deleting a user removes his rows in active_days but leaves the sums in
// active_people as they were.
defineStep(
  '2027-01-01 operations: it is known who is at work',
  `ALTER TABLE users ADD COLUMN last_active_at TEXT;
   UPDATE users SET last_active_at = (SELECT max(last_activity_at) FROM sessions WHERE user_id = users.id);
   CREATE INDEX users_by_activity ON users (type, last_active_at);
   CREATE INDEX users_by_age ON users (created_at);
   ALTER TABLE companies ADD COLUMN last_active_at TEXT;
   CREATE INDEX companies_by_activity ON companies (last_active_at);

   -- One row for each person, company and day. Without a company: the picker, the account.
   CREATE TABLE active_days (
     company_id TEXT NOT NULL, user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
     day TEXT NOT NULL, last_at TEXT NOT NULL,
     PRIMARY KEY (company_id, user_id, day)
   ) WITHOUT ROWID;
   CREATE INDEX active_days_by_user ON active_days (user_id, day);
   CREATE INDEX active_days_by_day ON active_days (day, company_id);
   -- Counted along, since the rows above are millions. Operators are left out.
   CREATE TABLE active_people (day TEXT PRIMARY KEY, people INTEGER NOT NULL) WITHOUT ROWID;`
);

// Neither company_id nor user_id refers to its table, so an event outlasts both. SQLite uses an
// index with a WHERE only if the query itself implies that condition, so queries for failures have
// to say outcome <> 'success', and for the first of these is_repeated = 0 too.
defineStep(
  '2027-01-01 operations: what happens is kept for operators',
  `CREATE TABLE activity_events (
     number INTEGER PRIMARY KEY, id TEXT NOT NULL UNIQUE, at TEXT NOT NULL,
     company_id TEXT, user_id TEXT, outcome TEXT NOT NULL CHECK (outcome IN ('success', 'failure', 'denied')),
     -- The call as the contract has it, or the kind of a job.
     action TEXT NOT NULL, path TEXT NOT NULL, status INTEGER NOT NULL, code TEXT NOT NULL,
     subject TEXT NOT NULL, duration_ms INTEGER, request_id TEXT NOT NULL,
     ip TEXT NOT NULL, ip_city TEXT NOT NULL DEFAULT '', user_agent TEXT NOT NULL,
     -- Like failures within a few seconds are one row.
     count INTEGER NOT NULL,
     -- A later one of the same kind stands for it.
     is_repeated INTEGER NOT NULL DEFAULT 0,
     -- Of a success both lie in the audit log's entry of the same id.
     metadata TEXT, changes TEXT
   );
   CREATE INDEX activity_events_by_time ON activity_events (at);
   CREATE INDEX activity_events_by_company ON activity_events (company_id, at);
   CREATE INDEX activity_faults_last ON activity_events (company_id, action)
     WHERE outcome <> 'success' AND is_repeated = 0;
   CREATE INDEX activity_faults_alike ON activity_events (action, company_id, at, status, code, count)
     WHERE outcome <> 'success';
   CREATE INDEX activity_faults_by_time ON activity_events (at, outcome, action, status, code, company_id, count)
     WHERE outcome <> 'success';`
);

// With a company go its calls and months; with a user only the name on the call, so the company's
// count stays right. The counters default to 0, so a row can be started by whichever is counted
// first. The table api_key_calls must exist before this step, which only adds an index to it.
defineStep(
  '2027-01-01 operations: what companies use is counted',
  `-- Who has asked the drive a question and when, never what.
   CREATE TABLE ai_calls (
     number INTEGER PRIMARY KEY, at TEXT NOT NULL,
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     user_id TEXT REFERENCES users (id) ON DELETE SET NULL
   );
   CREATE INDEX ai_calls_by_company ON ai_calls (company_id, at);
   CREATE INDEX ai_calls_by_user ON ai_calls (user_id);

   CREATE TABLE company_months (
     month TEXT NOT NULL, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     -- As they were at the end of the month; null while it lasts.
     drive_bytes INTEGER, mail_bytes INTEGER,
     signatures INTEGER NOT NULL DEFAULT 0, ai_calls INTEGER NOT NULL DEFAULT 0,
     ocr_pages INTEGER NOT NULL DEFAULT 0, ocr_documents INTEGER NOT NULL DEFAULT 0,
     PRIMARY KEY (month, company_id)
   ) WITHOUT ROWID;
   CREATE INDEX company_months_by_company ON company_months (company_id, month);
   CREATE INDEX api_key_calls_by_day ON api_key_calls (day, company_id, calls, errors);`
);

// The names stay the same, so each index has to be dropped before it is made anew, or CREATE INDEX
// would fail. With user_id ahead of the time, the rows of one person for one action and company
// lie together in time order and can be read without sorting.
defineStep(
  '2027-01-02 operations: like failures of one person are counted together',
  `DROP INDEX activity_faults_last;
   CREATE INDEX activity_faults_last ON activity_events (company_id, action, user_id, at, subject)
     WHERE outcome <> 'success' AND is_repeated = 0;
   DROP INDEX activity_faults_alike;
   CREATE INDEX activity_faults_alike ON activity_events (action, company_id, user_id, at, subject, status, code, count)
     WHERE outcome <> 'success';
   DROP INDEX activity_faults_by_time;
   CREATE INDEX activity_faults_by_time
     ON activity_events (at, outcome, action, status, code, user_id, company_id, count) WHERE outcome <> 'success';`
);
