import { defineStep, defineTables, rebuildTable } from '../core/database.ts';
import '../company/tables.ts';
import '../drive/tables.ts';

defineTables('archive', [
  `CREATE TABLE archive_documents (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     node_id INTEGER NOT NULL REFERENCES drive_nodes (id),
     name TEXT NOT NULL, original_name TEXT NOT NULL,
     type_id TEXT REFERENCES document_subgroups (id), date TEXT NOT NULL, duration INTEGER NOT NULL,
     status TEXT NOT NULL, signed INTEGER NOT NULL DEFAULT 0, certificate TEXT NOT NULL DEFAULT '',
     valid_until TEXT NOT NULL DEFAULT '', created_by TEXT REFERENCES users (id) ON DELETE SET NULL,
     created_at TEXT NOT NULL
   );
   CREATE INDEX archive_documents_by_company ON archive_documents (company_id, status, created_at);
   CREATE INDEX archive_documents_by_node ON archive_documents (node_id);
   CREATE INDEX archive_documents_by_type ON archive_documents (type_id);`,
  `CREATE TABLE storage_locations (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     name TEXT NOT NULL, address TEXT NOT NULL DEFAULT ''
   );
   CREATE INDEX storage_locations_by_company ON storage_locations (company_id);
   CREATE TABLE storage_units (
     id TEXT PRIMARY KEY, location_id TEXT NOT NULL REFERENCES storage_locations (id) ON DELETE CASCADE,
     name TEXT NOT NULL
   );
   CREATE INDEX storage_units_by_location ON storage_units (location_id);

   -- Paper lies in a unit. "izvor" names the system that files came from.
   ALTER TABLE archive_documents ADD COLUMN storage_id TEXT REFERENCES storage_units (id);
   ALTER TABLE archive_documents ADD COLUMN izvor TEXT NOT NULL DEFAULT '';
   CREATE INDEX archive_documents_by_day ON archive_documents (company_id, type_id, date);
   CREATE INDEX archive_documents_by_storage ON archive_documents (storage_id);

   CREATE TABLE archive_books (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     year INTEGER NOT NULL, name TEXT NOT NULL, document_types TEXT NOT NULL,
     last_number INTEGER NOT NULL DEFAULT 0, created_at TEXT NOT NULL,
     UNIQUE (company_id, year)
   );
   -- A lifted lock stays, with its reason.
   CREATE TABLE archive_year_locks (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     year INTEGER NOT NULL, locked_at TEXT NOT NULL, locked_by TEXT REFERENCES users (id) ON DELETE SET NULL,
     lifted_at TEXT, lifted_by TEXT REFERENCES users (id) ON DELETE SET NULL, reason TEXT NOT NULL DEFAULT ''
   );
   CREATE UNIQUE INDEX archive_year_locks_in_force ON archive_year_locks (company_id, year)
     WHERE lifted_at IS NULL;

   CREATE TABLE disposal_records (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     broj TEXT NOT NULL, datum TEXT NOT NULL, osnov TEXT NOT NULL, potpisnik TEXT NOT NULL, napomena TEXT
   );
   CREATE INDEX disposal_records_by_company ON disposal_records (company_id, datum);

   -- "source_key" names the documents that an entry was made from, "corrected" the fields that a person has changed.
   CREATE TABLE archive_entries (
     id TEXT PRIMARY KEY, book_id TEXT NOT NULL REFERENCES archive_books (id) ON DELETE CASCADE,
     redni_broj INTEGER NOT NULL, datum_upisa TEXT NOT NULL, godina_nastanka INTEGER NOT NULL,
     sadrzaj TEXT NOT NULL, sadrzaj_id TEXT NOT NULL, klasifikaciona_oznaka TEXT NOT NULL,
     rok_cuvanja INTEGER NOT NULL, rok_cuvanja_tip TEXT NOT NULL, rok_cuvanja_uslov TEXT NOT NULL,
     broj_saglasnosti TEXT NOT NULL, kolicina REAL NOT NULL, kolicina_jedinica TEXT NOT NULL,
     elektronski INTEGER NOT NULL, extension TEXT NOT NULL, velicina INTEGER NOT NULL,
     izvor TEXT NOT NULL DEFAULT '', adresa TEXT NOT NULL, lokacija TEXT NOT NULL, skladiste TEXT NOT NULL,
     napomena TEXT NOT NULL, document_id TEXT,
     zapisnik_id TEXT REFERENCES disposal_records (id) ON DELETE SET NULL,
     source_key TEXT, snapshot_count INTEGER NOT NULL DEFAULT 0, corrected TEXT NOT NULL DEFAULT '[]',
     search_text TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 1,
     UNIQUE (book_id, redni_broj), UNIQUE (book_id, source_key)
   );
   CREATE INDEX archive_entries_by_record ON archive_entries (zapisnik_id);`,
  // Paper is archived without a file, and what somebody has confirmed remembers when.
  `CREATE TABLE kept_documents (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     node_id INTEGER REFERENCES drive_nodes (id),
     name TEXT NOT NULL, original_name TEXT NOT NULL,
     type_id TEXT REFERENCES document_subgroups (id), date TEXT NOT NULL, duration INTEGER NOT NULL,
     status TEXT NOT NULL, reviewed_at TEXT, signed INTEGER NOT NULL DEFAULT 0,
     certificate TEXT NOT NULL DEFAULT '', valid_until TEXT NOT NULL DEFAULT '',
     storage_id TEXT REFERENCES storage_units (id), izvor TEXT NOT NULL DEFAULT '',
     created_by TEXT REFERENCES users (id) ON DELETE SET NULL, created_at TEXT NOT NULL
   );
   INSERT INTO kept_documents (id, company_id, node_id, name, original_name, type_id, date, duration, status, signed,
     certificate, valid_until, storage_id, izvor, created_by, created_at)
   SELECT id, company_id, node_id, name, original_name, type_id, date, duration, status, signed,
     certificate, valid_until, storage_id, izvor, created_by, created_at FROM archive_documents;
   DROP TABLE archive_documents;
   ALTER TABLE kept_documents RENAME TO archive_documents;
   CREATE INDEX archive_documents_by_company ON archive_documents (company_id, status, created_at);
   CREATE INDEX archive_documents_by_node ON archive_documents (node_id);
   CREATE INDEX archive_documents_by_type ON archive_documents (type_id);
   CREATE INDEX archive_documents_by_day ON archive_documents (company_id, type_id, date);
   CREATE INDEX archive_documents_by_storage ON archive_documents (storage_id);`,
  // How this one is kept, where somebody has chosen otherwise than its type says.
  'ALTER TABLE archive_documents ADD COLUMN own_retention TEXT',
  'ALTER TABLE archive_documents ADD COLUMN reviewed_by TEXT REFERENCES users (id) ON DELETE SET NULL'
]);

defineStep(
  '2027-01-01 archive: records know their version',
  `ALTER TABLE document_subgroups ADD COLUMN version INTEGER NOT NULL DEFAULT 1;
   ALTER TABLE storage_locations ADD COLUMN version INTEGER NOT NULL DEFAULT 1;
   ALTER TABLE archive_books ADD COLUMN version INTEGER NOT NULL DEFAULT 1;
   ALTER TABLE disposal_records ADD COLUMN version INTEGER NOT NULL DEFAULT 1`
);

// Documents that came after an entry was disposed of get one of their own, of the same type and place.
defineStep('2027-01-01 archive: a source has several entries', (db) =>
  rebuildTable(db, 'archive_entries', (sql) => sql.replace(', UNIQUE (book_id, source_key)', ''))
);
defineStep(
  '2027-01-01 archive: entries are found by their source',
  'CREATE INDEX archive_entries_by_source ON archive_entries (book_id, source_key)'
);
defineStep(
  '2027-01-01 archive: entries list their own documents',
  // So far an entry has counted all of its type and place that were there at its last synchronisation.
  `ALTER TABLE archive_documents ADD COLUMN entry_id TEXT REFERENCES archive_entries (id) ON DELETE SET NULL;
   CREATE INDEX archive_documents_by_entry ON archive_documents (entry_id, company_id, date);
   UPDATE archive_documents SET entry_id = listed.entry_id FROM (
     SELECT documents.id, entries.id AS entry_id, snapshot_count, row_number() OVER (
       PARTITION BY entries.id ORDER BY coalesce(reviewed_at, documents.created_at), documents.id
     ) AS place
     FROM archive_entries entries JOIN archive_books books ON books.id = book_id
     JOIN archive_documents documents ON documents.company_id = books.company_id AND status = 'archived'
       AND type_id = substr(source_key, 1, instr(source_key, '|') - 1)
       AND date BETWEEN year || '-01-01' AND year || '-12-31'
       AND source_key = type_id || '|' || documents.izvor || '|' || coalesce(storage_id, '')
   ) listed WHERE listed.id = archive_documents.id AND place <= snapshot_count`
);
defineStep(
  '2027-01-01 archive: documents know how they are kept',
  // A shorter period than the type's is an old one of the type.
  `ALTER TABLE archive_documents ADD COLUMN retention TEXT NOT NULL DEFAULT 'PERMANENT';
   ALTER TABLE archive_documents ADD COLUMN has_own_retention INTEGER NOT NULL DEFAULT 0;
   UPDATE archive_documents SET
     retention = coalesce(own_retention,
       CASE WHEN duration > 0 THEN 'YEARS' WHEN types.rok_cuvanja_tip = 'YEARS' THEN 'PERMANENT' ELSE types.rok_cuvanja_tip END),
     has_own_retention = own_retention IS NOT NULL OR types.rok_cuvanja_tip = 'YEARS' AND duration > saving_duration
   FROM document_subgroups types WHERE types.id = type_id;
   ALTER TABLE archive_documents DROP COLUMN own_retention`
);
