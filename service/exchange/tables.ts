import { defineTables } from '../core/database.ts';

/** The exchange's own books, which no company's records reach into. */
defineTables('exchange', [
  `CREATE TABLE exchange_invoices (
     id INTEGER PRIMARY KEY AUTOINCREMENT,
     -- What the sender calls the invoice; sent again under it, the exchange answers as before.
     request_id TEXT NOT NULL UNIQUE,
     seller_pib TEXT NOT NULL, buyer_pib TEXT NOT NULL, invoice_date TEXT NOT NULL, document TEXT NOT NULL,
     status TEXT NOT NULL, reason TEXT NOT NULL DEFAULT '', changed_at TEXT NOT NULL,
     -- When it goes on by itself; never, where a person decides.
     next_status TEXT, next_at TEXT
   );
   CREATE INDEX exchange_invoices_by_seller ON exchange_invoices (seller_pib, invoice_date);
   CREATE INDEX exchange_invoices_by_buyer ON exchange_invoices (buyer_pib, invoice_date);
   CREATE INDEX exchange_invoices_by_next ON exchange_invoices (next_at) WHERE next_at IS NOT NULL;

   CREATE TABLE exchange_orders (
     id INTEGER PRIMARY KEY, kind TEXT NOT NULL, times INTEGER NOT NULL, reason TEXT NOT NULL,
     milliseconds INTEGER NOT NULL
   );`,
  `CREATE TABLE exchange_deliveries (
     id INTEGER PRIMARY KEY AUTOINCREMENT,
     request_id TEXT NOT NULL UNIQUE, kind TEXT NOT NULL,
     issuer_pib TEXT NOT NULL, partner_pib TEXT NOT NULL, answers INTEGER REFERENCES exchange_deliveries (id),
     document TEXT NOT NULL, status TEXT NOT NULL, transport_started_at TEXT, changed_at TEXT NOT NULL
   );
   CREATE INDEX exchange_deliveries_by_issuer ON exchange_deliveries (issuer_pib, changed_at);
   CREATE INDEX exchange_deliveries_by_partner ON exchange_deliveries (partner_pib, changed_at);`,
  'CREATE INDEX exchange_deliveries_by_answer ON exchange_deliveries (answers) WHERE answers IS NOT NULL;'
]);
