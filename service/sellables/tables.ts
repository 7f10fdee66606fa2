import { defineStep, defineTables } from '../core/database.ts';

defineTables('sellables', [
  `CREATE TABLE sellables (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     name TEXT NOT NULL, sifra TEXT NOT NULL DEFAULT '', type TEXT NOT NULL, jm TEXT NOT NULL,
     jm_price REAL NOT NULL, currency TEXT NOT NULL, tax_category TEXT NOT NULL, tax TEXT NOT NULL,
     stock_quantity REAL, version INTEGER NOT NULL DEFAULT 1
   );
   CREATE INDEX sellables_by_company ON sellables (company_id, name);`
]);

defineStep(
  '2027-01-01 sellables: found by their codes',
  'CREATE INDEX sellables_by_code ON sellables (company_id, sifra)'
);
