import { decodeSigns } from '#domain/mail-text.ts';
import { defineStep } from '../core/database.ts';
import { defineFileReference } from '../core/files.ts';
import '../calendar/tables.ts';
import { countStorage } from '../workspace/storage.ts';

defineStep(
  '2027-01-01 email: mailboxes with their messages',
  `CREATE TABLE email_inboxes (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     -- Nobody, while it waits for a new owner.
     user_id TEXT REFERENCES users (id) ON DELETE SET NULL,
     email TEXT NOT NULL COLLATE NOCASE, display_name TEXT NOT NULL, provider TEXT NOT NULL,
     username TEXT NOT NULL DEFAULT '', imap TEXT, smtp TEXT,
     -- Sealed, both.
     password TEXT, refresh_token TEXT,
     -- Its mail lies on the sample companies' server.
     is_sample INTEGER NOT NULL DEFAULT 0,
     state TEXT NOT NULL, last_synced_at TEXT,
     -- What of a Gmail mailbox is fetched, as JSON.
     scope TEXT NOT NULL DEFAULT '{"mode":"all","label_ids":[]}',
     -- Mail from before is old: no rule acts on it.
     connected_at TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 1,
     UNIQUE (company_id, email)
   );
   CREATE INDEX email_inboxes_by_user ON email_inboxes (user_id, company_id);

   CREATE TABLE email_folders (
     id TEXT PRIMARY KEY, inbox_id TEXT NOT NULL REFERENCES email_inboxes (id) ON DELETE CASCADE,
     path TEXT NOT NULL, name TEXT NOT NULL, kind TEXT NOT NULL,
     -- How the server numbers its messages, and up to which change they are known.
     validity TEXT NOT NULL DEFAULT '', modseq TEXT NOT NULL DEFAULT '',
     UNIQUE (inbox_id, path)
   );

   -- What lists show of a thread, reckoned from its messages whenever one changes.
   CREATE TABLE email_threads (
     id TEXT PRIMARY KEY, inbox_id TEXT NOT NULL REFERENCES email_inboxes (id) ON DELETE CASCADE,
     subject TEXT NOT NULL DEFAULT '', participants TEXT NOT NULL DEFAULT '[]',
     last_message_from TEXT NOT NULL DEFAULT '', last_message_at TEXT NOT NULL DEFAULT '',
     last_message_preview TEXT NOT NULL DEFAULT '',
     unread_count INTEGER NOT NULL DEFAULT 0, message_count INTEGER NOT NULL DEFAULT 0,
     has_attachments INTEGER NOT NULL DEFAULT 0, has_document INTEGER NOT NULL DEFAULT 0,
     has_meeting INTEGER NOT NULL DEFAULT 0
   );
   CREATE INDEX email_threads_by_inbox ON email_threads (inbox_id, last_message_at);

   -- In which folders a thread lies: the order of their lists.
   CREATE TABLE email_thread_folders (
     folder_id TEXT NOT NULL REFERENCES email_folders (id) ON DELETE CASCADE,
     thread_id TEXT NOT NULL REFERENCES email_threads (id) ON DELETE CASCADE,
     last_message_at TEXT NOT NULL, unread_count INTEGER NOT NULL,
     PRIMARY KEY (folder_id, thread_id)
   ) WITHOUT ROWID;
   CREATE INDEX email_thread_folders_by_time ON email_thread_folders (folder_id, last_message_at, thread_id);
   CREATE INDEX email_thread_folders_by_thread ON email_thread_folders (thread_id);

   -- A message is kept once, wherever it lies at the provider.
   CREATE TABLE email_messages (
     id TEXT PRIMARY KEY, inbox_id TEXT NOT NULL REFERENCES email_inboxes (id) ON DELETE CASCADE,
     thread_id TEXT NOT NULL REFERENCES email_threads (id) ON DELETE CASCADE,
     -- Grows with the time of sending: the index of words finds the newest first.
     number INTEGER NOT NULL UNIQUE,
     identity TEXT NOT NULL,
     -- By which other messages name it.
     header_id TEXT NOT NULL,
     from_email TEXT NOT NULL, from_name TEXT NOT NULL, reply_to TEXT NOT NULL,
     recipients TEXT NOT NULL, copies TEXT NOT NULL,
     subject TEXT NOT NULL, preview TEXT NOT NULL, sent_at TEXT NOT NULL,
     is_sent INTEGER NOT NULL, is_read INTEGER NOT NULL,
     -- A mark set here that the provider hasn't taken yet.
     wanted_read INTEGER,
     -- The receiving server says that the sender is not who he claims to be.
     is_forged INTEGER NOT NULL DEFAULT 0,
     by_rule INTEGER NOT NULL DEFAULT 0,
     size INTEGER NOT NULL, arrived_at TEXT NOT NULL,
     UNIQUE (inbox_id, identity)
   );
   CREATE INDEX email_messages_by_thread ON email_messages (thread_id, sent_at);

   CREATE VIRTUAL TABLE email_index USING fts5 (
     inbox, text, content = '', contentless_delete = 1, tokenize = 'unicode61', prefix = '2 4'
   );
   CREATE TRIGGER email_message_gone AFTER DELETE ON email_messages BEGIN
     DELETE FROM email_index WHERE rowid = old.number;
   END;

   -- Beside the messages, so that reading a thread's rows doesn't pass its texts.
   CREATE TABLE email_bodies (
     message_id TEXT PRIMARY KEY REFERENCES email_messages (id) ON DELETE CASCADE,
     html TEXT NOT NULL, text TEXT NOT NULL, truncated INTEGER NOT NULL, size INTEGER NOT NULL
   );

   CREATE TABLE email_places (
     folder_id TEXT NOT NULL REFERENCES email_folders (id) ON DELETE CASCADE, uid INTEGER NOT NULL,
     message_id TEXT NOT NULL REFERENCES email_messages (id) ON DELETE CASCADE,
     PRIMARY KEY (folder_id, uid)
   ) WITHOUT ROWID;
   CREATE INDEX email_places_by_message ON email_places (message_id);

   -- Which thread a Message-ID belongs to, also that of a message that isn't here, or not yet.
   CREATE TABLE email_known_ids (
     inbox_id TEXT NOT NULL REFERENCES email_inboxes (id) ON DELETE CASCADE, header_id TEXT NOT NULL,
     thread_id TEXT NOT NULL REFERENCES email_threads (id) ON DELETE CASCADE,
     PRIMARY KEY (inbox_id, header_id)
   ) WITHOUT ROWID;
   CREATE INDEX email_known_ids_by_thread ON email_known_ids (thread_id);

   CREATE TABLE email_attachments (
     id TEXT PRIMARY KEY, message_id TEXT NOT NULL REFERENCES email_messages (id) ON DELETE CASCADE,
     -- Where it stands in the message at the provider, from where it is fetched when somebody wants it.
     part TEXT NOT NULL, place INTEGER NOT NULL,
     filename TEXT NOT NULL, mime_type TEXT NOT NULL, size INTEGER NOT NULL,
     content_id TEXT NOT NULL, is_inline INTEGER NOT NULL,
     -- By its name: an invoice, a contract or another business document.
     is_document INTEGER NOT NULL,
     -- Its content, once somebody has wanted it, and where he has saved it.
     hash TEXT, saved_node_id INTEGER
   );
   CREATE INDEX email_attachments_by_message ON email_attachments (message_id, place);
   CREATE INDEX email_attachments_by_hash ON email_attachments (hash);

   -- The event of the calendar that an invitation became.
   CREATE TABLE email_invitations (
     attachment_id TEXT PRIMARY KEY REFERENCES email_attachments (id) ON DELETE CASCADE,
     event_id TEXT NOT NULL REFERENCES calendar_events (id) ON DELETE CASCADE
   );
   CREATE INDEX email_invitations_by_event ON email_invitations (event_id);

   CREATE TABLE email_labels (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
     name TEXT NOT NULL COLLATE NOCASE, color TEXT NOT NULL,
     UNIQUE (company_id, user_id, name)
   );
   CREATE TABLE email_thread_labels (
     label_id TEXT NOT NULL REFERENCES email_labels (id) ON DELETE CASCADE,
     thread_id TEXT NOT NULL REFERENCES email_threads (id) ON DELETE CASCADE,
     PRIMARY KEY (label_id, thread_id)
   ) WITHOUT ROWID;
   CREATE INDEX email_thread_labels_by_thread ON email_thread_labels (thread_id);

   CREATE TABLE email_shares (
     id TEXT PRIMARY KEY, thread_id TEXT NOT NULL REFERENCES email_threads (id) ON DELETE CASCADE,
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE, created_at TEXT NOT NULL,
     UNIQUE (thread_id, user_id)
   );
   CREATE INDEX email_shares_by_user ON email_shares (user_id);`
);

defineStep(
  '2027-01-01 email: sizes and unread mail are counted as they change',
  `ALTER TABLE email_inboxes ADD COLUMN size_bytes INTEGER NOT NULL DEFAULT 0;
   UPDATE email_inboxes SET size_bytes =
     (SELECT coalesce(sum(size), 0) FROM email_messages WHERE inbox_id = email_inboxes.id);
   CREATE TRIGGER email_message_weighs AFTER INSERT ON email_messages BEGIN
     UPDATE email_inboxes SET size_bytes = size_bytes + new.size WHERE id = new.inbox_id;
   END;
   CREATE TRIGGER email_message_weighed AFTER DELETE ON email_messages BEGIN
     UPDATE email_inboxes SET size_bytes = size_bytes - old.size WHERE id = old.inbox_id;
   END;
   CREATE INDEX email_thread_folders_unread ON email_thread_folders (folder_id, unread_count) WHERE unread_count > 0;`
);

defineStep(
  '2027-01-01 email: messages without a place are known',
  `-- They were moved or deleted at the provider, or sent a moment ago.
   CREATE TABLE email_unplaced (
     message_id TEXT PRIMARY KEY REFERENCES email_messages (id) ON DELETE CASCADE
   ) WITHOUT ROWID;
   INSERT INTO email_unplaced SELECT id FROM email_messages WHERE id NOT IN (SELECT message_id FROM email_places);
   CREATE TRIGGER email_message_unplaced AFTER INSERT ON email_messages BEGIN
     INSERT INTO email_unplaced VALUES (new.id);
   END;
   CREATE TRIGGER email_place_found AFTER INSERT ON email_places BEGIN
     DELETE FROM email_unplaced WHERE message_id = new.message_id;
   END;
   CREATE TRIGGER email_place_lost AFTER DELETE ON email_places
   WHEN EXISTS (SELECT 1 FROM email_messages WHERE id = old.message_id)
     AND NOT EXISTS (SELECT 1 FROM email_places WHERE message_id = old.message_id) BEGIN
     INSERT OR IGNORE INTO email_unplaced VALUES (old.message_id);
   END;`
);

defineStep(
  '2027-01-01 email: what a server does not hand over is asked for seldom',
  `-- With the number 0 the folder itself.
   CREATE TABLE email_stuck (
     folder_id TEXT NOT NULL REFERENCES email_folders (id) ON DELETE CASCADE, uid INTEGER NOT NULL,
     tries INTEGER NOT NULL, again_at TEXT NOT NULL, PRIMARY KEY (folder_id, uid)
   ) WITHOUT ROWID;`
);

defineStep(
  '2027-01-02 email: files of the drive lead to their message',
  `CREATE INDEX email_attachments_by_node ON email_attachments (saved_node_id) WHERE saved_node_id IS NOT NULL;`
);

defineFileReference('email_attachments', 'hash');
countStorage(
  (db, companyId) =>
    db.one<{ bytes: number }>(
      `SELECT coalesce(sum(size_bytes), 0) AS bytes FROM email_inboxes WHERE company_id = :companyId`,
      { companyId }
    )!.bytes,
  'mail'
);

defineStep(
  '2027-01-09 email: conversations are shared with present colleagues only',
  `DELETE FROM email_shares WHERE NOT EXISTS (
     SELECT 1 FROM email_threads JOIN email_inboxes ON email_inboxes.id = inbox_id
     JOIN members ON members.company_id = email_inboxes.company_id
     WHERE email_threads.id = thread_id AND members.user_id = email_shares.user_id)`
);

defineStep('2027-01-14 email: previews have letters in place of their names', (db) => {
  const lists = [
    ['email_messages', 'preview'],
    ['email_threads', 'last_message_preview']
  ];
  for (const [table, column] of lists) {
    const rows = db.all<{ id: string; text: string }>(
      `SELECT id, ${column} AS text FROM ${table} WHERE ${column} GLOB '*&[a-zA-Z]*;*'`
    );
    for (const { id, text } of rows)
      db.run(`UPDATE ${table} SET ${column} = :text WHERE id = :id`, { id, text: decodeSigns(text) });
  }
});
