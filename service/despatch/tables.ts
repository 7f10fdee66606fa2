import { defineStep, defineTables } from '../core/database.ts';

defineTables('despatch', [
  // A company's own record of a document. Both companies' records share the exchange's id.
  `CREATE TABLE despatch_advices (
     id TEXT PRIMARY KEY,
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     api_document_id INTEGER,
     number TEXT NOT NULL, doc_kind TEXT NOT NULL, direction TEXT NOT NULL, status TEXT NOT NULL,
     issue_date TEXT NOT NULL, partner_name TEXT NOT NULL, partner_pib TEXT NOT NULL,
     transport_start_date TEXT,
     -- Of a dispatch advice the receipt advice that answers it, and the other way round.
     answer_id TEXT,
     content TEXT NOT NULL, search_text TEXT NOT NULL,
     created_by TEXT NOT NULL DEFAULT '', created_at TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 1
   );
   CREATE INDEX despatch_advices_by_date
     ON despatch_advices (company_id, doc_kind, direction, issue_date, id);
   CREATE INDEX despatch_advices_by_exchange ON despatch_advices (api_document_id, company_id);
   CREATE UNIQUE INDEX despatch_advices_by_number ON despatch_advices (company_id, doc_kind, number)
     WHERE direction = 'OUT' AND status <> 'Draft';

   CREATE TABLE despatch_events (
     id INTEGER PRIMARY KEY,
     advice_id TEXT NOT NULL REFERENCES despatch_advices (id) ON DELETE CASCADE,
     previous_status TEXT NOT NULL, new_status TEXT NOT NULL, event_at TEXT NOT NULL,
     user_name TEXT NOT NULL, reason TEXT NOT NULL
   );
   CREATE INDEX despatch_events_by_advice ON despatch_events (advice_id, id);
   CREATE INDEX despatch_events_by_time ON despatch_events (event_at);

   CREATE TABLE despatch_templates (
     id TEXT PRIMARY KEY,
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     name TEXT NOT NULL, data TEXT NOT NULL, created_at TEXT NOT NULL
   );
   CREATE INDEX despatch_templates_by_company ON despatch_templates (company_id);

   CREATE TABLE vehicle_plates (
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     plate TEXT NOT NULL, created_at TEXT NOT NULL,
     PRIMARY KEY (company_id, plate)
   ) WITHOUT ROWID;

   CREATE TABLE saved_addresses (
     id TEXT PRIMARY KEY,
     company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     -- Null for the company's own locations.
     partner_id TEXT REFERENCES partners (id) ON DELETE CASCADE,
     label TEXT NOT NULL, address TEXT NOT NULL, is_default INTEGER NOT NULL, created_at TEXT NOT NULL
   );
   CREATE INDEX saved_addresses_by_partner ON saved_addresses (company_id, partner_id);`,
  `CREATE INDEX despatch_advices_by_standing ON despatch_advices
     (company_id, doc_kind, direction, status, (transport_start_date IS NULL), (answer_id IS NULL));`
]);

defineStep(
  '2027-01-02 despatch: the list knows when goods have left',
  `ALTER TABLE despatch_advices ADD COLUMN departed_at TEXT NOT NULL DEFAULT '';
   UPDATE despatch_advices SET departed_at = (content ->> '$.form.stvarni_polazak_datum')
     || coalesce('T' || nullif(content ->> '$.form.stvarni_polazak_vreme', ''), '')
   WHERE content ->> '$.form.stvarni_polazak_datum' <> '';
   -- The long text comes last: whoever reads the columns before it doesn't pass it.
   ALTER TABLE despatch_advices ADD COLUMN last_content TEXT NOT NULL DEFAULT '';
   UPDATE despatch_advices SET last_content = content;
   ALTER TABLE despatch_advices DROP COLUMN content;
   ALTER TABLE despatch_advices RENAME COLUMN last_content TO content;`
);
