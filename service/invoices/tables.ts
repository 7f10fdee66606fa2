import { defineTables } from '../core/database.ts';
import { defineFileReference } from '../core/files.ts';

/** Amounts are whole cents: sums and comparisons stay exact. */
defineTables('invoices', [
  `CREATE TABLE invoices (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     sales_type TEXT NOT NULL CHECK (sales_type IN ('sales', 'purchase')), type TEXT NOT NULL,
     is_foreign INTEGER NOT NULL, status TEXT NOT NULL,
     e_invoice_id INTEGER, e_invoice_status TEXT NOT NULL DEFAULT '',
     invoice_number TEXT NOT NULL DEFAULT '', invoice_date TEXT NOT NULL, promet_date TEXT NOT NULL DEFAULT '',
     invoice_due_date TEXT NOT NULL DEFAULT '',
     client_firm_name TEXT NOT NULL, client_sort_name TEXT NOT NULL, client_pib TEXT NOT NULL DEFAULT '', client_mb TEXT NOT NULL DEFAULT '',
     client_jmbg TEXT NOT NULL DEFAULT '', client_country TEXT NOT NULL DEFAULT '',
     total_amount INTEGER NOT NULL, total_to_pay INTEGER NOT NULL, currency TEXT NOT NULL, paid_at TEXT,
     storno_number TEXT NOT NULL DEFAULT '', expense_category TEXT NOT NULL DEFAULT '',
     created_by TEXT NOT NULL DEFAULT '', created_at TEXT NOT NULL, search_text TEXT NOT NULL,
     version INTEGER NOT NULL DEFAULT 1
   );
   -- Searches read these two instead of the rows: one for the counts over all, one for everything with conditions.
   CREATE INDEX invoices_by_group ON invoices (
     company_id, sales_type, type, status, e_invoice_status, client_firm_name, client_pib, currency, is_foreign,
     total_amount, total_to_pay
   );
   CREATE INDEX invoices_by_date ON invoices (
     company_id, sales_type, invoice_date, id, is_foreign, type, status, e_invoice_status, client_firm_name,
     client_pib, currency, total_amount, total_to_pay, expense_category, client_sort_name, search_text
   );
   CREATE INDEX invoices_by_number ON invoices (company_id, invoice_number);
   CREATE INDEX invoices_by_storno ON invoices (company_id, storno_number) WHERE storno_number <> '';
   CREATE INDEX invoices_by_payer ON invoices (company_id, client_pib) WHERE type = '386';
   CREATE UNIQUE INDEX invoices_by_exchange ON invoices (e_invoice_id, company_id, sales_type)
     WHERE e_invoice_id IS NOT NULL;

   -- Apart from the rows that lists read: it is many times their size.
   CREATE TABLE invoice_contents (
     invoice_id TEXT PRIMARY KEY REFERENCES invoices (id) ON DELETE CASCADE, request_data TEXT NOT NULL
   );

   CREATE TABLE invoice_events (
     id INTEGER PRIMARY KEY, invoice_id TEXT NOT NULL REFERENCES invoices (id) ON DELETE CASCADE,
     previous_status TEXT NOT NULL, new_status TEXT NOT NULL, event_at TEXT NOT NULL, created_at TEXT NOT NULL,
     user_name TEXT NOT NULL DEFAULT '', reason TEXT NOT NULL DEFAULT ''
   );
   CREATE INDEX invoice_events_by_invoice ON invoice_events (invoice_id);

   -- "invoice_id" is the document that makes the relation: it uses the advance, or corrects the other.
   CREATE TABLE invoice_links (
     id INTEGER PRIMARY KEY, invoice_id TEXT NOT NULL REFERENCES invoices (id) ON DELETE CASCADE,
     link_type TEXT NOT NULL CHECK (link_type IN ('advance_applied', 'corrects', 'despatch_advice')),
     target_kind TEXT NOT NULL, target_id TEXT NOT NULL, target_number TEXT NOT NULL DEFAULT '',
     amount INTEGER, created_at TEXT NOT NULL, released_at TEXT
   );
   CREATE INDEX invoice_links_by_invoice ON invoice_links (invoice_id);
   CREATE INDEX invoice_links_by_target ON invoice_links (target_id);

   CREATE TABLE advances (
     invoice_id TEXT PRIMARY KEY REFERENCES invoices (id) ON DELETE CASCADE,
     tax_category TEXT NOT NULL, tax TEXT NOT NULL, amount INTEGER NOT NULL, used INTEGER NOT NULL DEFAULT 0,
     CHECK (used BETWEEN 0 AND amount)
   );

   CREATE TABLE invoice_attachments (
     id TEXT PRIMARY KEY, invoice_id TEXT NOT NULL REFERENCES invoices (id) ON DELETE CASCADE,
     name TEXT NOT NULL, type TEXT NOT NULL, size INTEGER NOT NULL, hash TEXT NOT NULL
   );
   CREATE INDEX invoice_attachments_by_invoice ON invoice_attachments (invoice_id);

   CREATE TABLE invoice_templates (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     name TEXT NOT NULL, request_data TEXT NOT NULL
   );
   CREATE INDEX invoice_templates_by_company ON invoice_templates (company_id, name);`,
  // Of a signed copy: the version of the invoice that was signed.
  `ALTER TABLE invoice_attachments ADD COLUMN signed_version INTEGER;`,
  // The home counts late invoices and those of the month without reading the rows.
  `DROP INDEX invoices_by_group;
   CREATE INDEX invoices_by_group ON invoices (
     company_id, sales_type, type, status, e_invoice_status, client_firm_name, client_pib, currency, is_foreign,
     total_amount, total_to_pay, invoice_date, invoice_due_date, paid_at
   );`,
  `CREATE INDEX invoice_attachments_by_hash ON invoice_attachments (hash);`
]);

defineFileReference('SELECT 1 FROM invoice_attachments WHERE hash = :hash');
