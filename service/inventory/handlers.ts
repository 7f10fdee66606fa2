import { v7 as newId } from 'uuid';
import {
  adjustStock,
  createInventoryItem,
  createWarehouse,
  listInventoryItems,
  listStockMovements,
  listWarehouses,
  trackInventoryItem,
  type InventoryItem,
  type NewWarehouse,
  type StockMovement,
  type Warehouse
} from '#contract/inventory.ts';
import { personSql, userIdOf } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { handle } from '../core/handle.ts';
import { notFound, Refusal } from '../core/refusal.ts';
import { insertSellable, refuseTakenCode } from '../sellables/handlers.ts';
import './invoices.ts';
import { refuseKeptElsewhere, warehousesElsewhereSql } from './elsewhere.ts';
import { moveStock, track } from './stock.ts';
import './tables.ts';

handle(listWarehouses, ({ db, company }) => warehousesOf(db, company.id));

handle(createWarehouse, ({ db, company, body: { operation_id: _operation, ...form } }) => {
  const warehouse = addWarehouse(db, company.id, form);
  if (!warehouse) {
    throw new Refusal(409, 'WAREHOUSE_CODE_TAKEN', `There is a warehouse "${form.code.trim()}" already`, {
      details: { field: 'code' }
    });
  }
  return warehouse;
});

/** Nothing where another one has its code. */
export function addWarehouse(db: Database, companyId: string, form: NewWarehouse) {
  const warehouse = {
    ...form,
    id: newId(),
    name: form.name.trim(),
    code: form.code.trim(),
    address: form.address.trim()
  };
  const isTaken = warehousesOf(db, companyId).some(
    ({ code }) => code.toLowerCase() === warehouse.code.toLowerCase()
  );
  if (isTaken) return;
  db.insert('warehouses', { ...warehouse, company_id: companyId });
  return { ...warehouse, read_only: false };
}

handle(listInventoryItems, ({ db, company, query }) =>
  readItems(db, findWarehouse(db, company.id, query.warehouse_id))
);

handle(createInventoryItem, ({ db, company, body, caller, now }) => {
  const warehouse = findWarehouse(db, company.id, body.warehouse_id);
  if (body.initial_quantity > 0) refuseKeptElsewhere(warehouse);
  const sku = body.sku.trim();
  refuseTakenCode(db, company.id, sku, 'sku');
  const { currency } = db.one<{ currency: string }>(
    'SELECT default_currency AS currency FROM companies WHERE id = :id',
    { id: company.id }
  )!;
  const sellableId = insertSellable(db, {
    company_id: company.id,
    name: body.name,
    sifra: sku,
    jm: body.unit,
    jm_price: body.unit_price,
    currency,
    tax: body.tax,
    tax_category: body.tax_category
  });
  track(
    db,
    { warehouseId: warehouse.id, sellableId },
    { initial: body.initial_quantity, minimum: body.minimum_quantity },
    { at: now, userId: userIdOf(caller) }
  );
  return findItem(db, warehouse, sellableId);
});

handle(trackInventoryItem, ({ db, company, params: { sellableId }, body, caller, now }) => {
  const warehouse = findWarehouse(db, company.id, body.warehouse_id);
  const item = findItem(db, warehouse, sellableId);
  if (item.tracked) {
    db.run(
      'UPDATE stock_items SET minimum_quantity = :minimum WHERE warehouse_id = :id AND sellable_id = :sellableId',
      { minimum: body.minimum_quantity, id: warehouse.id, sellableId }
    );
  } else {
    if (body.initial_quantity > 0) refuseKeptElsewhere(warehouse);
    track(
      db,
      { warehouseId: warehouse.id, sellableId },
      { initial: body.initial_quantity, minimum: body.minimum_quantity },
      { at: now, userId: userIdOf(caller) }
    );
  }
  return findItem(db, warehouse, sellableId);
});

handle(adjustStock, ({ db, company, params: { sellableId }, query, body, caller, now }) => {
  const warehouse = findWarehouse(db, company.id, query.warehouse_id);
  const item = findItem(db, warehouse, sellableId);
  if (!item.tracked) throw new Refusal(409, 'NOT_TRACKED', 'The stock of this article is not tracked');
  refuseKeptElsewhere(warehouse);
  if (body.delta === 0) {
    throw new Refusal(400, 'QUANTITY_REQUIRED', 'Say how much has come or gone', {
      details: { field: 'delta' }
    });
  }
  // Somebody counts what lies there, and less than nothing can't.
  if (body.delta < 0 && item.quantity + body.delta < 0) {
    const { name, sku, quantity: available, unit } = item;
    throw new Refusal(409, 'STOCK_SHORT', `There is only ${available} of ${name}`, {
      details: { items: [{ name, sku, available, unit }] }
    });
  }
  moveStock(db, { warehouseId: warehouse.id, sellableId }, body.delta, {
    at: now,
    source: 'adjustment',
    note: body.note.trim(),
    userId: userIdOf(caller)
  });
  return findItem(db, warehouse, sellableId);
});

const listed = 200;

handle(listStockMovements, ({ db, company, query }) => {
  const { id: warehouseId } = findWarehouse(db, company.id, query.warehouse_id);
  const { total } = db.one<{ total: number }>(
    'SELECT COUNT(*) AS total FROM stock_movements WHERE warehouse_id = :warehouseId',
    { warehouseId }
  )!;
  const transactions = db.all<StockMovement>(
    `SELECT moves.id, at, item_name, sku, unit, delta, quantity, source, note, invoice_id, invoice_number,
       ${personSql()} AS username
     FROM stock_movements AS moves LEFT JOIN users ON users.id = user_id
     WHERE warehouse_id = :warehouseId ORDER BY at DESC, moves.id DESC LIMIT :listed`,
    { warehouseId, listed }
  );
  return { transactions, total };
});

const warehousesOf = (db: Database, companyId: string): Warehouse[] =>
  db
    .all<Omit<Warehouse, 'read_only'> & { read_only: number }>(
      `SELECT id, name, code, address, kind,
         id IN (${warehousesElsewhereSql}) AS read_only
       FROM warehouses WHERE company_id = :companyId ORDER BY id`,
      { companyId }
    )
    .map((warehouse) => ({ ...warehouse, read_only: Boolean(warehouse.read_only) }));

export function findWarehouse(db: Database, companyId: string, id: string) {
  const warehouse = warehousesOf(db, companyId).find((known) => known.id === id);
  if (!warehouse) throw notFound('This warehouse');
  return warehouse;
}

type ItemRow = Omit<InventoryItem, 'tracked' | 'low_stock'> & { tracked: number; low_stock: number };

function readItems(db: Database, { id: warehouseId }: Warehouse, sellableId?: string): InventoryItem[] {
  const rows = db.all<ItemRow>(
    `SELECT sellables.id AS sellable_id, sellables.name, sifra AS sku, jm AS unit, jm_price AS unit_price, currency,
       tax, tax_category, items.quantity IS NOT NULL AS tracked, coalesce(items.quantity, 0) AS quantity,
       coalesce(initial_quantity, 0) AS initial_quantity, coalesce(minimum_quantity, 0) AS minimum_quantity,
       coalesce(items.quantity <= minimum_quantity, 0) AS low_stock, warehouses.id AS warehouse_id
     FROM warehouses JOIN sellables ON sellables.company_id = warehouses.company_id
     LEFT JOIN stock_items AS items ON items.warehouse_id = warehouses.id AND items.sellable_id = sellables.id
     WHERE warehouses.id = :warehouseId AND type <> 'usluga' AND (:sellableId IS NULL OR sellables.id = :sellableId)
     ORDER BY sellables.name, sellables.id`,
    { warehouseId, sellableId }
  );
  return rows.map((row) => ({ ...row, tracked: Boolean(row.tracked), low_stock: Boolean(row.low_stock) }));
}

function findItem(db: Database, warehouse: Warehouse, sellableId: string) {
  const [item] = readItems(db, warehouse, sellableId);
  if (!item) throw notFound('This article');
  return item;
}
