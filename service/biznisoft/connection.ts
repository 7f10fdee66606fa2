import type { InventorySettings } from '#contract/biznisoft.ts';
import type { Database } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';
import { openSample } from './sample-source.ts';
import { SourceRefused, type Connection, type Source } from './source.ts';
import './tables.ts';

export type SettingsRow = Omit<InventorySettings, 'connection_tls' | 'has_credential'> & {
  connection_tls: number;
  password: string;
  saved_at: string;
};

const findRow = (db: Database, companyId: string) =>
  db.one<SettingsRow & { is_ending: number }>(
    'SELECT * FROM inventory_settings WHERE company_id = :companyId',
    { companyId }
  );

export function findSettings(db: Database, companyId: string): SettingsRow | undefined {
  const row = findRow(db, companyId);
  return row?.is_ending ? undefined : row;
}

/** Whether the company has disconnected, but a run still writes what it has read. */
export const isEnding = (db: Database, companyId: string) => Boolean(findRow(db, companyId)?.is_ending);

/** How the company's database is reached; nothing where that isn't settled, or the password came here without its key. */
function findConnection(db: Database, companyId: string): Connection | undefined {
  const row = findRow(db, companyId);
  const password = row && db.vault.open(row.password);
  if (!password) return;
  return {
    host: row.connection_host,
    port: row.connection_port,
    user: row.connection_user,
    password,
    tls: Boolean(row.connection_tls),
    database: row.external_database
  };
}

/** Signs in to the company's database. */
export async function openSource(db: Database, companyId: string): Promise<Source> {
  const connection = findConnection(db, companyId);
  if (!connection) throw new SourceRefused('CONNECTION_NOT_CONFIGURED');
  // There is no client for real servers yet, so only names that can't be anybody's lead to a database: the sample one.
  if (connection.host.toLowerCase().endsWith('.example')) return openSample(connection);
  throw new SourceRefused('CONNECTION_UNAVAILABLE');
}

/** For whoever waits for the answer: why nothing came, under the code that a run would have. */
export async function readNow<Value>(
  db: Database,
  companyId: string,
  read: (source: Source) => Promise<Value>
) {
  try {
    return await read(await openSource(db, companyId));
  } catch (error) {
    if (error instanceof Refusal) throw error;
    if (!(error instanceof SourceRefused)) console.error('[biznisoft]', error);
    const code = error instanceof SourceRefused ? error.code : 'SYNC_FAILED';
    throw new Refusal(502, code, 'BizniSoft gave no answer');
  }
}
