import type { Warehouse } from '#contract/inventory.ts';
import type { Database } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';

/** Whether another system leads the company's articles. Of the stock it keeps only that of its own places. */
export const isKeptElsewhere = (db: Database, companyId: string) =>
  db.one("SELECT 1 FROM inventory_settings WHERE company_id = :companyId AND mode = 'external'", {
    companyId
  }) !== undefined;

/** The warehouses in which it does. It hears of each sale there itself, and its next answer brings it here. */
export const warehousesElsewhereSql =
  'SELECT warehouse_id FROM biznisoft_locations WHERE warehouse_id IS NOT NULL';

/** What somebody counted here in such a warehouse would be gone with the next answer of that system. */
export function refuseKeptElsewhere({ read_only: isReadOnly }: Warehouse) {
  if (isReadOnly)
    throw new Refusal(409, 'STOCK_KEPT_ELSEWHERE', 'BizniSoft keeps the stock of this warehouse');
}
