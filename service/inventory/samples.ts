import { v7 as newId } from 'uuid';
import type { Database } from '../core/database.ts';
import { moveStock, track } from './stock.ts';

/** Counts what the sample companies sell, with some of it running out, and a shop beside one main warehouse. */
export function addSampleInventory(db: Database, companyId: string, userId: string, now: string) {
  const articles = db.all<{ id: string; company_id: string; stock: number }>(
    `SELECT id, company_id, coalesce(stock_quantity, length(name)) AS stock FROM sellables
     WHERE stock_quantity IS NOT NULL OR (company_id = :companyId AND type <> 'usluga') ORDER BY company_id, name`,
    { companyId }
  );
  for (const [place, { id: sellableId, company_id, stock }] of articles.entries()) {
    const { id: warehouseId } = db.one<{ id: string }>(
      'SELECT id FROM warehouses WHERE company_id = :company_id ORDER BY id LIMIT 1',
      { company_id }
    )!;
    const amounts = { initial: stock, minimum: place % 3 === 0 ? stock + 5 : 10 };
    track(db, { warehouseId, sellableId }, amounts, { at: now });
    if (company_id !== companyId || stock < 10) continue;
    const reason = { at: now, source: 'adjustment', userId } as const;
    moveStock(db, { warehouseId, sellableId }, -2, { ...reason, note: 'Oštećeno pri istovaru' });
    moveStock(db, { warehouseId, sellableId }, 2, { ...reason, note: 'Zamena od dobavljača' });
  }
  db.insert('warehouses', {
    id: newId(),
    company_id: companyId,
    name: 'Prodavnica Zemun',
    code: 'ZE',
    address: 'Glavna 12, Zemun',
    kind: 'retail'
  });
}
