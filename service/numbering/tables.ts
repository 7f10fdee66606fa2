import { defineTables } from '../core/database.ts';

defineTables('numbering', [
  `CREATE TABLE numbering_settings (
     company_id TEXT PRIMARY KEY REFERENCES companies (id) ON DELETE CASCADE,
     settings TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 1
   );

   CREATE TABLE numbering_counters (
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     series TEXT NOT NULL, last INTEGER NOT NULL,
     PRIMARY KEY (company_id, series)
   ) WITHOUT ROWID;`,
  // The year in which they were chosen.
  `ALTER TABLE numbering_settings ADD COLUMN year TEXT;`
]);
