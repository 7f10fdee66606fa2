import { defineStep, defineTables } from '../../core/database.ts';
import { during } from '../../core/events.ts';

defineTables('sales', [
  `CREATE TABLE sales_boards (id TEXT PRIMARY KEY, name TEXT NOT NULL, created_at TEXT NOT NULL);

   CREATE TABLE sales_columns (
     id TEXT PRIMARY KEY, board_id TEXT NOT NULL REFERENCES sales_boards (id) ON DELETE CASCADE,
     name TEXT NOT NULL, color TEXT NOT NULL, place INTEGER NOT NULL
   );
   CREATE INDEX sales_columns_by_board ON sales_columns (board_id, place);

   CREATE TABLE sales_cards (
     id TEXT PRIMARY KEY, column_id TEXT NOT NULL REFERENCES sales_columns (id) ON DELETE CASCADE,
     place INTEGER NOT NULL, title TEXT NOT NULL, subject_type TEXT NOT NULL,
     linked_company_id TEXT REFERENCES companies (id) ON DELETE SET NULL,
     linked_user_id TEXT REFERENCES users (id) ON DELETE SET NULL,
     lead_company_name TEXT NOT NULL, lead_email TEXT NOT NULL, lead_phone TEXT NOT NULL, lead_pib TEXT NOT NULL
   );
   CREATE INDEX sales_cards_by_column ON sales_cards (column_id, place);
   CREATE INDEX sales_cards_by_company ON sales_cards (linked_company_id);
   CREATE INDEX sales_cards_by_user ON sales_cards (linked_user_id);

   CREATE TABLE sales_notes (
     id TEXT PRIMARY KEY, card_id TEXT NOT NULL REFERENCES sales_cards (id) ON DELETE CASCADE,
     text TEXT NOT NULL, author_name TEXT NOT NULL, created_at TEXT NOT NULL
   );
   CREATE INDEX sales_notes_by_card ON sales_notes (card_id, created_at);`
]);

defineStep(
  '2027-01-01 sales: cards know their version',
  'ALTER TABLE sales_cards ADD COLUMN version INTEGER NOT NULL DEFAULT 1'
);

// Whoever has left may come back: his card stays, as that of a lead.
during('company.ended', (db, { companyId }) =>
  db.run(
    `UPDATE sales_cards SET linked_company_id = NULL,
       lead_company_name = (SELECT name FROM companies WHERE id = :companyId) WHERE linked_company_id = :companyId`,
    { companyId }
  )
);
