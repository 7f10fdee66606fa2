import { defineStep, defineTables } from '../core/database.ts';

defineTables('account', [
  `CREATE TABLE two_factor_methods (
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
     method_type TEXT NOT NULL CHECK (method_type IN ('email', 'authenticator')),
     secret TEXT, email TEXT, enabled_at TEXT, last_step INTEGER,
     PRIMARY KEY (user_id, method_type)
   ) WITHOUT ROWID;

   CREATE TABLE recovery_codes (
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE, code_hash TEXT NOT NULL, used_at TEXT,
     PRIMARY KEY (user_id, code_hash)
   ) WITHOUT ROWID;

   CREATE TABLE trusted_devices (
     id TEXT PRIMARY KEY, user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
     token_hash TEXT NOT NULL UNIQUE, user_agent TEXT NOT NULL, created_at TEXT NOT NULL, expires_at TEXT NOT NULL
   );

   CREATE TABLE sign_in_challenges (
     token_hash TEXT PRIMARY KEY, user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
     remember INTEGER NOT NULL, expires_at TEXT NOT NULL, attempts INTEGER NOT NULL DEFAULT 0,
     code_hash TEXT, code_sent_at TEXT
   );

   CREATE TABLE login_history (
     id TEXT PRIMARY KEY, at TEXT NOT NULL, login TEXT NOT NULL COLLATE NOCASE, user_id TEXT,
     failure_reason TEXT, ip TEXT NOT NULL, user_agent TEXT NOT NULL
   );
   CREATE INDEX login_history_by_login ON login_history (login, at);
   CREATE INDEX login_history_by_user ON login_history (user_id, at);
   CREATE INDEX login_history_by_address ON login_history (ip, at);

   CREATE TABLE devices (
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE, device_id TEXT NOT NULL,
     company_id TEXT NOT NULL, platform TEXT NOT NULL, app_version TEXT NOT NULL, seen_at TEXT NOT NULL,
     PRIMARY KEY (user_id, device_id, company_id)
   ) WITHOUT ROWID;`,
  'CREATE INDEX trusted_devices_by_user ON trusted_devices (user_id);'
]);

/** Links that were mailed to people: whoever opens one has shown that the address is his. */
defineTables('account-links', [
  `CREATE TABLE password_links (
     token_hash TEXT PRIMARY KEY, email TEXT NOT NULL COLLATE NOCASE,
     user_id TEXT REFERENCES users (id) ON DELETE CASCADE,
     created_at TEXT NOT NULL, expires_at TEXT NOT NULL,
     used_at TEXT, used_for TEXT REFERENCES users (id) ON DELETE SET NULL
   ) WITHOUT ROWID;
   CREATE INDEX password_links_by_email ON password_links (email);
   CREATE INDEX password_links_by_use ON password_links (used_for);

   CREATE TABLE invitations (
     id TEXT PRIMARY KEY, token_hash TEXT NOT NULL UNIQUE,
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
     role_id TEXT REFERENCES roles (id), permissions TEXT NOT NULL, invited_by TEXT NOT NULL,
     created_at TEXT NOT NULL, expires_at TEXT NOT NULL, accepted_at TEXT, withdrawn_at TEXT
   );
   CREATE INDEX invitations_by_company ON invitations (company_id);`
]);

defineTables('account-security', [
  `CREATE TABLE two_factor_enrolments (
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE, method_type TEXT NOT NULL,
     secret TEXT NOT NULL, email TEXT, started_at TEXT NOT NULL,
     PRIMARY KEY (user_id, method_type)
   ) WITHOUT ROWID;

   CREATE TABLE provider_identities (
     provider TEXT NOT NULL, subject TEXT NOT NULL,
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE, linked_at TEXT NOT NULL,
     PRIMARY KEY (provider, subject)
   ) WITHOUT ROWID;`,
  // The secrets once lay there as they are, and must not stay behind in emptied places of the file.
  (db) => {
    db.run('PRAGMA secure_delete = ON');
    // A setup under way begins again.
    db.run('DELETE FROM two_factor_enrolments');
    for (const { userId, secret } of db.all<{ userId: string; secret: string }>(
      "SELECT user_id AS userId, secret FROM two_factor_methods WHERE method_type = 'authenticator'"
    )) {
      db.run(
        "UPDATE two_factor_methods SET secret = :sealed WHERE user_id = :userId AND method_type = 'authenticator'",
        { userId, sealed: db.vault.seal(secret) }
      );
    }
  },
  "UPDATE users SET first_name = username WHERE first_name = '' AND last_name = ''"
]);

defineStep(
  '2027-01-01 account: a person is found among the users of a provider',
  'CREATE INDEX provider_identities_by_user ON provider_identities (user_id)'
);

defineStep(
  '2027-01-01 account: the addresses of sample users are known to be theirs',
  `INSERT INTO password_links (token_hash, email, created_at, expires_at, used_at, used_for)
   SELECT lower(hex(randomblob(32))), email, created_at, created_at, created_at, id FROM users
   WHERE username || ' ' || email IN (
     'milica.saric milica.saric@savaoprema.rs', 'nikola.djukic nikola.djukic@savaoprema.rs',
     'petar.ilic petar.ilic@vrsacmetal.rs', 'vrsac.prodaja kancelarija@vrsacmetal.rs',
     'vrsac.nabavka kancelarija@vrsacmetal.rs', 'ana.kovac ana.kovac@bilansplus.rs')`
);

defineStep(
  '2027-01-01 account: devices tell more of themselves',
  `ALTER TABLE devices ADD COLUMN facts TEXT NOT NULL DEFAULT '{}';
   CREATE INDEX devices_by_company ON devices (company_id, user_id);`
);

defineStep(
  '2027-01-01 account: codes of a setup are counted',
  'ALTER TABLE two_factor_enrolments ADD COLUMN codes_sent INTEGER NOT NULL DEFAULT 0'
);
