import { defineTables } from '../../core/database.ts';
import '../tables.ts';

defineTables('archive-duplicates', [
  `CREATE TABLE duplicate_findings (
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     -- The document that was first, and the file that is equal to its own.
     document_id TEXT NOT NULL REFERENCES archive_documents (id) ON DELETE CASCADE,
     node_id INTEGER NOT NULL REFERENCES drive_nodes (id) ON DELETE CASCADE
   );
   CREATE INDEX duplicate_findings_by_company ON duplicate_findings (company_id);
   CREATE INDEX duplicate_findings_by_document ON duplicate_findings (document_id);
   CREATE INDEX duplicate_findings_by_node ON duplicate_findings (node_id);
   CREATE TABLE duplicate_scans (
     company_id TEXT PRIMARY KEY REFERENCES companies (id) ON DELETE CASCADE, finished_at TEXT NOT NULL
   );`
]);
