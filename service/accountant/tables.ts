/*
 * Builds the storage for deliveries to an accountant, as named steps handed to defineStep. The
 * first creates rules, mail sources, review items, deliveries and the record of which address has
 * which document. The later ones add columns to those tables and fill them for rows that already
 * exist, so each relies on the steps above it. Both SQL text and a function are accepted as a
 * step. The two bare imports load before the calls here, which refer to email_inboxes and
 * share_links without creating them.
 */
import { defineStep } from '../core/database.ts';
import '../email/tables.ts';
import '../share/tables.ts';

// An item is unique per rule, so two rules may each hold the same document for review, while
// delivered_documents has no rule in its key and joins them again per address, whatever the case
// of its ASCII letters. A delivery keeps the name of its rule, not its id: deleting a rule takes
// its items and source along but leaves the deliveries. Deleting a delivery also removes its
// delivered_documents rows.
defineStep(
  '2027-01-01 accountant: delivery of documents',
  `CREATE TABLE delivery_setup (
     company_id TEXT PRIMARY KEY REFERENCES companies (id) ON DELETE CASCADE,
     destination TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 1
   ) WITHOUT ROWID;
   CREATE TABLE delivery_rules (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     created_by TEXT REFERENCES users (id) ON DELETE SET NULL,
     name TEXT NOT NULL, source_kind TEXT NOT NULL, doc_types TEXT NOT NULL, folder_id TEXT,
     is_enabled INTEGER NOT NULL, preferences_version INTEGER NOT NULL,
     -- Whether somebody looks things through, to whom they go and when, as JSON.
     destination TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 1
   );
   CREATE INDEX delivery_rules_by_company ON delivery_rules (company_id, is_enabled);
   CREATE INDEX delivery_rules_by_maker ON delivery_rules (created_by);
   CREATE TABLE delivery_sources (
     id TEXT PRIMARY KEY, rule_id TEXT NOT NULL UNIQUE REFERENCES delivery_rules (id) ON DELETE CASCADE,
     inbox_id TEXT NOT NULL REFERENCES email_inboxes (id) ON DELETE CASCADE, example_message_id TEXT NOT NULL,
     name TEXT NOT NULL, sender TEXT NOT NULL, subject_contains TEXT NOT NULL, attachment_patterns TEXT NOT NULL,
     is_active INTEGER NOT NULL DEFAULT 0
   );
   CREATE INDEX delivery_sources_by_inbox ON delivery_sources (inbox_id, is_active);

   CREATE TABLE deliveries (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     rule_name TEXT NOT NULL, recipient TEXT NOT NULL, text TEXT NOT NULL, documents TEXT NOT NULL,
     status TEXT NOT NULL, reason TEXT NOT NULL DEFAULT '',
     created_at TEXT NOT NULL, sent_at TEXT, next_attempt_at TEXT
   );
   CREATE INDEX deliveries_by_company ON deliveries (company_id, created_at);

   CREATE TABLE delivery_items (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     rule_id TEXT NOT NULL REFERENCES delivery_rules (id) ON DELETE CASCADE,
     name TEXT NOT NULL, doc_type TEXT NOT NULL, doc_id TEXT NOT NULL, status TEXT NOT NULL, reason TEXT NOT NULL DEFAULT '',
     recipients TEXT NOT NULL,
     -- What a file contained when somebody looked it through.
     reviewed_hash TEXT, created_at TEXT NOT NULL, UNIQUE (rule_id, doc_type, doc_id)
   );
   CREATE INDEX delivery_items_by_company ON delivery_items (company_id, status, created_at, id);
   CREATE INDEX delivery_items_by_time ON delivery_items (company_id, created_at, id);
   CREATE INDEX delivery_items_by_rule ON delivery_items (rule_id, status);

   -- The same document goes to an address once, though two rules take it.
   CREATE TABLE delivered_documents (
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE, recipient TEXT NOT NULL COLLATE NOCASE,
     doc_type TEXT NOT NULL, doc_id TEXT NOT NULL,
     delivery_id TEXT NOT NULL REFERENCES deliveries (id) ON DELETE CASCADE,
     PRIMARY KEY (company_id, recipient, doc_type, doc_id)
   ) WITHOUT ROWID;
   CREATE INDEX delivered_documents_by_delivery ON delivered_documents (delivery_id)`
);

// The UPDATE has to read is_active before the column goes, and the index has to go before the
// column, because SQLite refuses to drop a column that an index uses. An e-mail rule with
// is_enabled 1 whose source had is_active 0, or that has no source at all, ends with 0; rules of
// another source kind keep their value.
defineStep(
  '2027-01-01 accountant: rules say why they rest',
  `ALTER TABLE delivery_rules ADD COLUMN paused_reason TEXT NOT NULL DEFAULT '';
   -- A source takes mail while its rule is on. Those that weren't started yet must not start by themselves.
   UPDATE delivery_rules SET is_enabled = 0
     WHERE source_kind = 'email' AND id NOT IN (SELECT rule_id FROM delivery_sources WHERE is_active = 1);
   DROP INDEX delivery_sources_by_inbox;
   ALTER TABLE delivery_sources DROP COLUMN is_active;
   CREATE INDEX delivery_sources_by_inbox ON delivery_sources (inbox_id)`
);

/**
 * Gives an SQL condition for a column with a JSON list of permissions as text. The quotes inside
 * the pattern make it match a whole entry, not part of a longer one. It contains a bare OR, so
 * whoever combines it with AND must put parentheses around it. On NULL, as for a member without a
 * role, it is not true.
 */
const mayManage = (column: string) => `${column} LIKE '%"*"%' OR ${column} LIKE '%"settings-access"%'`;

// Existing rules take the addresses of this moment as agreed; with the empty default, changeOf
// would report ADDRESS_CHANGED for those that send to a linked firm. The choice is that of
// linkedAddresses: the firm's own address, else those of its administrators. Without a current
// accountant the subquery yields NULL, and coalesce makes it an empty list.
defineStep(
  '2027-01-02 accountant: rules know to which addresses somebody has agreed',
  `ALTER TABLE delivery_rules ADD COLUMN known_addresses TEXT NOT NULL DEFAULT '[]';
   UPDATE delivery_rules SET known_addresses = coalesce((
     SELECT CASE WHEN coalesce(firms.email, '') <> '' THEN json_array(firms.email) ELSE (
       SELECT json_group_array(users.email) FROM members JOIN users ON users.id = members.user_id
       LEFT JOIN roles ON roles.id = members.role_id
       WHERE members.company_id = firms.id AND users.disabled_at IS NULL
         AND (${mayManage('members.permissions')} OR ${mayManage('roles.permissions')})) END
     FROM accountant_clients JOIN companies AS firms ON firms.id = accountant_id
     WHERE client_id = delivery_rules.company_id AND accountant_clients.ended_at IS NULL
     ORDER BY since DESC LIMIT 1), '[]');
   CREATE INDEX delivery_items_by_document ON delivery_items (doc_id, doc_type)`
);

// The columns must exist before the updates fill them. Rows for which no link or firm is found
// keep NULL.
defineStep('2027-01-10 accountant: by which link somebody has a document, and for which firm', (db) => {
  for (const [column, table] of [
    ['link_id', 'share_links'],
    ['firm_id', 'companies']
  ]) {
    // Table and column names can't be bound as parameters, so they are put into the text from the
    // fixed pairs above. SET NULL keeps the row when its link or firm is deleted, so the document
    // still counts as delivered to that address.
    db.run(
      `ALTER TABLE delivered_documents ADD COLUMN ${column} TEXT REFERENCES ${table} (id) ON DELETE SET NULL`
    );
    // Lets SQLite find the rows to set to NULL without reading the whole table when a link or firm
    // is deleted.
    db.run(`CREATE INDEX delivered_documents_by_${column} ON delivered_documents (${column})`);
  }
  // The primary key starts with company and recipient, which doesn't help a search by document
  // alone.
  db.run(
    'CREATE INDEX delivered_documents_by_document ON delivered_documents (doc_id, doc_type, company_id)'
  );
  // What was sent before links were noted names them in its text.
  db.run(
    `UPDATE delivered_documents SET link_id = (
       SELECT share_links.id FROM deliveries JOIN share_links ON share_links.company_id = deliveries.company_id
       WHERE deliveries.id = delivery_id AND share_links.node_id = CAST(doc_id AS INTEGER)
         AND instr(text, '/s/' || public_id) > 0)
     WHERE doc_type = 'drive_file'`
  );
  // Fills only what the search in the text left open, from the link_id noted beside the document
  // in the delivery's JSON. The join to share_links drops ids of links that no longer exist, which
  // the foreign key wouldn't accept.
  db.run(
    `UPDATE delivered_documents SET link_id = (
       SELECT share_links.id FROM deliveries JOIN json_each(documents) AS document
       JOIN share_links ON share_links.id = document.value ->> 'link_id'
       WHERE deliveries.id = delivery_id AND document.value ->> 'doc_id' = doc_id)
     WHERE link_id IS NULL`
  );
  // AND binds tighter than OR: a firm whose own address is the recipient counts even after its
  // work has ended, but known_addresses speak only for a current one. The first sort key is 0 for
  // a current firm and 1 for an ended one, so a current match wins, then the latest since.
  db.run(
    `UPDATE delivered_documents SET firm_id = (
       SELECT firms.id FROM accountant_clients JOIN companies AS firms ON firms.id = accountant_id
       WHERE client_id = delivered_documents.company_id AND (firms.email = recipient COLLATE NOCASE
         OR accountant_clients.ended_at IS NULL AND EXISTS (
           SELECT 1 FROM delivery_rules, json_each(known_addresses)
           WHERE delivery_rules.company_id = client_id AND value = recipient COLLATE NOCASE))
       ORDER BY accountant_clients.ended_at IS NOT NULL, since DESC LIMIT 1)`
  );
});
