import { defineStep, defineTables } from '../core/database.ts';
import { defineFileReference } from '../core/files.ts';
import '../drive/tables.ts';

defineTables('share', [
  `CREATE TABLE share_links (
     id TEXT PRIMARY KEY, public_id TEXT NOT NULL UNIQUE,
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     kind TEXT NOT NULL DEFAULT 'file', node_id INTEGER REFERENCES drive_nodes (id) ON DELETE CASCADE,
     document_id TEXT, invoice_id TEXT, invoice_artifact TEXT NOT NULL DEFAULT '',
     name TEXT NOT NULL, message TEXT NOT NULL DEFAULT '',
     allow_download INTEGER NOT NULL, watermark INTEGER NOT NULL, password_hash TEXT,
     expires_at TEXT, max_views INTEGER, views INTEGER NOT NULL DEFAULT 0, details TEXT NOT NULL DEFAULT '{}',
     created_by TEXT REFERENCES users (id) ON DELETE SET NULL, created_at TEXT NOT NULL, withdrawn_at TEXT
   );
   CREATE INDEX share_links_by_company ON share_links (company_id, created_at);
   CREATE INDEX share_links_by_node ON share_links (node_id) WHERE node_id IS NOT NULL;

   CREATE TABLE share_link_files (
     id TEXT PRIMARY KEY, link_id TEXT NOT NULL REFERENCES share_links (id) ON DELETE CASCADE, place INTEGER NOT NULL,
     name TEXT NOT NULL, mime_type TEXT NOT NULL, size INTEGER NOT NULL, hash TEXT NOT NULL
   );
   CREATE INDEX share_link_files_by_link ON share_link_files (link_id, place);
   CREATE INDEX share_link_files_by_hash ON share_link_files (hash);

   CREATE TABLE share_deliveries (
     link_id TEXT NOT NULL REFERENCES share_links (id) ON DELETE CASCADE,
     name TEXT NOT NULL, email TEXT NOT NULL, sent_at TEXT NOT NULL
   );
   CREATE INDEX share_deliveries_by_link ON share_deliveries (link_id);

   CREATE TABLE share_passes (
     hash TEXT PRIMARY KEY, link_id TEXT NOT NULL REFERENCES share_links (id) ON DELETE CASCADE, expires_at TEXT NOT NULL
   ) WITHOUT ROWID;
   CREATE TABLE share_tries (link_id TEXT NOT NULL, ip TEXT NOT NULL, at TEXT NOT NULL);
   CREATE INDEX share_tries_by_link ON share_tries (link_id, at);

   CREATE TABLE received_shares (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     source_company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     shared_by TEXT REFERENCES users (id) ON DELETE SET NULL,
     link_id TEXT REFERENCES share_links (id) ON DELETE SET NULL, message TEXT NOT NULL, shared_at TEXT NOT NULL,
     name TEXT NOT NULL, search_name TEXT NOT NULL, type TEXT NOT NULL, mime_type TEXT NOT NULL,
     size INTEGER NOT NULL, hash TEXT NOT NULL, can_save INTEGER NOT NULL, can_store_copy INTEGER NOT NULL,
     is_generated INTEGER NOT NULL DEFAULT 0,
     saved_node_id INTEGER REFERENCES drive_nodes (id) ON DELETE SET NULL
   );
   CREATE INDEX received_shares_by_company ON received_shares (company_id, shared_at);
   CREATE INDEX received_shares_by_hash ON received_shares (hash);
   CREATE INDEX received_shares_by_node ON received_shares (saved_node_id) WHERE saved_node_id IS NOT NULL;

   CREATE TABLE received_seen (
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
     received_id TEXT NOT NULL REFERENCES received_shares (id) ON DELETE CASCADE, PRIMARY KEY (user_id, received_id)
   ) WITHOUT ROWID;
   CREATE TABLE received_announced (
     user_id TEXT PRIMARY KEY REFERENCES users (id) ON DELETE CASCADE, through TEXT NOT NULL
   ) WITHOUT ROWID;

   CREATE TABLE received_rules (
     id TEXT PRIMARY KEY, name TEXT NOT NULL, source_company_id TEXT, shared_by_id TEXT,
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     parent_node_id INTEGER NOT NULL REFERENCES drive_nodes (id) ON DELETE CASCADE,
     is_active INTEGER NOT NULL, priority INTEGER NOT NULL,
     created_by TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE, created_at TEXT NOT NULL
   );
   CREATE INDEX received_rules_by_company ON received_rules (company_id, priority);
   CREATE INDEX received_rules_by_folder ON received_rules (parent_node_id);`,
  // What one company has received is announced there, even if another one's newer documents were announced before.
  `CREATE TABLE received_announced_in (
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     through TEXT NOT NULL, PRIMARY KEY (user_id, company_id)
   ) WITHOUT ROWID;
   INSERT INTO received_announced_in
     SELECT DISTINCT user_id, company_id, through FROM received_announced, received_shares;
   DROP TABLE received_announced;`
]);

defineStep(
  '2027-01-01 share: rules know their version',
  'ALTER TABLE received_rules ADD COLUMN version INTEGER NOT NULL DEFAULT 1'
);

defineStep(
  '2027-01-01 share: marked files are made once a day',
  `CREATE TABLE share_marked_files (
     hash TEXT NOT NULL, text TEXT NOT NULL, day TEXT NOT NULL, marked TEXT NOT NULL, PRIMARY KEY (hash, text)
   ) WITHOUT ROWID;
   CREATE INDEX share_marked_files_by_result ON share_marked_files (marked)`
);

defineFileReference('share_marked_files', 'marked');
defineFileReference('share_link_files', 'hash');
defineFileReference('received_shares', 'hash');

defineStep(
  '2027-01-01 share: links to several files follow the drive',
  `ALTER TABLE share_link_files ADD COLUMN node_id INTEGER;
   CREATE INDEX share_link_files_by_node ON share_link_files (node_id) WHERE node_id IS NOT NULL`
);

defineStep(
  '2027-01-01 share: links that people make are told from those of rules',
  `ALTER TABLE share_links ADD COLUMN is_handmade INTEGER NOT NULL DEFAULT 0;
   UPDATE share_links SET is_handmade = 1
   WHERE name <> 'Velmora account delivery' AND id NOT IN (SELECT link_id FROM share_workflow_logs WHERE link_id IS NOT NULL)`
);

defineStep(
  '2027-01-02 share: links are found by their invoice',
  'CREATE INDEX share_links_by_invoice ON share_links (invoice_id) WHERE invoice_id IS NOT NULL'
);

defineStep(
  '2027-01-06 share: rules for received documents say why they are paused',
  `ALTER TABLE received_rules ADD COLUMN paused_reason TEXT NOT NULL DEFAULT '';
   -- The rule that files it once it can.
   ALTER TABLE received_shares ADD COLUMN waits_for TEXT REFERENCES received_rules (id) ON DELETE SET NULL;
   CREATE INDEX received_shares_waiting ON received_shares (waits_for) WHERE waits_for IS NOT NULL`
);

defineStep(
  '2027-01-07 share: mails that may not have arrived',
  'ALTER TABLE share_deliveries ADD COLUMN is_unsure INTEGER NOT NULL DEFAULT 0'
);

defineStep(
  '2027-01-10 share: files that a link to several keeps as they were',
  'ALTER TABLE share_link_files ADD COLUMN is_kept INTEGER NOT NULL DEFAULT 0'
);

defineStep(
  '2027-01-11 share: letters of rules are one kind of job',
  `UPDATE jobs SET type = 'RULE_LETTER', input = json_object(
     'kind', iif(type = 'WORKFLOW_MAIL_RETRY', 'workflow', 'delivery'),
     'id', coalesce(input ->> 'logId', input ->> 'id'), 'since', created_at)
   WHERE type IN ('WORKFLOW_MAIL_RETRY', 'ACCOUNTANT_DELIVERY_RETRY')`
);

defineStep(
  '2027-01-11 share: a received document may have come by several links',
  `CREATE TABLE received_links (
     received_id TEXT NOT NULL REFERENCES received_shares (id) ON DELETE CASCADE,
     link_id TEXT NOT NULL REFERENCES share_links (id) ON DELETE CASCADE, PRIMARY KEY (received_id, link_id)
   ) WITHOUT ROWID;
   CREATE INDEX received_links_by_link ON received_links (link_id)`
);
