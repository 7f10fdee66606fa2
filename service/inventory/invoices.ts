import { during } from '../core/events.ts';
import type { Database } from '../core/database.ts';
import '../invoices/events.ts';
import { findInvoice, readContents } from '../invoices/store.ts';
import { isKeptElsewhere } from './elsewhere.ts';
import { moveStock } from './stock.ts';

/** What an issued invoice sells leaves the warehouse. There may be less than that: goods are counted late, not unsold. */
during('invoice.issued', (db, { companyId, invoiceId, userId }) => {
  if (isKeptElsewhere(db, companyId)) return;
  const invoice = findInvoice(db, companyId, invoiceId);
  // Advances, notes and proformas move money or nothing, not goods.
  if (invoice.type !== '380') return;
  const sold = new Map<string, number>();
  for (const { sellable_id: id, quantity, jm } of readContents(db, invoiceId).items) {
    if (id && isCountedIn(db, companyId, id, jm)) sold.set(id, (sold.get(id) ?? 0) + quantity);
  }
  const at = new Date().toISOString();
  for (const [sellableId, quantity] of sold) {
    const warehouseId = findWarehouse(db, sellableId, quantity);
    moveStock(db, { warehouseId, sellableId }, -quantity, { at, source: 'invoice', invoice, userId });
  }
});

/** What a cancelled invoice had taken comes back to where it was. */
during('invoice.cancelled', (db, { companyId, invoiceId, userId }) => {
  if (isKeptElsewhere(db, companyId)) return;
  const taken = db.all<{ warehouse_id: string; sellable_id: string; invoice_number: string; delta: number }>(
    `SELECT warehouse_id, sellable_id, invoice_number, SUM(delta) AS delta
     FROM stock_movements JOIN stock_items USING (warehouse_id, sellable_id)
     WHERE invoice_id = :invoiceId GROUP BY warehouse_id, sellable_id HAVING SUM(delta) <> 0`,
    { invoiceId }
  );
  const at = new Date().toISOString();
  for (const { warehouse_id: warehouseId, sellable_id: sellableId, invoice_number, delta } of taken) {
    const invoice = { id: invoiceId, invoice_number };
    moveStock(db, { warehouseId, sellableId }, -delta, { at, source: 'storno', invoice, userId });
  }
});

/** Whether an article is tracked, and counted in the unit in which it was sold: boxes say nothing of kilograms. */
const isCountedIn = (db: Database, companyId: string, sellableId: string, unit: string) =>
  db.one(
    `SELECT 1 FROM stock_items JOIN sellables ON sellables.id = sellable_id
     WHERE sellable_id = :sellableId AND company_id = :companyId AND jm = :unit`,
    { sellableId, companyId, unit }
  ) !== undefined;

/** The first that has enough, else the first one. */
const findWarehouse = (db: Database, sellableId: string, quantity: number) =>
  db.one<{ id: string }>(
    `SELECT warehouse_id AS id FROM stock_items WHERE sellable_id = :sellableId
     ORDER BY quantity >= :quantity DESC, warehouse_id LIMIT 1`,
    { sellableId, quantity }
  )!.id;
