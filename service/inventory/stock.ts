import { v7 as newId } from 'uuid';
import type { StockMovement } from '#contract/inventory.ts';
import type { Database } from '../core/database.ts';
import { during, emit } from '../core/events.ts';
import { showStock } from '../sellables/handlers.ts';

declare module '../core/events.ts' {
  interface EventMap {
    'stock.changed': { warehouseId: string; sellableId: string; quantity: number };
  }
}

type Place = { warehouseId: string; sellableId: string };
type Reason = Pick<StockMovement, 'source'> & {
  at: string;
  note?: string;
  userId?: string;
  invoice?: { id: string; invoice_number: string };
};

/** Quantities have up to six decimals; binary fractions would leave 0.30000000000000004 kg. */
export const roundQuantity = (quantity: number) => Number(quantity.toFixed(6));

/** Begins to count an article in a warehouse. */
export function track(
  db: Database,
  place: Place,
  { initial, minimum }: { initial: number; minimum: number },
  reason: Omit<Reason, 'source'>
) {
  db.insert('stock_items', {
    warehouse_id: place.warehouseId,
    sellable_id: place.sellableId,
    quantity: 0,
    initial_quantity: roundQuantity(initial),
    minimum_quantity: roundQuantity(minimum)
  });
  if (initial > 0) moveStock(db, place, initial, { ...reason, source: 'initial' });
  else sumUp(db, place.sellableId);
}

/** The only way in which the stock of an article changes: each change leaves a movement behind. */
export function moveStock(db: Database, { warehouseId, sellableId }: Place, delta: number, reason: Reason) {
  const place = { warehouseId, sellableId };
  const item = db.one<{ quantity: number; name: string; sifra: string; jm: string }>(
    `SELECT quantity, name, sifra, jm FROM stock_items JOIN sellables ON sellables.id = sellable_id
     WHERE warehouse_id = :warehouseId AND sellable_id = :sellableId`,
    place
  )!;
  const quantity = roundQuantity(item.quantity + delta);
  db.run(
    'UPDATE stock_items SET quantity = :quantity WHERE warehouse_id = :warehouseId AND sellable_id = :sellableId',
    { ...place, quantity }
  );
  db.insert('stock_movements', {
    id: newId(),
    at: reason.at,
    warehouse_id: warehouseId,
    sellable_id: sellableId,
    item_name: item.name,
    sku: item.sifra,
    unit: item.jm,
    delta: roundQuantity(delta),
    quantity,
    source: reason.source,
    note: reason.note ?? '',
    invoice_id: reason.invoice?.id,
    invoice_number: reason.invoice?.invoice_number ?? '',
    user_id: reason.userId
  });
  sumUp(db, sellableId);
  emit(db, 'stock.changed', { warehouseId, sellableId, quantity });
}

/** Goods don't vanish without a trace: what there was of a deleted article leaves its warehouses. */
during('sellable.deleting', (db, { sellableId, userId }) => {
  const left = db.all<{ warehouseId: string; quantity: number }>(
    `SELECT warehouse_id AS warehouseId, quantity FROM stock_items
     WHERE sellable_id = :sellableId AND quantity <> 0`,
    { sellableId }
  );
  const reason = { at: new Date().toISOString(), source: 'deleted', userId } as const;
  for (const { warehouseId, quantity } of left) moveStock(db, { warehouseId, sellableId }, -quantity, reason);
});

/** The catalogue shows what there is in all warehouses. */
function sumUp(db: Database, sellableId: string) {
  const { quantity } = db.one<{ quantity: number | null }>(
    'SELECT round(SUM(quantity), 6) AS quantity FROM stock_items WHERE sellable_id = :sellableId',
    { sellableId }
  )!;
  showStock(db, sellableId, quantity);
}
