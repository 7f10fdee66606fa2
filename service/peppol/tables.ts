import { defineStep } from '../core/database.ts';
import { defineFileReference } from '../core/files.ts';

defineStep(
  '2027-01-02 peppol: invoices over the European network',
  `CREATE TABLE peppol_connections (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL UNIQUE REFERENCES companies (id) ON DELETE CASCADE,
     participant_scheme TEXT NOT NULL, participant_id TEXT NOT NULL, status TEXT NOT NULL,
     last_success_at TEXT,
     -- Since when the access point doesn't answer.
     failing_since TEXT,
     UNIQUE (participant_scheme, participant_id)
   );

   CREATE TABLE peppol_documents (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     direction TEXT NOT NULL, invoice_id TEXT REFERENCES invoices (id) ON DELETE SET NULL,
     document_reference TEXT NOT NULL, counterparty_name TEXT NOT NULL,
     sender_scheme TEXT NOT NULL, sender_id TEXT NOT NULL, receiver_scheme TEXT NOT NULL, receiver_id TEXT NOT NULL,
     -- The amount is in cents.
     document_date TEXT NOT NULL, amount INTEGER NOT NULL, currency TEXT NOT NULL,
     status TEXT NOT NULL, status_message TEXT NOT NULL DEFAULT '', last_error_code TEXT NOT NULL DEFAULT '',
     -- As JSON, like the evidence.
     validation_errors TEXT, evidence TEXT,
     file_hash TEXT NOT NULL, file_size INTEGER NOT NULL,
     attempts INTEGER NOT NULL DEFAULT 0, search_text TEXT NOT NULL, created_at TEXT NOT NULL
   );
   CREATE INDEX peppol_documents_by_time ON peppol_documents (company_id, created_at, id);
   CREATE INDEX peppol_documents_by_invoice ON peppol_documents (invoice_id);

   CREATE TABLE peppol_events (
     id INTEGER PRIMARY KEY, document_id TEXT NOT NULL REFERENCES peppol_documents (id) ON DELETE CASCADE,
     at TEXT NOT NULL, status TEXT NOT NULL, message TEXT NOT NULL
   );
   CREATE INDEX peppol_events_by_document ON peppol_events (document_id, id);

   -- The access point's own books, which no company's records reach into.
   CREATE TABLE access_point_messages (
     -- What the sender calls the document; sent again under it, it isn't delivered again.
     id TEXT PRIMARY KEY, receiver_scheme TEXT NOT NULL, receiver_id TEXT NOT NULL,
     document_hash TEXT NOT NULL, taken_at TEXT NOT NULL
   );`
);
defineStep(
  '2027-01-03 peppol: invoices that wait to be checked aren’t in the books yet',
  `ALTER TABLE peppol_documents ADD COLUMN awaits_review INTEGER NOT NULL DEFAULT 0;
   UPDATE peppol_documents SET status = 'received', awaits_review = 1
   WHERE direction = 'inbound' AND status = 'processed' AND EXISTS (
     SELECT 1 FROM incoming_invoices WHERE incoming_invoices.company_id = peppol_documents.company_id
       AND incoming_invoices.file_hash = peppol_documents.file_hash AND incoming_invoices.status <> 'imported');`
);
defineFileReference('peppol_documents', 'file_hash');
