import { defineStep, defineTables } from './database.ts';

/** Who there is and who may work where. Everything else hangs on these tables. */
defineTables('access', [
  `CREATE TABLE users (
     id TEXT PRIMARY KEY, username TEXT NOT NULL COLLATE NOCASE UNIQUE, email TEXT NOT NULL COLLATE NOCASE,
     password_hash TEXT, first_name TEXT NOT NULL, last_name TEXT NOT NULL, phone TEXT NOT NULL DEFAULT '',
     type TEXT NOT NULL DEFAULT 'user' CHECK (type IN ('user', 'admin')),
     disabled_at TEXT, created_at TEXT NOT NULL, preferences TEXT NOT NULL DEFAULT '{}'
   );
   CREATE INDEX users_by_email ON users (email);

   CREATE TABLE sessions (
     id TEXT PRIMARY KEY, user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
     refresh_hash TEXT NOT NULL, previous_hash TEXT, replaced_at TEXT, remember INTEGER NOT NULL,
     device_id TEXT NOT NULL, ip TEXT NOT NULL, user_agent TEXT NOT NULL,
     login_at TEXT NOT NULL, last_activity_at TEXT NOT NULL, expires_at TEXT NOT NULL, revoked_at TEXT
   );
   CREATE INDEX sessions_by_user ON sessions (user_id);
   CREATE UNIQUE INDEX sessions_by_refresh ON sessions (refresh_hash);
   CREATE INDEX sessions_by_previous ON sessions (previous_hash);

   CREATE TABLE companies (
     id TEXT PRIMARY KEY, name TEXT NOT NULL, region TEXT NOT NULL CHECK (region IN ('rs', 'eu')),
     type TEXT NOT NULL DEFAULT 'company' CHECK (type IN ('company', 'accountant')),
     pib TEXT NOT NULL, mb TEXT NOT NULL, jbkjs TEXT NOT NULL DEFAULT '',
     address TEXT NOT NULL DEFAULT '', city TEXT NOT NULL DEFAULT '', zip TEXT NOT NULL DEFAULT '',
     country TEXT NOT NULL, phone TEXT NOT NULL DEFAULT '', email TEXT NOT NULL DEFAULT '',
     owner_name TEXT NOT NULL DEFAULT '', owner_last_name TEXT NOT NULL DEFAULT '',
     default_currency TEXT NOT NULL, invoice_style TEXT, modules TEXT NOT NULL DEFAULT '{}',
     version INTEGER NOT NULL DEFAULT 1, created_at TEXT NOT NULL
   );

   CREATE TABLE roles (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     name TEXT NOT NULL, is_system INTEGER NOT NULL DEFAULT 0, permissions TEXT NOT NULL
   );

   CREATE TABLE members (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
     role_id TEXT REFERENCES roles (id), permissions TEXT NOT NULL, created_at TEXT NOT NULL,
     UNIQUE (user_id, company_id)
   );
   CREATE INDEX members_by_company ON members (company_id);

   CREATE TABLE accountant_clients (
     accountant_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     client_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     permissions TEXT NOT NULL, since TEXT NOT NULL, ended_at TEXT,
     PRIMARY KEY (accountant_id, client_id)
   ) WITHOUT ROWID;
   CREATE INDEX accountant_clients_by_client ON accountant_clients (client_id);

   CREATE TABLE support_grants (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
     permissions TEXT NOT NULL, starts_at TEXT NOT NULL, ends_at TEXT NOT NULL, revoked_at TEXT
   );
   CREATE INDEX support_grants_by_user ON support_grants (user_id, company_id);

   CREATE TABLE api_keys (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     name TEXT NOT NULL, key_hash TEXT NOT NULL UNIQUE, permissions TEXT NOT NULL,
     created_at TEXT NOT NULL, expires_at TEXT, revoked_at TEXT
   );`,
  'ALTER TABLE users ADD COLUMN attribution TEXT;'
]);

// Which requests they open, as in the contract. So far grants were given for a company's settings.
defineStep(
  '2027-01-01 access: keys and grants name families',
  `ALTER TABLE api_keys ADD COLUMN families TEXT NOT NULL DEFAULT '[]';
   ALTER TABLE support_grants ADD COLUMN families TEXT NOT NULL DEFAULT '[]';
   UPDATE support_grants SET families = '["frame:read","frame:write","settings:read","settings:write"]';`
);

defineStep(
  '2027-01-01 access: programs’ keys are reviewed',
  `ALTER TABLE api_keys DROP COLUMN permissions;
   ALTER TABLE api_keys ADD COLUMN role_ids TEXT NOT NULL DEFAULT '[]';
   ALTER TABLE api_keys ADD COLUMN is_reviewed INTEGER NOT NULL DEFAULT 0;
   -- Calls a minute.
   ALTER TABLE api_keys ADD COLUMN rate_limit INTEGER NOT NULL DEFAULT 60;
   ALTER TABLE api_keys ADD COLUMN ip_allowlist TEXT NOT NULL DEFAULT '[]';
   ALTER TABLE api_keys ADD COLUMN last_used_at TEXT;
   ALTER TABLE api_keys ADD COLUMN version INTEGER NOT NULL DEFAULT 1;
   CREATE INDEX api_keys_by_company ON api_keys (company_id);

   CREATE TABLE api_key_calls (
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE, day TEXT NOT NULL,
     method TEXT NOT NULL, path TEXT NOT NULL, calls INTEGER NOT NULL, errors INTEGER NOT NULL,
     PRIMARY KEY (company_id, day, method, path)
   ) WITHOUT ROWID;`
);

defineStep(
  '2027-01-01 access: operators disable companies',
  `-- Nobody gets in while this is set, whoever he is there.
   ALTER TABLE companies ADD COLUMN disabled_at TEXT;`
);

defineStep(
  '2027-01-10 access: who has made a key',
  `ALTER TABLE api_keys ADD COLUMN created_by TEXT REFERENCES users (id) ON DELETE SET NULL;
   CREATE INDEX api_keys_by_maker ON api_keys (created_by);
   UPDATE api_keys SET created_by = (
     SELECT users.id FROM audit_log JOIN users ON users.id = user_id
     WHERE audit_log.company_id = api_keys.company_id AND at = api_keys.created_at AND action = 'POST /features/api-keys/')`
);
