/*
 * Creates the tables of the registry book and then enters what companies already have. The
 * imported table definitions are needed for both steps: the new table refers to companies,
 * documents, invoices, receipts and files, and registerExisting reads most of them. The filling
 * has to come second, as it writes to the tables made by the first step.
 */
import { defineTables } from '../../core/database.ts';
import '../../company/tables.ts';
import '../../drive/tables.ts';
import '../../fiscal-receipts/tables.ts';
import '../../invoices/tables.ts';
import { registerExisting } from './sources.ts';
import '../tables.ts';

// When a document, invoice, receipt or file is deleted, its link becomes null and the entry stays
// with its number; deleting a company removes its whole book. The unique indexes on the links skip
// nulls, so there may be many entries without a source but just one for each record. A file is
// unique only together with its company. registry_entries_open has the same condition as the
// queries that count open entries, which lets SQLite use it for them, so the two should change
// together.
defineTables('archive-registry', [
  `CREATE TABLE registry_entries (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     year INTEGER NOT NULL, redni_broj INTEGER NOT NULL,
     datum_prijema TEXT NOT NULL, klasifikaciona_oznaka TEXT NOT NULL DEFAULT '', sadrzaj TEXT NOT NULL,
     posiljalac_naziv TEXT NOT NULL DEFAULT '', posiljalac_pib TEXT NOT NULL DEFAULT '',
     primalac_naziv TEXT NOT NULL DEFAULT '', primalac_pib TEXT NOT NULL DEFAULT '',
     rok_izvrsenja TEXT NOT NULL DEFAULT '', izvrsilac TEXT NOT NULL DEFAULT '',
     datum_razresenja TEXT NOT NULL DEFAULT '', napomena TEXT NOT NULL DEFAULT '',
     document_id TEXT REFERENCES archive_documents (id) ON DELETE SET NULL,
     invoice_id TEXT REFERENCES invoices (id) ON DELETE SET NULL,
     receipt_id TEXT REFERENCES fiscal_receipts (id) ON DELETE SET NULL,
     drive_node_id INTEGER REFERENCES drive_nodes (id) ON DELETE SET NULL,
     document_file_type TEXT NOT NULL DEFAULT '',
     -- An invoice of the exchange or a fiscal receipt, which a company may hide.
     is_sef_fiscal INTEGER NOT NULL DEFAULT 0,
     search_text TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 1,
     UNIQUE (company_id, year, redni_broj)
   );
   CREATE INDEX registry_entries_by_kind ON registry_entries (company_id, year, is_sef_fiscal, redni_broj);
   -- Searches read this in place of the rows.
   CREATE INDEX registry_entries_by_number ON registry_entries (
     company_id, year, redni_broj, is_sef_fiscal, search_text
   );
   CREATE INDEX registry_entries_open ON registry_entries (company_id, year, rok_izvrsenja)
     WHERE rok_izvrsenja <> '' AND datum_razresenja = '';
   CREATE UNIQUE INDEX registry_entries_by_document ON registry_entries (document_id) WHERE document_id IS NOT NULL;
   CREATE UNIQUE INDEX registry_entries_by_invoice ON registry_entries (invoice_id) WHERE invoice_id IS NOT NULL;
   CREATE UNIQUE INDEX registry_entries_by_receipt ON registry_entries (receipt_id) WHERE receipt_id IS NOT NULL;
   CREATE UNIQUE INDEX registry_entries_by_file ON registry_entries (drive_node_id, company_id)
     WHERE drive_node_id IS NOT NULL;

   -- The last number stays given when its entry is deleted.
   CREATE TABLE registry_years (
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE, year INTEGER NOT NULL,
     last_number INTEGER NOT NULL, PRIMARY KEY (company_id, year)
   ) WITHOUT ROWID;
   CREATE TABLE registry_settings (
     company_id TEXT PRIMARY KEY REFERENCES companies (id) ON DELETE CASCADE, hide_sef_fiscal INTEGER NOT NULL
   );`,
  (db) => registerExisting(db)
]);
