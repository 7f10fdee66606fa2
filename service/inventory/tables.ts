import { v7 as newId } from 'uuid';
import type { Language } from '#contract/shapes.ts';
import '../company/creation.ts';
import { defineStep, defineTables, type Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import '../sellables/tables.ts';

defineTables('inventory', [
  `CREATE TABLE warehouses (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     name TEXT NOT NULL, code TEXT NOT NULL COLLATE NOCASE, address TEXT NOT NULL, kind TEXT NOT NULL,
     UNIQUE (company_id, code)
   );

   CREATE TABLE stock_items (
     warehouse_id TEXT NOT NULL REFERENCES warehouses (id) ON DELETE CASCADE,
     sellable_id TEXT NOT NULL REFERENCES sellables (id) ON DELETE CASCADE,
     quantity REAL NOT NULL, initial_quantity REAL NOT NULL, minimum_quantity REAL NOT NULL,
     PRIMARY KEY (warehouse_id, sellable_id)
   ) WITHOUT ROWID;
   CREATE INDEX stock_items_by_sellable ON stock_items (sellable_id);

   CREATE TABLE stock_movements (
     id TEXT PRIMARY KEY, at TEXT NOT NULL,
     warehouse_id TEXT NOT NULL REFERENCES warehouses (id) ON DELETE CASCADE,
     -- Names outlive the article.
     sellable_id TEXT REFERENCES sellables (id) ON DELETE SET NULL,
     item_name TEXT NOT NULL, sku TEXT NOT NULL, unit TEXT NOT NULL,
     delta REAL NOT NULL, quantity REAL NOT NULL, source TEXT NOT NULL, note TEXT NOT NULL,
     invoice_id TEXT, invoice_number TEXT NOT NULL, user_id TEXT
   );
   CREATE INDEX stock_movements_by_warehouse ON stock_movements (warehouse_id, at);
   CREATE INDEX stock_movements_by_sellable ON stock_movements (sellable_id);
   CREATE INDEX stock_movements_by_invoice ON stock_movements (invoice_id) WHERE invoice_id IS NOT NULL;`,
  (db) => {
    for (const company of db.all<{ id: string; region: string }>('SELECT id, region FROM companies')) {
      addMainWarehouse(db, company.id, company.region === 'rs' ? 'sr' : 'en');
    }
    // Stock that the catalogue knew before there were warehouses.
    db.run(`
      INSERT INTO stock_items (warehouse_id, sellable_id, quantity, initial_quantity, minimum_quantity)
      SELECT warehouses.id, sellables.id, stock_quantity, stock_quantity, 0
      FROM sellables JOIN warehouses USING (company_id) WHERE stock_quantity IS NOT NULL`);
  }
]);

defineStep(
  '2027-01-01 inventory: what another system has moved',
  `CREATE INDEX stock_movements_by_sync ON stock_movements (warehouse_id, sellable_id, delta)
     WHERE source = 'sync'`
);

during('company.created', (db, { company_id: id, language }) => addMainWarehouse(db, id, language));

const mainWarehouse: Record<Language, string> = {
  sr: 'Glavni magacin',
  en: 'Main warehouse',
  de: 'Hauptlager',
  sl: 'Glavno skladišče'
};

/** Every company has one, so that nobody must make a warehouse before he can count his first article. */
function addMainWarehouse(db: Database, companyId: string, language: Language) {
  db.insert('warehouses', {
    id: newId(),
    company_id: companyId,
    name: mainWarehouse[language],
    code: '01',
    address: '',
    kind: 'warehouse'
  });
}
