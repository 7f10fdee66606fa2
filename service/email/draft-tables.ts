import { defineStep } from '../core/database.ts';
import { defineFileReference } from '../core/files.ts';
import { beginningOf, textOf } from './parse-mail.ts';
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

export const previewOf = (html: string) => beginningOf(textOf(html.slice(0, 20_000)));

defineStep('2027-01-01 email: texts lie beside their drafts', (db) => {
  // Reading the rows of a list doesn't pass them.
  db.run(
    `CREATE TABLE email_draft_bodies (
       draft_id TEXT PRIMARY KEY REFERENCES email_drafts (id) ON DELETE CASCADE, html TEXT NOT NULL
     )`
  );
  db.run('INSERT INTO email_draft_bodies SELECT id, body_html FROM email_drafts');
  db.run("ALTER TABLE email_drafts ADD COLUMN preview TEXT NOT NULL DEFAULT ''");
  for (const { id, html } of db.all<{ id: string; html: string }>(
    'SELECT id, body_html AS html FROM email_drafts'
  ))
    db.run('UPDATE email_drafts SET preview = :preview WHERE id = :id', { id, preview: previewOf(html) });
  db.run('ALTER TABLE email_drafts DROP COLUMN body_html');
});

defineStep(
  '2027-01-02 email: sent letters wait for their place at the provider',
  'ALTER TABLE email_drafts ADD COLUMN is_unfiled INTEGER NOT NULL DEFAULT 0'
);

defineFileReference('email_drafts', 'letter');
defineFileReference('email_draft_files', 'hash');
