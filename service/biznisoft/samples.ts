/*
 * Fills one company with a BizniSoft connection that is only partly set up: its settings, a
 * warehouse for each place, the mapping between them and three finished runs. Two places are left
 * without a warehouse, which is also why the latest run shows a failed sync. All times are counted
 * back from the given now, and nothing here starts a job or opens the source.
 */
import { v7 as newId } from 'uuid';
import type { BizniSoftRun } from '#contract/biznisoft.ts';
import type { Database } from '../core/database.ts';
import { addWarehouse } from '../inventory/handlers.ts';

/** The company had warehouses under all of these codes; of two, somebody must still say whether they are the same. */
const places = [
  { code: 'MP-01', name: 'Maloprodaja Bulevar', own: 'Prodavnica Bulevar 12', kind: 'retail' },
  { code: 'MP-02', name: 'Maloprodaja Pančevo', own: 'Prodavnica Pančevo', kind: 'retail', isOpen: true },
  { code: 'VP-01', name: 'Veleprodaja Zemun', own: 'Magacin Zemun', kind: 'warehouse' },
  { code: 'VP-02', name: 'Veleprodaja Pančevo', own: 'Magacin Pančevo', kind: 'warehouse' },
  { code: 'SR-01', name: 'Servis', own: 'Servisna radionica', kind: 'other', isOpen: true },
  { code: 'TR-01', name: 'Roba na putu', own: 'Tranzit', kind: 'other' }
] as const;

/**
 * The run begins minutesAgo before now and lasts the given seconds.
 */
type Outcome = Pick<BizniSoftRun, 'operation' | 'error_code'> & { minutesAgo: number; seconds: number };
const runs: Outcome[] = [
  { operation: 'catalog_import', error_code: 'CONNECTION_TIMEOUT', minutesAgo: 68, seconds: 30 },
  { operation: 'catalog_import', error_code: null, minutesAgo: 49, seconds: 252 },
  { operation: 'inventory_sync', error_code: 'LOCATION_MAPPING_REQUIRED', minutesAgo: 40, seconds: 3 }
];

/** A company whose accountants work in BizniSoft, half way through connecting it. */
export function addSampleBizniSoft(db: Database, companyId: string, now: string) {
  // A larger argument means an earlier time.
  const at = (secondsAgo: number) => new Date(Date.parse(now) - secondsAgo * 1000).toISOString();
  // Saved 90 minutes ago, ahead of the oldest run at 68. The company is the table's primary key,
  // so a second call for the same company fails here.
  db.insert('inventory_settings', {
    company_id: companyId,
    mode: 'external',
    provider: 'biznisoft_sql',
    connection_host: 'erp.savaoprema.example',
    connection_port: 1433,
    connection_user: 'velmora',
    connection_tls: 1,
    external_database: 'SAVA_2026',
    catalog_url: '',
    password: db.vault.seal('velmora'),
    saved_at: at(90 * 60)
  });
  // What remains in place after the named fields is isOpen, where there is one.
  for (const { code, name, own, kind, ...place } of places) {
    // The warehouse is made for open places too; only its link is left out, so that there is
    // something to choose when mapping.
    const warehouse = addWarehouse(db, companyId, { name: own, code, address: '', kind });
    db.insert('biznisoft_locations', {
      company_id: companyId,
      external_id: code,
      name,
      warehouse_id: 'isOpen' in place ? null : warehouse?.id
    });
  }
  // These runs have no job_id. As finished_at is set, listRuns shows them with their stored status
  // rather than as lost.
  for (const { operation, error_code, minutesAgo, seconds } of runs) {
    // The run of 49 minutes ago took 252 seconds: it started 2,940 seconds ago and finished 2,688
    // seconds ago.
    db.insert('biznisoft_runs', {
      id: newId(),
      company_id: companyId,
      operation,
      status: error_code ? 'failed' : 'completed',
      created_at: at(minutesAgo * 60),
      started_at: at(minutesAgo * 60),
      finished_at: at(minutesAgo * 60 - seconds),
      error_code
    });
  }
}
