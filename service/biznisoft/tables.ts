/*
 * Declares the tables of the BizniSoft connection and the columns added to its settings since. The
 * bare imports are evaluated before the calls below, which matters because these tables refer to
 * warehouses and archive_documents. Settings hold one row for each company, and locations, runs
 * and documents hang on the company as well.
 */
import { defineStep } from '../core/database.ts';
import '../archive/tables.ts';
import '../inventory/tables.ts';

// Deleting a company takes all of its rows along, while deleting a warehouse only empties the link
// of its locations. A location without a warehouse makes the next sync end with
// LOCATION_MAPPING_REQUIRED. The job_id is not a foreign key, so a run may stand without a job.
defineStep(
  '2027-01-01 biznisoft: stock and articles from another system',
  `CREATE TABLE inventory_settings (
     company_id TEXT PRIMARY KEY REFERENCES companies (id) ON DELETE CASCADE,
     mode TEXT NOT NULL, provider TEXT NOT NULL,
     connection_host TEXT NOT NULL, connection_port INTEGER NOT NULL, connection_user TEXT NOT NULL,
     connection_tls INTEGER NOT NULL, external_database TEXT NOT NULL, catalog_url TEXT NOT NULL,
     -- Sealed.
     password TEXT NOT NULL,
     saved_at TEXT NOT NULL
   );

   CREATE TABLE biznisoft_locations (
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     external_id TEXT NOT NULL, name TEXT NOT NULL,
     warehouse_id TEXT REFERENCES warehouses (id) ON DELETE SET NULL,
     PRIMARY KEY (company_id, external_id)
   ) WITHOUT ROWID;
   CREATE INDEX biznisoft_locations_by_warehouse ON biznisoft_locations (warehouse_id);

   CREATE TABLE biznisoft_runs (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     operation TEXT NOT NULL, status TEXT NOT NULL,
     done INTEGER NOT NULL DEFAULT 0, total INTEGER NOT NULL DEFAULT 0,
     created_at TEXT NOT NULL, started_at TEXT, finished_at TEXT, error_code TEXT,
     -- The job that does it.
     job_id TEXT
   );
   CREATE INDEX biznisoft_runs_by_company ON biznisoft_runs (company_id, created_at);

   -- Exports overlap: what came with an earlier one is known by its name, date and content.
   CREATE TABLE biznisoft_documents (
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     name TEXT NOT NULL, date TEXT NOT NULL, hash TEXT NOT NULL,
     document_id TEXT NOT NULL REFERENCES archive_documents (id) ON DELETE CASCADE,
     PRIMARY KEY (company_id, hash, date, name)
   ) WITHOUT ROWID;
   CREATE INDEX biznisoft_documents_by_document ON biznisoft_documents (document_id);`
);

// endConnection sets this to 1 when a job can no longer be stopped, and leaves the row in place.
// That job calls endConnection again when it finishes, and only then is the row deleted. The
// default covers rows that already exist, which a NOT NULL column needs.
defineStep(
  '2027-01-01 biznisoft: what is being written ends before its connection',
  // Until then the company has no settings any more.
  'ALTER TABLE inventory_settings ADD COLUMN is_ending INTEGER NOT NULL DEFAULT 0'
);

// Rows that exist already, and inserts that don't name the column, begin at version 1.
defineStep(
  '2027-01-03 biznisoft: settings know their version',
  'ALTER TABLE inventory_settings ADD COLUMN version INTEGER NOT NULL DEFAULT 1'
);
