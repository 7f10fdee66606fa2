import { defineStep } from '../core/database.ts';
import { defineFileReference } from '../core/files.ts';
import './tables.ts';

defineStep(
  '2027-01-01 email: outgoing mail',
  `CREATE TABLE email_templates (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     name TEXT NOT NULL, is_default INTEGER NOT NULL, company_name TEXT, address TEXT, phone TEXT, website TEXT,
     footer_html TEXT, template_html TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 1
   );
   CREATE INDEX email_templates_by_company ON email_templates (company_id);
   CREATE TABLE email_signatures (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     name TEXT NOT NULL, is_default INTEGER NOT NULL, title TEXT NOT NULL, phone TEXT NOT NULL,
     content TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 1
   );
   CREATE INDEX email_signatures_by_company ON email_signatures (company_id);

   CREATE TABLE email_drafts (
     id TEXT PRIMARY KEY, inbox_id TEXT NOT NULL REFERENCES email_inboxes (id) ON DELETE CASCADE,
     recipients TEXT NOT NULL, copies TEXT NOT NULL, hidden_copies TEXT NOT NULL,
     subject TEXT NOT NULL, body_html TEXT NOT NULL,
     template_id TEXT REFERENCES email_templates (id) ON DELETE SET NULL,
     signature_id TEXT REFERENCES email_signatures (id) ON DELETE SET NULL,
     drive_node_ids TEXT NOT NULL,
     reply_message_id TEXT REFERENCES email_messages (id) ON DELETE SET NULL,
     forward_message_id TEXT REFERENCES email_messages (id) ON DELETE SET NULL,
     -- "draft", "sending", "refused", "unknown", and "sent" until nobody can ask for the answer again.
     send_state TEXT NOT NULL DEFAULT 'draft', send_error TEXT NOT NULL DEFAULT '',
     -- The letter as it is handed over, to whom, by whose wish, and whether its first byte may have left.
     letter TEXT, envelope TEXT, operation_id TEXT, was_begun INTEGER NOT NULL DEFAULT 0, answer TEXT,
     created_at TEXT NOT NULL, updated_at TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 1
   );
   CREATE INDEX email_drafts_by_inbox ON email_drafts (inbox_id, updated_at);
   CREATE INDEX email_drafts_by_reply ON email_drafts (reply_message_id);
   CREATE INDEX email_drafts_by_forward ON email_drafts (forward_message_id);
   CREATE INDEX email_drafts_by_template ON email_drafts (template_id);
   CREATE INDEX email_drafts_by_signature ON email_drafts (signature_id);
   CREATE INDEX email_drafts_by_letter ON email_drafts (letter);

   CREATE TABLE email_draft_files (
     id TEXT PRIMARY KEY, draft_id TEXT NOT NULL REFERENCES email_drafts (id) ON DELETE CASCADE,
     hash TEXT NOT NULL, filename TEXT NOT NULL, size INTEGER NOT NULL, content_type TEXT NOT NULL
   );
   CREATE INDEX email_draft_files_by_draft ON email_draft_files (draft_id);
   CREATE INDEX email_draft_files_by_hash ON email_draft_files (hash);`
);

defineFileReference('email_drafts', 'letter');
defineFileReference('email_draft_files', 'hash');
