/*
 * Keeps each company's list of BizniSoft places and the warehouse each one is matched with. A new
 * list replaces the stored one and carries the matches over by code.
 */
import type { BizniSoftLocation } from '#contract/biznisoft.ts';
import type { Database } from '../core/database.ts';
import { notFound } from '../core/refusal.ts';
import { addWarehouse, findWarehouse } from '../inventory/handlers.ts';
import type { Place } from './source.ts';
import './tables.ts';

export const listLocations = (db: Database, companyId: string) =>
  db.all<BizniSoftLocation>(
    `SELECT external_id, name, warehouse_id FROM biznisoft_locations
     WHERE company_id = :companyId ORDER BY external_id`,
    { companyId }
  );

/** Their warehouses stay. */
export const forgetLocations = (db: Database, companyId: string) =>
  db.run('DELETE FROM biznisoft_locations WHERE company_id = :companyId', { companyId });

/**
 * Takes over BizniSoft's list of places. Those that are known keep their warehouses; the warehouse of one that is gone
 * stays, with all that lies in it.
 */
export function keepLocations(db: Database, companyId: string, places: Place[], makesWarehouses: boolean) {
  // The matches have to be read before the list is cleared, or every place would lose its
  // warehouse.
  const known = new Map(listLocations(db, companyId).map((location) => [location.external_id, location]));
  forgetLocations(db, companyId);
  for (const { code, name } of places) {
    // A known place without a warehouse is treated like a new one, so a later import can still
    // make it one. If none can be made, as for a code already taken, it stays unmatched.
    const mapped = known.get(code)?.warehouse_id;
    const made =
      !mapped && makesWarehouses
        ? addWarehouse(db, companyId, { name, code, address: '', kind: 'warehouse' })
        : undefined;
    db.insert('biznisoft_locations', {
      company_id: companyId,
      external_id: code,
      name,
      warehouse_id: mapped ?? made?.id
    });
  }
  return listLocations(db, companyId);
}

export function mapLocation(db: Database, companyId: string, code: string, warehouseId: string) {
  // The lookup refuses a warehouse of another company before anything is written.
  const { id } = findWarehouse(db, companyId, warehouseId);
  const changed = db.run(
    'UPDATE biznisoft_locations SET warehouse_id = :id WHERE company_id = :companyId AND external_id = :code',
    { id, companyId, code }
  );
  if (changed === 0) throw notFound('This place');
}
