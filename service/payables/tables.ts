import { defineStep, defineTables } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import type { InvoiceRow } from '../invoices/store.ts';
import '../invoices/tables.ts';
import { keepNamed } from './deliveries.ts';
import { startMatching } from './matching.ts';
import { askForReversal } from './posting.ts';
import { openCase, type CaseRow } from './store.ts';

defineTables('payables', [
  `CREATE TABLE ap_cases (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     invoice_id TEXT NOT NULL UNIQUE REFERENCES invoices (id) ON DELETE CASCADE,
     state TEXT NOT NULL, assignee_id TEXT,
     -- As they stand in the invoice, which never changes once it was received. The amount is in cents.
     invoice_number TEXT NOT NULL, supplier_name TEXT NOT NULL, supplier_pib TEXT NOT NULL,
     due_date TEXT NOT NULL, amount INTEGER NOT NULL, currency TEXT NOT NULL, search_text TEXT NOT NULL,
     -- What is open by its due date, then the rest from the latest one back.
     place TEXT NOT NULL, is_open INTEGER NOT NULL,
     opened_at TEXT NOT NULL, version INTEGER NOT NULL DEFAULT 1
   );
   CREATE INDEX ap_cases_by_place ON ap_cases (company_id, place, id);
   CREATE INDEX ap_cases_by_state ON ap_cases (company_id, state, place, id);
   CREATE INDEX ap_cases_open ON ap_cases (company_id, currency, due_date, amount) WHERE is_open = 1;

   CREATE TABLE ap_events (
     id INTEGER PRIMARY KEY, case_id TEXT NOT NULL REFERENCES ap_cases (id) ON DELETE CASCADE,
     at TEXT NOT NULL, kind TEXT NOT NULL, user_name TEXT NOT NULL, exception_kind TEXT, note TEXT NOT NULL,
     refers_to TEXT NOT NULL, previous TEXT NOT NULL, fingerprint TEXT NOT NULL
   );
   CREATE INDEX ap_events_by_case ON ap_events (case_id, id);

   CREATE TABLE ap_exceptions (
     id TEXT PRIMARY KEY, case_id TEXT NOT NULL REFERENCES ap_cases (id) ON DELETE CASCADE,
     kind TEXT NOT NULL, line INTEGER, item_name TEXT NOT NULL, expected TEXT NOT NULL, actual TEXT NOT NULL,
     difference INTEGER, assignee_id TEXT, occurrences TEXT NOT NULL, opened_at TEXT NOT NULL, resolved_at TEXT
   );
   CREATE INDEX ap_exceptions_by_case ON ap_exceptions (case_id, resolved_at);

   -- One for each case: the wish to have it posted, however often it is sent.
   CREATE TABLE ap_postings (
     case_id TEXT PRIMARY KEY REFERENCES ap_cases (id) ON DELETE CASCADE,
     operation_id TEXT NOT NULL UNIQUE, draft TEXT NOT NULL, status TEXT NOT NULL,
     document_number TEXT NOT NULL DEFAULT '', last_error_code TEXT NOT NULL DEFAULT '',
     approved_by TEXT NOT NULL, approver_id TEXT, approved_at TEXT NOT NULL, posted_at TEXT,
     attempts INTEGER NOT NULL DEFAULT 0, attempted_at TEXT, attempt_error TEXT NOT NULL DEFAULT ''
   );`,
  // Of the invoices that came before there were cases, those that are still to be decided on or paid.
  (db) => {
    const now = new Date().toISOString();
    const invoices = db.all<InvoiceRow>(
      `SELECT * FROM invoices WHERE sales_type = 'purchase' AND e_invoice_status NOT IN ('Rejected', 'Storno')
         AND (e_invoice_status IN ('New', 'Sent', 'Seen') OR invoice_due_date >= :today)`,
      { today: dayOf(now) }
    );
    for (const invoice of invoices) openCase(db, invoice, now);
    for (const companyId of new Set(invoices.map((invoice) => invoice.company_id)))
      startMatching(db, companyId);
  }
]);

defineStep(
  '2027-01-01 payables: credit notes lower what is owed',
  `UPDATE ap_cases SET amount = -abs(amount) WHERE invoice_id IN (SELECT id FROM invoices WHERE type = '381')`
);

// Few cases are open, few exceptions unsolved: what waits is found without the others.
defineStep(
  '2027-01-01 payables: open work is indexed',
  `CREATE INDEX ap_cases_by_supplier ON ap_cases (company_id, supplier_pib) WHERE is_open = 1;
   CREATE INDEX ap_cases_settled ON ap_cases (company_id, state) WHERE is_open = 0;
   CREATE INDEX ap_exceptions_open ON ap_exceptions (case_id) WHERE resolved_at IS NULL;
   CREATE INDEX ap_postings_by_attempt ON ap_postings (attempted_at) WHERE attempted_at IS NOT NULL;`
);

defineStep(
  '2027-01-01 payables: who takes an exception takes its case',
  'ALTER TABLE ap_exceptions DROP COLUMN assignee_id'
);

// A delivery can be charged for in several invoices.
defineStep(
  '2027-01-01 payables: invoices are found by the deliveries that they name',
  `CREATE TABLE ap_named_deliveries (
     company_id TEXT NOT NULL, supplier_pib TEXT NOT NULL, kind TEXT NOT NULL, number TEXT NOT NULL,
     invoice_id TEXT NOT NULL REFERENCES invoices (id) ON DELETE CASCADE,
     PRIMARY KEY (company_id, supplier_pib, kind, number, invoice_id)
   ) WITHOUT ROWID;
   CREATE INDEX ap_named_deliveries_by_invoice ON ap_named_deliveries (invoice_id);
   ${keepNamed('TRUE')};`
);

defineStep(
  '2027-01-01 payables: what went away by itself can come again',
  `ALTER TABLE ap_exceptions ADD COLUMN is_accepted INTEGER NOT NULL DEFAULT 0;
   UPDATE ap_exceptions SET is_accepted = 1 WHERE resolved_at IS NOT NULL;`
);

defineStep('2027-01-19 payables: what was withdrawn after its posting is to be reversed', (db) => {
  const rows = db.all<CaseRow>(
    `SELECT ap_cases.* FROM ap_cases JOIN invoices ON invoices.id = invoice_id
     WHERE state = 'posted' AND e_invoice_status IN ('Rejected', 'Storno')`
  );
  for (const row of rows) askForReversal(db, row, new Date().toISOString());
});

/** The accounting system's own books, which no company's records reach into. */
defineTables('accounting', [
  `CREATE TABLE accounting_documents (
     number INTEGER PRIMARY KEY AUTOINCREMENT, operation_id TEXT NOT NULL UNIQUE,
     company_pib TEXT NOT NULL, document TEXT NOT NULL, at TEXT NOT NULL
   );
   CREATE TABLE accounting_orders (
     id INTEGER PRIMARY KEY, kind TEXT NOT NULL, times INTEGER NOT NULL, code TEXT NOT NULL, milliseconds INTEGER NOT NULL
   );`
]);
