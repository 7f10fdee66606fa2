import { defineStep } from '../../core/database.ts';
import '../tables.ts';

defineStep(
  '2027-01-01 email: rules and documents from mail',
  `CREATE TABLE email_rules (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     -- In whose name it acts.
     created_by TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
     name TEXT NOT NULL, description TEXT NOT NULL, conditions TEXT NOT NULL, condition_logic TEXT NOT NULL,
     actions TEXT NOT NULL, apply_to TEXT NOT NULL,
     -- JSON; none for all inboxes of the company.
     inbox_ids TEXT NOT NULL,
     priority INTEGER NOT NULL, is_active INTEGER NOT NULL, paused_reason TEXT NOT NULL DEFAULT '',
     matches INTEGER NOT NULL DEFAULT 0, last_run_at TEXT,
     created_at TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 1
   );
   CREATE INDEX email_rules_by_company ON email_rules (company_id, is_active);

   -- What a rule has done with a message: it does it once, also after a crash.
   CREATE TABLE email_rule_deeds (
     rule_id TEXT NOT NULL REFERENCES email_rules (id) ON DELETE CASCADE,
     message_id TEXT NOT NULL REFERENCES email_messages (id) ON DELETE CASCADE,
     action INTEGER NOT NULL, at TEXT NOT NULL, PRIMARY KEY (rule_id, message_id, action)
   ) WITHOUT ROWID;
   CREATE INDEX email_rule_deeds_by_message ON email_rule_deeds (message_id);

   CREATE TABLE smart_inbox_rules (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
     name TEXT NOT NULL, match_type TEXT NOT NULL, match_value TEXT NOT NULL, auto_file INTEGER NOT NULL,
     priority INTEGER NOT NULL, is_active INTEGER NOT NULL, target_folder_id TEXT,
     match_count INTEGER NOT NULL DEFAULT 0, version INTEGER NOT NULL DEFAULT 1
   );
   CREATE INDEX smart_inbox_rules_by_user ON smart_inbox_rules (user_id, company_id);

   CREATE TABLE smart_inbox_items (
     id TEXT PRIMARY KEY, inbox_id TEXT NOT NULL REFERENCES email_inboxes (id) ON DELETE CASCADE,
     attachment_id TEXT NOT NULL UNIQUE REFERENCES email_attachments (id) ON DELETE CASCADE,
     status TEXT NOT NULL, doc_type TEXT NOT NULL, vendor TEXT NOT NULL, sender TEXT NOT NULL COLLATE NOCASE,
     confidence REAL NOT NULL, suggested_folder_id TEXT, node_id INTEGER, received_at TEXT NOT NULL
   );
   CREATE INDEX smart_inbox_items_by_inbox ON smart_inbox_items (inbox_id, status, received_at, id);
   CREATE INDEX smart_inbox_items_by_sender ON smart_inbox_items (inbox_id, sender)`
);

defineStep(
  '2027-01-06 email: what came while a rule was paused',
  `CREATE TABLE email_rule_waiting (
     rule_id TEXT NOT NULL REFERENCES email_rules (id) ON DELETE CASCADE,
     message_id TEXT NOT NULL REFERENCES email_messages (id) ON DELETE CASCADE, PRIMARY KEY (rule_id, message_id)
   ) WITHOUT ROWID;
   CREATE INDEX email_rule_waiting_by_message ON email_rule_waiting (message_id)`
);
