/*
 * Creates the table behind a company's exports and registers its hash column as a reference to
 * stored files. A row exists before its file does, so hash and totals start out null.
 */
import { defineTables } from '../core/database.ts';
import { defineFileReference } from '../core/files.ts';

defineTables('data-export', [
  `CREATE TABLE data_exports (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     user_id TEXT, job_id TEXT NOT NULL, created_at TEXT NOT NULL,
     -- Of the finished file, as long as it is kept.
     hash TEXT, total_files INTEGER, total_size INTEGER
   );
   CREATE INDEX data_exports_by_company ON data_exports (company_id, created_at);
   CREATE INDEX data_exports_by_hash ON data_exports (hash);`
]);
defineFileReference('data_exports', 'hash');
