import { during } from '../core/events.ts';
import type { Database } from '../core/database.ts';
import '../invoices/events.ts';
import { findInvoice, readContents } from '../invoices/store.ts';
import { warehousesElsewhereSql } from './elsewhere.ts';
import { moveStock, roundQuantity } from './stock.ts';

/** What an issued invoice sells leaves the warehouse. There may be less than that: goods are counted late, not unsold. */
during('invoice.issued', (db, { companyId, invoiceId, userId }) => {
  const invoice = findInvoice(db, companyId, invoiceId);
  // Advances, notes and proformas move money or nothing, not goods.
  if (invoice.type !== '380') return;
  const sold = new Map<string, number>();
  for (const { sellable_id: id, quantity, jm } of readContents(db, invoiceId).items) {
    if (id && isCountedIn(db, companyId, id, jm)) sold.set(id, (sold.get(id) ?? 0) + quantity);
  }
  const at = new Date().toISOString();
  for (const [sellableId, soldQuantity] of sold) {
    for (const { warehouseId, quantity } of findPlaces(db, sellableId, soldQuantity))
      moveStock(db, { warehouseId, sellableId }, -quantity, { at, source: 'invoice', invoice, userId });
  }
});

/** What a cancelled invoice had taken comes back to where it was. */
during('invoice.cancelled', (db, { invoiceId, userId }) => {
  const taken = db.all<{ warehouse_id: string; sellable_id: string; invoice_number: string; delta: number }>(
    `SELECT warehouse_id, sellable_id, invoice_number, SUM(delta) AS delta
     FROM stock_movements JOIN stock_items USING (warehouse_id, sellable_id)
     WHERE invoice_id = :invoiceId AND warehouse_id NOT IN (${warehousesElsewhereSql})
     GROUP BY warehouse_id, sellable_id HAVING SUM(delta) <> 0`,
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

/**
 * Where goods were taken from: all of them where one warehouse has enough, ours before another system's, else from each of
 * ours what it has. What is still lacking was in the first one, and not counted yet.
 */
function findPlaces(db: Database, sellableId: string, sold: number) {
  const places = db.all<{ warehouseId: string; quantity: number; isElsewhere: number }>(
    `SELECT warehouse_id AS warehouseId, quantity, warehouse_id IN (${warehousesElsewhereSql}) AS isElsewhere
     FROM stock_items WHERE sellable_id = :sellableId ORDER BY isElsewhere, warehouse_id`,
    { sellableId }
  );
  const whole = places.find(({ quantity }) => quantity >= sold);
  if (whole) return whole.isElsewhere ? [] : [{ ...whole, quantity: sold }];
  let lacking = sold;
  const parts = places
    .filter(({ isElsewhere }) => !isElsewhere)
    .map(({ warehouseId, quantity }) => {
      const taken = Math.min(lacking, Math.max(quantity, 0));
      lacking = roundQuantity(lacking - taken);
      return { warehouseId, quantity: taken };
    });
  if (parts[0]) parts[0].quantity += lacking;
  return parts.filter(({ quantity }) => quantity !== 0);
}
