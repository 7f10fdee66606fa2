import { defineTables } from '../../core/database.ts';
import '../registry/tables.ts';

defineTables('archive-deadlines', [
  `CREATE TABLE document_deadlines (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     kind TEXT NOT NULL, date TEXT NOT NULL, state TEXT NOT NULL DEFAULT 'open',
     -- The file in which it was read, or the entry of the registry book that sets it.
     node_id INTEGER REFERENCES drive_nodes (id) ON DELETE CASCADE,
     entry_id TEXT UNIQUE REFERENCES registry_entries (id) ON DELETE CASCADE,
     reminders TEXT NOT NULL DEFAULT '[7,1]',
     UNIQUE (node_id, kind)
   );
   CREATE INDEX document_deadlines_by_company ON document_deadlines (company_id, date);
   CREATE INDEX document_deadlines_open ON document_deadlines (date) WHERE state = 'open';

   -- The files that were read before.
   INSERT INTO document_deadlines (id, company_id, kind, date, node_id)
   SELECT lower(hex(randomblob(16))), company_id, kind, day, node_id FROM (
     SELECT node_id, 'payment' AS kind, due_date AS day FROM drive_facts
     UNION ALL SELECT node_id, 'expiry', json_extract(more, '$.end_date') FROM drive_facts
   ) JOIN drive_nodes nodes ON nodes.id = node_id JOIN drive_workspaces ON drive_workspaces.id = workspace_id
   WHERE day >= date('now') GROUP BY company_id, kind, day, nodes.name;`,
  // As they are listed.
  `CREATE INDEX document_deadlines_in_order ON document_deadlines (
     company_id, state <> 'open', iif(state = 'open', date, ''), date DESC, id, state
   );`
]);
