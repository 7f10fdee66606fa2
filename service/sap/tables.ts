import { defineStep } from '../core/database.ts';

defineStep(
  '2027-01-02 sap: connections to SAP Business One',
  `CREATE TABLE sap_connections (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL UNIQUE REFERENCES companies (id) ON DELETE CASCADE,
     server TEXT NOT NULL, company_db TEXT NOT NULL, username TEXT NOT NULL,
     -- Sealed.
     password TEXT NOT NULL,
     status TEXT NOT NULL DEFAULT 'inactive', bridge_registered INTEGER NOT NULL DEFAULT 0,
     last_sync_at TEXT,
     -- Why SAP didn't let us in when it was last asked.
     last_error_code TEXT NOT NULL DEFAULT '', version INTEGER NOT NULL DEFAULT 1
   );

   -- What was sent to SAP; without a number where its answer isn't known yet.
   CREATE TABLE sap_postings (
     operation_id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     number TEXT, at TEXT NOT NULL
   );
   CREATE INDEX sap_postings_by_company ON sap_postings (company_id) WHERE number IS NOT NULL;

   -- The sample database's own books, which no company's records reach into.
   CREATE TABLE sap_sample_documents (
     number INTEGER PRIMARY KEY AUTOINCREMENT, operation_id TEXT NOT NULL UNIQUE, document TEXT NOT NULL
   );`
);
