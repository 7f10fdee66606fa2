import { defineStep } from '../core/database.ts';
import '../asset-assurance/tables.ts';
import '../drive/tables.ts';

defineStep(
  '2027-01-01 assistants: what users let them do',
  `CREATE TABLE assistant_requests (
     id TEXT PRIMARY KEY, details TEXT NOT NULL, ends_at TEXT NOT NULL
   ) WITHOUT ROWID;
   -- Each is a key of its company, which ends it there. The key itself is known to nobody.
   CREATE TABLE assistant_connections (
     key_id TEXT PRIMARY KEY REFERENCES api_keys (id) ON DELETE CASCADE,
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
     client_id TEXT NOT NULL, tools TEXT NOT NULL, grants TEXT NOT NULL,
     -- The code by which the program begins, once.
     code_hash TEXT NOT NULL UNIQUE, code_ends_at TEXT NOT NULL, challenge TEXT NOT NULL, redirect_uri TEXT NOT NULL,
     refresh_hash TEXT UNIQUE, previous_hash TEXT, replaced_at TEXT
   );
   CREATE INDEX assistant_connections_by_user ON assistant_connections (user_id);
   CREATE INDEX assistant_connections_by_previous ON assistant_connections (previous_hash);`
);

defineStep(
  '2027-01-01 assistants: with portfolios',
  `ALTER TABLE assistant_connections ADD COLUMN portfolios TEXT NOT NULL DEFAULT '{"portfolio_ids":[],"parts":[]}';`
);

defineStep(
  '2027-01-01 assistants: with their own pace',
  'UPDATE api_keys SET rate_limit = 300 WHERE id IN (SELECT key_id FROM assistant_connections)'
);

defineStep(
  '2027-01-07 assistants: only answered requests are stored',
  `DROP TABLE assistant_requests;
   -- Until they would have ended by themselves.
   CREATE TABLE assistant_answers (request_hash TEXT PRIMARY KEY, ends_at TEXT NOT NULL) WITHOUT ROWID;
   CREATE INDEX assistant_answers_by_end ON assistant_answers (ends_at);`
);
