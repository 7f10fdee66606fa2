import { defineTables } from '../core/database.ts';

defineTables('notes', [
  `CREATE TABLE notes (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     author_id TEXT REFERENCES users (id) ON DELETE SET NULL,
     title TEXT NOT NULL, text TEXT NOT NULL, color TEXT NOT NULL,
     version INTEGER NOT NULL DEFAULT 1, created_at TEXT NOT NULL, updated_at TEXT NOT NULL
   );
   CREATE INDEX notes_by_company ON notes (company_id, updated_at);`
]);
