import { v7 as newId } from 'uuid';
import type { saveSapConnection, SapConnection } from '#contract/sap.ts';
import type { Body } from '#contract/endpoint.ts';
import type { Database } from '../core/database.ts';
import { reportIntegration } from '../core/integrations.ts';
import { Refusal } from '../core/refusal.ts';
import { openSap, type SapAccess } from './business-one.ts';
import './tables.ts';

export type ConnectionRow = Omit<SapConnection, 'bridge_registered'> & {
  company_id: string;
  bridge_registered: number;
  password: string;
};

export const findConnection = (db: Database, companyId: string) =>
  db.one<ConnectionRow>('SELECT * FROM sap_connections WHERE company_id = :companyId', { companyId });

export function requireConnection(db: Database, companyId: string) {
  const row = findConnection(db, companyId);
  if (!row) throw new Refusal(409, 'SAP_NOT_CONNECTED', 'The company is not connected to SAP');
  return row;
}

export const toConnection = (row: ConnectionRow): SapConnection => ({
  id: row.id,
  server: row.server,
  company_db: row.company_db,
  username: row.username,
  status: row.status,
  bridge_registered: Boolean(row.bridge_registered),
  last_sync_at: row.last_sync_at,
  last_error_code: row.last_error_code,
  version: row.version
});

export const isSapReady = (db: Database, companyId: string) =>
  findConnection(db, companyId)?.status === 'active';

type SentAccess = Body<typeof saveSapConnection>;

/** How SAP is to be reached from now on; refuses what can't be kept. */
function readAccess(row: ConnectionRow | undefined, { server, company_db, username, password }: SentAccess) {
  const access = { server: server.trim(), company_db: company_db.trim(), username: username.trim() };
  const missing = Object.entries(access).find(([, value]) => !value)?.[0];
  if (missing) {
    throw new Refusal(400, 'INVALID_INPUT', `The connection lacks its ${missing}`, {
      details: { field: missing }
    });
  }
  // Whoever names another server must not be handed the password that belongs to this one.
  if (!password && row?.server !== access.server) {
    throw new Refusal(400, 'SAP_PASSWORD_REQUIRED', 'Another server needs its own password', {
      details: { field: 'password' }
    });
  }
  return access;
}

/** A slip of the keyboard must not end a connection that works: SAP is asked before its access changes. */
export async function tryAccess(db: Database, companyId: string, sent: SentAccess) {
  const row = findConnection(db, companyId);
  if (row?.status !== 'active') return;
  const password = sent.password || (db.vault.open(row.password) ?? '');
  await openSap(db, { ...readAccess(row, sent), password });
}

export function saveConnection(db: Database, companyId: string, sent: SentAccess) {
  const { password, version } = sent;
  const row = findConnection(db, companyId);
  const access = readAccess(row, sent);
  const changes = {
    ...access,
    ...(password && { password: db.vault.seal(password) }),
    status: 'inactive',
    bridge_registered: 0,
    last_error_code: ''
  };
  if (row) db.updateVersion('sap_connections', row.id, version ?? row.version, changes);
  else db.insert('sap_connections', { id: newId(), company_id: companyId, ...changes });
  return requireConnection(db, companyId);
}

/** Opens the company's SAP, and notes whether it lets us in. */
export async function openConnection(db: Database, row: ConnectionRow) {
  const access: SapAccess = { ...row, password: db.vault.open(row.password) ?? '' };
  const note = (code: string) => {
    if (code !== row.last_error_code) db.update('sap_connections', row.id, { last_error_code: code });
  };
  try {
    const sap = await openSap(db, access);
    note('');
    return sap;
  } catch (error) {
    if (error instanceof Refusal) note(error.code);
    throw error;
  }
}

const states = {
  SAP_LOGIN_REFUSED: 'signed_out',
  SAP_DATABASE_UNKNOWN: 'signed_out',
  SAP_UNAVAILABLE: 'failing'
} as const;

reportIntegration('sap', (db, companyId) => {
  const row = findConnection(db, companyId);
  if (!row) return;
  const last_success_at = row.last_sync_at;
  if (row.status === 'paused') return { state: 'paused', last_success_at };
  const isWhole = row.status === 'active' && Boolean(row.bridge_registered);
  const trouble = Object.entries(states).find(([code]) => code === row.last_error_code)?.[1];
  return { state: trouble ?? (isWhole ? 'working' : 'incomplete'), last_success_at };
});
