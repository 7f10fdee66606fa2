import '../company/tables.ts';
import { countStorage } from '../workspace/storage.ts';
import { defineStep, defineTables, rebuildTable } from '../core/database.ts';
import { defineFileReference } from '../core/files.ts';
import { addMissingDrives } from './workspaces.ts';

/*
 * A node knows its parent and nothing else of the tree, so moving a folder changes one row. The trash and what goes for
 * ever are folders beside the root. `origin_id` says where a node lay before it was deleted; its rights still come from
 * there. Drives and nodes of one company are numbered together, from its own number times a thousand million on.
 */
defineTables('drive', [
  `CREATE TABLE drive_companies (
     company_id TEXT PRIMARY KEY REFERENCES companies (id) ON DELETE CASCADE,
     number INTEGER NOT NULL UNIQUE, last_id INTEGER NOT NULL
   );

   CREATE TABLE drive_workspaces (
     id INTEGER PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     name TEXT NOT NULL, is_system INTEGER NOT NULL DEFAULT 0,
     root_id INTEGER NOT NULL, trash_id INTEGER NOT NULL, purge_id INTEGER NOT NULL,
     bytes INTEGER NOT NULL DEFAULT 0, appearance_color TEXT, appearance_icon TEXT,
     provider TEXT NOT NULL DEFAULT 'local', oauth_connection_id TEXT, google_root_id TEXT,
     sync_status TEXT NOT NULL DEFAULT '', sync_error TEXT, last_synced_at TEXT,
     created_at TEXT NOT NULL, deleted_at TEXT, deleted_by TEXT REFERENCES users (id) ON DELETE SET NULL
   );
   CREATE INDEX drive_workspaces_by_company ON drive_workspaces (company_id);

   CREATE TABLE drive_nodes (
     id INTEGER PRIMARY KEY, parent_id INTEGER REFERENCES drive_nodes (id),
     workspace_id INTEGER NOT NULL REFERENCES drive_workspaces (id) DEFERRABLE INITIALLY DEFERRED,
     is_file INTEGER NOT NULL, name TEXT NOT NULL, sort_name TEXT NOT NULL,
     mime_type TEXT NOT NULL DEFAULT '', size INTEGER NOT NULL DEFAULT 0,
     content INTEGER NOT NULL DEFAULT 0, revision INTEGER NOT NULL DEFAULT 1,
     created_by TEXT REFERENCES users (id) ON DELETE SET NULL,
     created_at TEXT NOT NULL, modified_at TEXT NOT NULL, updated_at TEXT NOT NULL,
     appearance_color TEXT, appearance_icon TEXT, document_id TEXT, share_id TEXT,
     origin_id INTEGER REFERENCES drive_nodes (id) ON DELETE SET NULL,
     deleted_at TEXT, deleted_by TEXT, descendant_count INTEGER NOT NULL DEFAULT 0
   );
   CREATE INDEX drive_nodes_by_parent ON drive_nodes (parent_id, is_file, sort_name);
   CREATE INDEX drive_nodes_by_origin ON drive_nodes (origin_id) WHERE origin_id IS NOT NULL;
   CREATE UNIQUE INDEX drive_nodes_by_share ON drive_nodes (share_id) WHERE share_id IS NOT NULL;

   CREATE TABLE drive_versions (
     node_id INTEGER NOT NULL REFERENCES drive_nodes (id) ON DELETE CASCADE, number INTEGER NOT NULL,
     workspace_id INTEGER NOT NULL, size INTEGER NOT NULL, hash TEXT NOT NULL,
     created_by TEXT, created_at TEXT NOT NULL, PRIMARY KEY (node_id, number)
   ) WITHOUT ROWID;
   CREATE INDEX drive_versions_by_hash ON drive_versions (hash);
   CREATE TRIGGER drive_version_added AFTER INSERT ON drive_versions BEGIN
     UPDATE drive_workspaces SET bytes = bytes + new.size WHERE id = new.workspace_id; END;
   CREATE TRIGGER drive_version_gone AFTER DELETE ON drive_versions BEGIN
     UPDATE drive_workspaces SET bytes = bytes - old.size WHERE id = old.workspace_id; END;
   CREATE TRIGGER drive_version_moved AFTER UPDATE OF workspace_id ON drive_versions BEGIN
     UPDATE drive_workspaces SET bytes = bytes - old.size WHERE id = old.workspace_id;
     UPDATE drive_workspaces SET bytes = bytes + new.size WHERE id = new.workspace_id; END;

   CREATE TABLE drive_grants (
     id TEXT PRIMARY KEY, node_id INTEGER NOT NULL REFERENCES drive_nodes (id) ON DELETE CASCADE,
     user_id TEXT REFERENCES users (id) ON DELETE CASCADE, role_id TEXT REFERENCES roles (id) ON DELETE CASCADE,
     mask INTEGER NOT NULL, with_children INTEGER NOT NULL, created_at TEXT NOT NULL,
     CHECK ((user_id IS NULL) <> (role_id IS NULL))
   );
   CREATE UNIQUE INDEX drive_grants_by_user ON drive_grants (user_id, node_id) WHERE user_id IS NOT NULL;
   CREATE UNIQUE INDEX drive_grants_by_role ON drive_grants (role_id, node_id) WHERE role_id IS NOT NULL;
   CREATE INDEX drive_grants_by_node ON drive_grants (node_id);

   CREATE TABLE drive_folder_shares (
     id TEXT PRIMARY KEY, node_id INTEGER NOT NULL REFERENCES drive_nodes (id) ON DELETE CASCADE,
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE, mask INTEGER NOT NULL,
     recipient_id TEXT REFERENCES users (id) ON DELETE SET NULL,
     shared_by TEXT REFERENCES users (id) ON DELETE SET NULL,
     created_at TEXT NOT NULL, updated_at TEXT NOT NULL, UNIQUE (node_id, company_id)
   );
   CREATE INDEX drive_folder_shares_by_company ON drive_folder_shares (company_id);

   CREATE VIRTUAL TABLE drive_index USING fts5 (
     name, text, content = '', contentless_delete = 1, tokenize = 'unicode61', prefix = '7'
   );
   CREATE TABLE drive_texts (
     node_id INTEGER PRIMARY KEY REFERENCES drive_nodes (id) ON DELETE CASCADE,
     status TEXT NOT NULL, text TEXT NOT NULL DEFAULT ''
   );
   CREATE INDEX drive_texts_waiting ON drive_texts (node_id) WHERE status = 'processing';
   CREATE TABLE drive_facts (
     node_id INTEGER PRIMARY KEY REFERENCES drive_nodes (id) ON DELETE CASCADE,
     doc_type TEXT NOT NULL, number TEXT NOT NULL, amount REAL, currency TEXT NOT NULL,
     doc_date TEXT NOT NULL, due_date TEXT NOT NULL, vendor TEXT NOT NULL, buyer TEXT NOT NULL, more TEXT NOT NULL
   );

   CREATE TABLE drive_recent (
     node_id INTEGER NOT NULL REFERENCES drive_nodes (id) ON DELETE CASCADE,
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE, at TEXT NOT NULL, PRIMARY KEY (node_id, user_id)
   ) WITHOUT ROWID;
   CREATE INDEX drive_recent_by_user ON drive_recent (user_id, at);
   CREATE TABLE drive_stars (
     node_id INTEGER NOT NULL REFERENCES drive_nodes (id) ON DELETE CASCADE,
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE, PRIMARY KEY (user_id, node_id)
   ) WITHOUT ROWID;
   CREATE INDEX drive_stars_by_node ON drive_stars (node_id);

   CREATE TABLE drive_pings (
     id TEXT PRIMARY KEY, node_id INTEGER NOT NULL REFERENCES drive_nodes (id) ON DELETE CASCADE,
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
     actor_id TEXT REFERENCES users (id) ON DELETE SET NULL, message TEXT NOT NULL, at TEXT NOT NULL, seen_at TEXT
   );
   CREATE INDEX drive_pings_unseen ON drive_pings (user_id, node_id) WHERE seen_at IS NULL;
   CREATE INDEX drive_pings_by_node ON drive_pings (node_id);

   CREATE TABLE drive_log (
     id INTEGER PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE, at TEXT NOT NULL,
     user_id TEXT, category TEXT NOT NULL, outcome TEXT NOT NULL DEFAULT 'success', action TEXT NOT NULL,
     node_id INTEGER, parent_id INTEGER, is_file INTEGER NOT NULL DEFAULT 0, name TEXT NOT NULL,
     workspace_name TEXT NOT NULL, shared_root_id INTEGER, details TEXT NOT NULL DEFAULT '{}'
   );
   CREATE INDEX drive_log_by_company ON drive_log (company_id, at);
   CREATE INDEX drive_log_by_shared_root ON drive_log (shared_root_id, id) WHERE shared_root_id IS NOT NULL;
   CREATE TABLE drive_activity_seen (
     user_id TEXT NOT NULL REFERENCES users (id) ON DELETE CASCADE,
     node_id INTEGER NOT NULL, through INTEGER NOT NULL, PRIMARY KEY (user_id, node_id)
   ) WITHOUT ROWID;

   CREATE TABLE drive_google_connections (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     google_email TEXT NOT NULL
   );

   CREATE TABLE drive_purges (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     workspace_id INTEGER NOT NULL, folder_id INTEGER, status TEXT NOT NULL, total INTEGER NOT NULL,
     purged INTEGER NOT NULL DEFAULT 0, last_error TEXT
   );`,
  addMissingDrives,
  'CREATE INDEX drive_log_by_node ON drive_log (node_id, id)',
  `CREATE TABLE drive_previews (hash TEXT PRIMARY KEY, status TEXT NOT NULL, picture TEXT) WITHOUT ROWID;
   CREATE INDEX drive_previews_by_picture ON drive_previews (picture) WHERE picture IS NOT NULL`
]);

/** For a step: one job for each company whose nodes are found takes the place of the one that was for all. */
export const readByCompanySql = (job: string, nodes: string) => `
  DELETE FROM jobs WHERE type = '${job}' AND company_id IS NULL AND finished_at IS NULL;
  INSERT INTO jobs (id, type, company_id, line, status, can_stop, input, created_at)
    SELECT '${job}-' || company_id, '${job}', company_id, company_id, 'queued', 0, 'null',
      strftime('%Y-%m-%dT%H:%M:%fZ', 'now')
    FROM drive_companies WHERE number IN (SELECT node_id / 1000000000 FROM (${nodes}))`;
defineStep(
  '2027-01-01 drive: texts are read by company',
  readByCompanySql('DRIVE_READING', "SELECT node_id FROM drive_texts WHERE status = 'processing'")
);

/** Figures of the room that files take are read from here, since counting 100,000 files takes too long. */
defineStep(
  '2027-01-01 drive: figures of files are kept',
  `ALTER TABLE drive_workspaces ADD COLUMN files INTEGER NOT NULL DEFAULT 0;
   ALTER TABLE drive_nodes ADD COLUMN deleted_bytes INTEGER NOT NULL DEFAULT 0;
   WITH counts AS (SELECT workspace_id, count(*) AS files FROM drive_nodes WHERE is_file = 1 GROUP BY workspace_id)
   UPDATE drive_workspaces SET files = counts.files FROM counts WHERE counts.workspace_id = drive_workspaces.id;
   WITH RECURSIVE inside (top_id, id) AS (
     SELECT id, id FROM drive_nodes WHERE deleted_at IS NOT NULL
     UNION ALL SELECT top_id, n.id FROM inside JOIN drive_nodes n ON n.parent_id = inside.id
   ), sums AS (
     SELECT top_id, sum(size) AS bytes FROM inside JOIN drive_versions ON node_id = inside.id GROUP BY top_id
   ) UPDATE drive_nodes SET deleted_bytes = bytes FROM sums WHERE top_id = drive_nodes.id;
   CREATE TRIGGER drive_file_added AFTER INSERT ON drive_nodes WHEN new.is_file = 1 BEGIN
     UPDATE drive_workspaces SET files = files + 1 WHERE id = new.workspace_id; END;
   CREATE TRIGGER drive_file_gone AFTER DELETE ON drive_nodes WHEN old.is_file = 1 BEGIN
     UPDATE drive_workspaces SET files = files - 1 WHERE id = old.workspace_id; END;
   CREATE TRIGGER drive_file_moved AFTER UPDATE OF workspace_id ON drive_nodes WHEN new.is_file = 1 BEGIN
     UPDATE drive_workspaces SET files = files - 1 WHERE id = old.workspace_id;
     UPDATE drive_workspaces SET files = files + 1 WHERE id = new.workspace_id; END;`
);

defineFileReference('drive_versions', 'hash');
defineFileReference('drive_previews', 'picture');
countStorage(
  (db, companyId) =>
    db.one<{ bytes: number }>(
      'SELECT coalesce(sum(bytes), 0) AS bytes FROM drive_workspaces WHERE company_id = :companyId',
      { companyId }
    )!.bytes
);

defineStep(
  '2027-01-01 drive: whoever has left a company keeps no rights on its folders',
  `DELETE FROM drive_grants WHERE user_id IS NOT NULL AND user_id NOT IN
     (SELECT user_id FROM members JOIN drive_workspaces w USING (company_id) JOIN drive_nodes n ON n.workspace_id = w.id
      WHERE n.id = drive_grants.node_id)`
);

defineStep(
  '2027-01-01 drive: recognised pages keep the places of their words',
  `CREATE TABLE drive_scans (
     node_id INTEGER PRIMARY KEY REFERENCES drive_nodes (id) ON DELETE CASCADE,
     -- Compressed JSON.
     pages BLOB NOT NULL
   );`
);

// Until now nobody knows which had no text because a program was missing. They are read once more.
defineStep(
  '2027-01-01 drive: texts say which program was missing',
  `ALTER TABLE drive_texts ADD COLUMN missing_program TEXT NOT NULL DEFAULT '';
   CREATE INDEX drive_texts_by_missing_program ON drive_texts (missing_program) WHERE missing_program <> '';
   UPDATE drive_texts SET missing_program = iif(mime_type LIKE 'image/%' OR mime_type = 'application/pdf', 'tesseract', 'office')
   FROM drive_nodes WHERE id = node_id AND status = 'unsupported' AND (
     mime_type LIKE 'image/%' OR mime_type = 'application/pdf'
     OR name LIKE '%.doc' OR name LIKE '%.xls' OR name LIKE '%.ppt' OR name LIKE '%.rtf')`
);

defineStep('2027-01-03 drive: programs have rights of their own', (db) => {
  rebuildTable(db, 'drive_grants', (sql) =>
    sql
      .replace('mask INTEGER', 'key_id TEXT REFERENCES api_keys (id) ON DELETE CASCADE, mask INTEGER')
      .replace(
        '(user_id IS NULL) <> (role_id IS NULL)',
        '(user_id IS NOT NULL) + (role_id IS NOT NULL) + (key_id IS NOT NULL) = 1'
      )
  );
  db.run(
    'CREATE UNIQUE INDEX drive_grants_by_key ON drive_grants (key_id, node_id) WHERE key_id IS NOT NULL'
  );
});

defineStep(
  '2027-01-04 drive: what is left to copy',
  `CREATE TABLE drive_copies_begun (
     node_id INTEGER PRIMARY KEY REFERENCES drive_nodes (id) ON DELETE CASCADE,
     rest TEXT NOT NULL
   )`
);

// Older texts get theirs when they are next indexed: finding all at once would take minutes.
defineStep('2027-01-07 drive: texts keep their words', 'ALTER TABLE drive_texts ADD COLUMN words TEXT');
