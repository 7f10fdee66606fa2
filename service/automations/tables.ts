import { defineStep } from '../core/database.ts';
import '../share/tables.ts';

defineStep(
  '2027-01-01 automations: rules that share',
  `CREATE TABLE share_contacts (
     id INTEGER PRIMARY KEY AUTOINCREMENT,
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     name TEXT NOT NULL, email TEXT NOT NULL COLLATE NOCASE, search_text TEXT NOT NULL,
     version INTEGER NOT NULL DEFAULT 1, UNIQUE (company_id, email)
   );
   CREATE TABLE share_groups (
     id INTEGER PRIMARY KEY AUTOINCREMENT,
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     name TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 1
   );
   CREATE INDEX share_groups_by_company ON share_groups (company_id);
   CREATE TABLE share_group_members (
     group_id INTEGER NOT NULL REFERENCES share_groups (id) ON DELETE CASCADE,
     contact_id INTEGER NOT NULL REFERENCES share_contacts (id) ON DELETE CASCADE,
     PRIMARY KEY (group_id, contact_id)
   ) WITHOUT ROWID;
   CREATE INDEX share_group_members_by_contact ON share_group_members (contact_id);

   CREATE TABLE share_workflows (
     id INTEGER PRIMARY KEY AUTOINCREMENT,
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     -- In whose name it acts; who has left pauses it.
     created_by TEXT REFERENCES users (id) ON DELETE SET NULL,
     name TEXT NOT NULL, trigger_types TEXT NOT NULL, scope TEXT NOT NULL,
     allow_download INTEGER NOT NULL, watermark INTEGER NOT NULL, expires_in INTEGER,
     notify_internally INTEGER NOT NULL, password_hash TEXT,
     is_active INTEGER NOT NULL, paused_reason TEXT NOT NULL DEFAULT '', last_run_at TEXT,
     created_at TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 1
   );
   CREATE INDEX share_workflows_by_company ON share_workflows (company_id);
   CREATE INDEX share_workflows_by_maker ON share_workflows (created_by);
   CREATE TABLE share_workflow_contacts (
     workflow_id INTEGER NOT NULL REFERENCES share_workflows (id) ON DELETE CASCADE,
     contact_id INTEGER NOT NULL REFERENCES share_contacts (id) ON DELETE CASCADE,
     PRIMARY KEY (workflow_id, contact_id)
   ) WITHOUT ROWID;
   CREATE INDEX share_workflow_contacts_by_contact ON share_workflow_contacts (contact_id);
   CREATE TABLE share_workflow_groups (
     workflow_id INTEGER NOT NULL REFERENCES share_workflows (id) ON DELETE CASCADE,
     group_id INTEGER NOT NULL REFERENCES share_groups (id) ON DELETE CASCADE,
     PRIMARY KEY (workflow_id, group_id)
   ) WITHOUT ROWID;
   CREATE INDEX share_workflow_groups_by_group ON share_workflow_groups (group_id);

   -- What active rules wait for, one row a target, so that an upload finds its rules however many there are. An empty
   -- target stands for all.
   CREATE TABLE share_workflow_targets (
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE, trigger_type TEXT NOT NULL,
     target TEXT NOT NULL, workflow_id INTEGER NOT NULL REFERENCES share_workflows (id) ON DELETE CASCADE,
     PRIMARY KEY (company_id, trigger_type, target, workflow_id)
   ) WITHOUT ROWID;
   CREATE INDEX share_workflow_targets_by_workflow ON share_workflow_targets (workflow_id);

   -- What a rule has taken up. It shares nothing twice.
   CREATE TABLE share_workflow_items (
     workflow_id INTEGER NOT NULL REFERENCES share_workflows (id) ON DELETE CASCADE,
     kind TEXT NOT NULL, item_id TEXT NOT NULL, noted_at TEXT NOT NULL, shared_at TEXT,
     PRIMARY KEY (workflow_id, kind, item_id)
   ) WITHOUT ROWID;
   CREATE INDEX share_workflow_items_waiting ON share_workflow_items (workflow_id) WHERE shared_at IS NULL;
   CREATE TABLE share_workflow_logs (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     workflow_id INTEGER NOT NULL REFERENCES share_workflows (id) ON DELETE CASCADE,
     link_id TEXT REFERENCES share_links (id) ON DELETE SET NULL,
     created_at TEXT NOT NULL, item_name TEXT NOT NULL, item_count INTEGER NOT NULL,
     recipient TEXT NOT NULL, status TEXT NOT NULL, reason TEXT NOT NULL DEFAULT ''
   );
   CREATE INDEX share_workflow_logs_by_workflow ON share_workflow_logs (workflow_id, created_at);
   CREATE INDEX share_workflow_logs_by_company ON share_workflow_logs (company_id, created_at);
   CREATE INDEX share_workflow_logs_by_link ON share_workflow_logs (link_id)`
);

defineStep(
  '2027-01-01 automations: what rules have heard',
  `ALTER TABLE share_workflow_items ADD COLUMN trigger_type TEXT NOT NULL DEFAULT '';
   -- The targets by which the rule has found it: after a change it goes out only if one of them still fits.
   ALTER TABLE share_workflow_items ADD COLUMN targets TEXT NOT NULL DEFAULT '[]'`
);

defineStep(
  '2027-01-01 automations: what went out',
  // Of what a rule has dealt with, the part that others needn't send to the same people again.
  'ALTER TABLE share_workflow_items ADD COLUMN was_sent INTEGER NOT NULL DEFAULT 0'
);

defineStep(
  '2027-01-02 automations: names of files are for those who may see them',
  `ALTER TABLE share_workflow_logs ADD COLUMN node_id INTEGER;
   -- What went out together was noted at one moment; any of it tells who may read the name.
   UPDATE share_workflow_logs SET node_id = (
     SELECT CASE kind WHEN 'node' THEN CAST(item_id AS INTEGER)
       ELSE (SELECT node_id FROM archive_documents WHERE id = item_id) END
     FROM share_workflow_items AS items
     WHERE items.workflow_id = share_workflow_logs.workflow_id AND shared_at = created_at AND kind <> 'invoice'
     LIMIT 1)`
);

defineStep(
  '2027-01-02 automations: what did not arrive is sent again to whom it was for',
  'ALTER TABLE share_workflow_logs ADD COLUMN contact_id INTEGER'
);
