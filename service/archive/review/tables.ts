import { defineTables } from '../../core/database.ts';
import '../tables.ts';

defineTables('archive-review', [
  // The type that a document seems to have, until somebody confirms or corrects it.
  `CREATE TABLE archive_suggestions (
     document_id TEXT PRIMARY KEY REFERENCES archive_documents (id) ON DELETE CASCADE,
     type_id TEXT NOT NULL REFERENCES document_subgroups (id) ON DELETE CASCADE,
     is_sure INTEGER NOT NULL, confidence INTEGER NOT NULL
   );
   CREATE INDEX archive_suggestions_by_type ON archive_suggestions (type_id);`,
  // How the book stood when its transcript was last downloaded.
  "ALTER TABLE archive_books ADD COLUMN transcript TEXT NOT NULL DEFAULT '';"
]);
