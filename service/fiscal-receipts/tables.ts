import { foldText } from '#domain/search-text.ts';
import { defineStep, defineTables } from '../core/database.ts';
import { defineFileReference } from '../core/files.ts';
import { indexWords } from '../core/word-index.ts';
import { keepSums } from './sums.ts';

defineTables('fiscal-receipts', [
  `CREATE TABLE fiscal_receipts (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     issued_at TEXT NOT NULL, issued_on TEXT NOT NULL,
     vendor_name TEXT NOT NULL, vendor_tin TEXT NOT NULL, buyer_tin TEXT NOT NULL, buyer_raw TEXT NOT NULL,
     invoice_number TEXT NOT NULL, pfr_number TEXT NOT NULL, cashier TEXT NOT NULL,
     location_name TEXT NOT NULL, address TEXT NOT NULL,
     journal TEXT NOT NULL, items TEXT NOT NULL, payments TEXT NOT NULL, verification_url TEXT NOT NULL,
     -- In cents.
     total_amount INTEGER NOT NULL, currency TEXT NOT NULL,
     ai_category TEXT NOT NULL, purpose TEXT NOT NULL, note TEXT NOT NULL DEFAULT '',
     is_warranty INTEGER NOT NULL DEFAULT 0, warranty_years INTEGER, warranty_until TEXT,
     picture_hash TEXT, is_pending INTEGER NOT NULL,
     search_text TEXT NOT NULL, created_by TEXT, created_at TEXT NOT NULL,
     UNIQUE (company_id, pfr_number)
   );
   CREATE INDEX fiscal_receipts_by_day ON fiscal_receipts (
     company_id, issued_on, buyer_tin, vendor_tin, ai_category, is_warranty, currency, total_amount
   );
   CREATE INDEX fiscal_receipts_by_vendor ON fiscal_receipts (company_id, vendor_tin, vendor_name);
   CREATE INDEX fiscal_receipts_by_category ON fiscal_receipts (company_id, ai_category);
   CREATE INDEX fiscal_receipts_by_warranty ON fiscal_receipts (warranty_until, company_id)
     WHERE warranty_until IS NOT NULL;
   CREATE INDEX fiscal_receipts_by_picture ON fiscal_receipts (picture_hash) WHERE picture_hash IS NOT NULL;`
]);

// Each order that the list can have is an index, and the day's also has what a search reads.
defineStep(
  '2027-01-01 fiscal-receipts: sums are kept and words indexed',
  `DROP INDEX fiscal_receipts_by_day;
   DROP INDEX fiscal_receipts_by_category;
   DROP INDEX fiscal_receipts_by_vendor;
   CREATE INDEX fiscal_receipts_by_vendor ON fiscal_receipts (company_id, vendor_tin, issued_on, issued_at, vendor_name);
   CREATE INDEX fiscal_receipts_by_day ON fiscal_receipts (
     company_id, issued_on, issued_at, buyer_tin, vendor_tin, ai_category, is_warranty, currency, total_amount, search_text
   );
   CREATE INDEX fiscal_receipts_by_name ON fiscal_receipts (company_id, vendor_name COLLATE NOCASE, issued_at DESC);
   CREATE INDEX fiscal_receipts_by_category ON fiscal_receipts (company_id, ai_category, issued_at DESC);
   CREATE INDEX fiscal_receipts_by_amount ON fiscal_receipts (company_id, total_amount, issued_at DESC);
   CREATE INDEX fiscal_receipts_guaranteed ON fiscal_receipts (company_id, warranty_until, issued_at)
     WHERE warranty_until IS NOT NULL;
   ${keepSums}
   ${indexWords('fiscal_receipts')}`
);

defineStep('2027-01-04 fiscal-receipts: notes have versions and are found', (db) => {
  db.run('ALTER TABLE fiscal_receipts ADD COLUMN version INTEGER NOT NULL DEFAULT 1');
  const noted = db.all<{ id: string; text: string; note: string }>(
    "SELECT id, search_text AS text, note FROM fiscal_receipts WHERE note <> ''"
  );
  for (const { id, text, note } of noted) {
    db.update('fiscal_receipts', id, { search_text: `${text} ${foldText(note)}` });
  }
});

defineFileReference('fiscal_receipts', 'picture_hash');
