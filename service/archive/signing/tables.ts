import { defineTables } from '../../core/database.ts';
import { defineFileReference } from '../../core/files.ts';
import { startJob } from '../../core/jobs.ts';
import '../../drive/tables.ts';
import '../../reference/tables.ts';

export const signatureReading = 'SIGNATURE_READING';

defineTables('archive-signatures', [
  // Only PDFs that are signed stay here. Of the dates the second is the one until which the file can be proved.
  `CREATE TABLE signed_files (
     node_id INTEGER PRIMARY KEY REFERENCES drive_nodes (id) ON DELETE CASCADE,
     signer_name TEXT NOT NULL, signature_count INTEGER NOT NULL, verdict TEXT NOT NULL,
     signature_valid_until TEXT NOT NULL, timestamp_valid_until TEXT NOT NULL,
     timestamp_is_placeholder INTEGER NOT NULL
   );
   CREATE TABLE unread_signatures (
     node_id INTEGER PRIMARY KEY REFERENCES drive_nodes (id) ON DELETE CASCADE
   );`,
  (db) => {
    const found = db.run(
      `INSERT INTO unread_signatures SELECT id FROM drive_nodes
       WHERE is_file = 1 AND (mime_type = 'application/pdf' OR name LIKE '%.pdf')`
    );
    if (found > 0) startJob(db, signatureReading, {}, null);
  }
]);

defineTables('internal-acts', [
  `CREATE TABLE internal_acts (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     name TEXT NOT NULL, act_number TEXT NOT NULL COLLATE NOCASE,
     person_name TEXT NOT NULL, person_position TEXT NOT NULL,
     serial_number TEXT NOT NULL, valid_until TEXT NOT NULL, file_hash TEXT NOT NULL,
     created_by TEXT REFERENCES users (id) ON DELETE SET NULL, created_at TEXT NOT NULL,
     UNIQUE (company_id, act_number)
   );
   CREATE INDEX internal_acts_by_file ON internal_acts (file_hash);
   DROP TABLE verified_certificates;`
]);

defineFileReference('SELECT 1 FROM internal_acts WHERE file_hash = :hash');
