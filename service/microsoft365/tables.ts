import { defineStep } from '../core/database.ts';

defineStep(
  '2027-01-01 microsoft365: a company’s people, channel and files at Microsoft',
  `CREATE TABLE microsoft365_settings (
     company_id TEXT PRIMARY KEY REFERENCES companies (id) ON DELETE CASCADE,
     tenant_id TEXT NOT NULL DEFAULT '' COLLATE NOCASE, display_name TEXT NOT NULL DEFAULT '',
     role_mappings TEXT NOT NULL DEFAULT '{}', version INTEGER NOT NULL DEFAULT 1,

     teams_enabled INTEGER NOT NULL DEFAULT 0,
     -- Sealed: whoever knows it can write into the channel.
     teams_url TEXT,
     teams_events TEXT NOT NULL DEFAULT '[]', teams_sent_at TEXT, teams_fault TEXT,

     scim_enabled INTEGER NOT NULL DEFAULT 0,
     scim_key_id TEXT REFERENCES api_keys (id) ON DELETE SET NULL,
     -- In whose name the directory invites people: that of who has made its token.
     scim_user_id TEXT REFERENCES users (id) ON DELETE SET NULL
   ) WITHOUT ROWID;
   CREATE INDEX microsoft365_settings_by_tenant ON microsoft365_settings (tenant_id) WHERE tenant_id <> '';
   CREATE INDEX microsoft365_settings_by_key ON microsoft365_settings (scim_key_id);

   -- People as the company's directory describes them, also those who have left.
   CREATE TABLE directory_people (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     user_name TEXT NOT NULL COLLATE NOCASE, external_id TEXT COLLATE NOCASE,
     active INTEGER NOT NULL, details TEXT NOT NULL,
     -- The account with which he has worked here.
     user_id TEXT REFERENCES users (id) ON DELETE SET NULL,
     -- The one whose owner was asked to, and hasn't come yet.
     invited_id TEXT REFERENCES users (id) ON DELETE SET NULL,
     created_at TEXT NOT NULL, updated_at TEXT NOT NULL,
     UNIQUE (company_id, user_name)
   );
   CREATE INDEX directory_people_by_external_id ON directory_people (company_id, external_id);
   CREATE INDEX directory_people_by_user ON directory_people (user_id, company_id);
   CREATE INDEX directory_people_by_invited ON directory_people (invited_id);

   CREATE TABLE microsoft_files_accounts (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
     email TEXT NOT NULL COLLATE NOCASE,
     -- Sealed; none for the account of the sample data.
     refresh_token TEXT,
     is_signed_out INTEGER NOT NULL DEFAULT 0, connected_at TEXT NOT NULL, last_used_at TEXT,
     UNIQUE (company_id, user_id, email)
   );
   CREATE INDEX microsoft_files_accounts_by_user ON microsoft_files_accounts (user_id);`
);

defineStep(
  '2027-01-01 microsoft365: an organisation counts once the company has shown that it is its own',
  'ALTER TABLE microsoft365_settings ADD COLUMN tenant_confirmed INTEGER NOT NULL DEFAULT 0'
);

defineStep(
  '2027-01-05 microsoft365: what a channel is told has versions',
  'ALTER TABLE microsoft365_settings ADD COLUMN teams_version INTEGER NOT NULL DEFAULT 1'
);
