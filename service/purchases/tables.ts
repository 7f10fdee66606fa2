import { defineStep, defineTables } from '../core/database.ts';
import { defineFileReference } from '../core/files.ts';
import { countStorage } from '../workspace/storage.ts';

defineTables('purchases', [
  `CREATE TABLE incoming_invoices (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     version INTEGER NOT NULL DEFAULT 1, status TEXT NOT NULL, source TEXT NOT NULL,
     file_name TEXT NOT NULL, file_hash TEXT NOT NULL, file_size INTEGER NOT NULL,
     invoice TEXT, extraction_error TEXT NOT NULL DEFAULT '',
     invoice_id TEXT REFERENCES invoices (id) ON DELETE SET NULL, created_at TEXT NOT NULL,
     -- The same document comes under several names, and from several people.
     UNIQUE (company_id, file_hash)
   );
   CREATE INDEX incoming_invoices_by_status ON incoming_invoices (company_id, status, created_at);`
]);
defineStep('2027-01-01 purchases: what mail brought that is no invoice', (db) =>
  db.run(`CREATE TABLE other_attachments (
    company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE, file_hash TEXT NOT NULL,
    PRIMARY KEY (company_id, file_hash)
  ) WITHOUT ROWID`)
);
defineFileReference('incoming_invoices', 'file_hash');

// Once it is imported, the file counts as the invoice's own.
countStorage(
  (db, companyId) =>
    db.one<{ bytes: number }>(
      `SELECT coalesce(SUM(file_size), 0) AS bytes FROM incoming_invoices
       WHERE company_id = :companyId AND status <> 'imported'`,
      { companyId }
    )!.bytes
);
