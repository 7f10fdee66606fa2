import { defineStep, defineTables } from '../../core/database.ts';
import { defineFileReference } from '../../core/files.ts';
import { readByCompanySql } from '../../drive/tables.ts';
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
  `INSERT INTO unread_signatures SELECT id FROM drive_nodes
   WHERE is_file = 1 AND (mime_type = 'application/pdf' OR name LIKE '%.pdf')`
]);
// Before the next one, which has the files read.
defineStep(
  '2027-01-01 archive: late time-stamps are known',
  `ALTER TABLE signed_files ADD COLUMN is_stamped_late INTEGER NOT NULL DEFAULT 0;
   INSERT OR IGNORE INTO unread_signatures SELECT node_id FROM signed_files WHERE timestamp_is_placeholder = 0`
);
defineStep(
  '2027-01-01 archive: signatures are read by company',
  readByCompanySql(signatureReading, 'SELECT node_id FROM unread_signatures')
);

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

defineFileReference('internal_acts', 'file_hash');
