import type { Database } from '../core/database.ts';
import { sampleAccess } from './business-one.ts';
import { findConnection, saveConnection } from './connection.ts';

/** A company that keeps its books in SAP. */
export function addSampleSap(db: Database, companyId: string) {
  saveConnection(db, companyId, sampleAccess);
  const { id } = findConnection(db, companyId)!;
  db.update('sap_connections', id, { status: 'active', bridge_registered: 1 });
}
