import { defineTables } from '../core/database.ts';

defineTables('reference', [
  `CREATE TABLE verified_certificates (
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     serial_number TEXT NOT NULL, registered_at TEXT NOT NULL,
     PRIMARY KEY (company_id, serial_number)
   ) WITHOUT ROWID;`
]);
