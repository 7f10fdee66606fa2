/*
 * Extends the archive's documents with what searching, sorting, tags and comments need. The steps
 * depend on their order: the first adds search_name as an empty column, foldNames then fills it
 * for the rows that exist, and the last adds two more indexes. namesOf folds the name for those
 * old rows as well as for later writers, so that old and new names sort and match alike.
 */
import { foldText } from '#domain/search-text.ts';
import type { Database } from '../../core/database.ts';
import { defineTables } from '../../core/database.ts';
import '../tables.ts';

/** How the list of documents finds and sorts a name. Whoever writes a document's name writes this beside it. */
export const namesOf = (name: string) => ({ name, search_name: foldText(name) });

/**
 * Folding is a TypeScript function, which plain SQL can't call, so the names are read out and
 * written back one by one.
 */
function foldNames(db: Database) {
  for (const { id, name } of db.all<{ id: string; name: string }>('SELECT id, name FROM archive_documents')) {
    db.update('archive_documents', id, namesOf(name));
  }
}

// With a date in 2020, a duration of 12 gives 23 / 12 = 1 and so 2021, while 13 gives 24 / 12 = 2
// and 2022; 0 becomes 9999, which sorts last. SQLite can add a generated column to an existing
// table only as VIRTUAL, but may still index it. Tags are unique by their folded form, so two
// spellings that fold alike are one tag. Comments outlive their writer, with user_id set to null,
// but not their document.
defineTables('archive-library', [
  // The year at whose end a document may go; periods that aren't whole years end with the next one.
  `ALTER TABLE archive_documents ADD COLUMN search_name TEXT NOT NULL DEFAULT '';
   ALTER TABLE archive_documents ADD COLUMN keep_until INTEGER GENERATED ALWAYS AS
     (iif(duration = 0, 9999, CAST(substr(date, 1, 4) AS INTEGER) + (duration + 11) / 12)) VIRTUAL;
   -- Searches read this one instead of the rows.
   CREATE INDEX archive_documents_by_time ON archive_documents (
     company_id, created_at, id, search_name, type_id, status, node_id, valid_until
   );
   CREATE INDEX archive_documents_by_date ON archive_documents (company_id, date, id);
   CREATE INDEX archive_documents_by_name ON archive_documents (company_id, search_name, id);
   CREATE INDEX archive_documents_by_end ON archive_documents (company_id, keep_until, id);

   CREATE TABLE archive_tags (
     document_id TEXT NOT NULL REFERENCES archive_documents (id) ON DELETE CASCADE,
     company_id TEXT NOT NULL, tag TEXT NOT NULL, search_tag TEXT NOT NULL,
     UNIQUE (document_id, search_tag)
   );
   CREATE INDEX archive_tags_by_tag ON archive_tags (company_id, search_tag, document_id);
   CREATE TABLE archive_tag_log (
     id TEXT PRIMARY KEY, document_id TEXT NOT NULL REFERENCES archive_documents (id) ON DELETE CASCADE,
     at TEXT NOT NULL, user_id TEXT, action TEXT NOT NULL, tag TEXT NOT NULL
   );
   CREATE INDEX archive_tag_log_by_document ON archive_tag_log (document_id, at);
   CREATE TABLE archive_comments (
     id TEXT PRIMARY KEY, document_id TEXT NOT NULL REFERENCES archive_documents (id) ON DELETE CASCADE,
     user_id TEXT REFERENCES users (id) ON DELETE SET NULL, text TEXT NOT NULL, created_at TEXT NOT NULL
   );
   CREATE INDEX archive_comments_by_document ON archive_comments (document_id, created_at);`,
  foldNames,
  `CREATE INDEX archive_documents_by_place ON archive_documents (
     company_id, storage_id, created_at, id, search_name, type_id, status, node_id, valid_until
   );
   CREATE INDEX archive_documents_by_validity ON archive_documents (company_id, valid_until);`
]);
