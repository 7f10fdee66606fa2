/*
 * Answers the calls about a company's BizniSoft connection: settings, places, runs, bank
 * statements, turnover and archived documents. Settings, places and runs come from our own
 * database, while statements and turnover are asked of the source at each call, through readNow.
 * Synchronisations and catalogue imports are only started here and go on after the answer. While a
 * disconnected company's last run still writes, its settings, places and runs are shown as gone,
 * and new settings are refused.
 */
import {
  archiveBizniSoftDocument,
  checkBizniSoft,
  disconnectBizniSoft,
  getBankStatement,
  getBizniSoftStatus,
  getBizniSoftTurnover,
  getInventorySettings,
  importBizniSoftCatalog,
  importBizniSoftLocations,
  listBankStatements,
  listBizniSoftRuns,
  mapBizniSoftLocation,
  ownInventory,
  saveInventorySettings,
  syncInventory,
  type BizniSoftFault,
  type BizniSoftLocation,
  type InventorySettings
} from '#contract/biznisoft.ts';
import { addDocument } from '../archive/documents.ts';
import { userIdOf } from '../core/access.ts';
import { modulesOf } from '../company/modules.ts';
import type { Database } from '../core/database.ts';
import { handle, handleSlowly } from '../core/handle.ts';
import { reportIntegration } from '../core/integrations.ts';
import { notFound, Refusal, versionConflict } from '../core/refusal.ts';
import { findSettings, isEnding, readNow } from './connection.ts';
import { keepLocations, listLocations, mapLocation } from './locations.ts';
import { endConnection, lastSuccess, listRuns, startRun } from './runs.ts';

// ---- The connection

function readSettings(db: Database, companyId: string): InventorySettings {
  // A missing row and one whose connection is ending read alike, as a company that keeps its own
  // stock. No row is saved without a password, so has_credential is simply true for the rest.
  const row = findSettings(db, companyId);
  if (!row) return ownInventory;
  const { connection_host, connection_port, connection_user, external_database } = row;
  return {
    mode: row.mode,
    provider: row.provider,
    connection_host,
    connection_port,
    connection_user,
    connection_tls: Boolean(row.connection_tls),
    external_database,
    catalog_url: row.catalog_url,
    has_credential: true,
    version: row.version
  };
}

handle(getInventorySettings, ({ db, company }) => readSettings(db, company.id));

handle(saveInventorySettings, ({ db, company, body, now }) => {
  const { biznisoft_password: typed, version: seen, ...sent } = body;
  const host = sent.connection_host.trim();
  const settings = {
    ...sent,
    connection_host: host,
    connection_user: sent.connection_user.trim(),
    external_database: sent.external_database.trim(),
    connection_tls: Number(sent.connection_tls)
  };
  // Saving replaces the whole row, and with it the mark that a run is still ending, so it has to
  // wait for that run.
  if (isEnding(db, company.id))
    throw new Refusal(409, 'BIZNISOFT_ENDING', 'The last connection still writes what it has read');
  const known = findSettings(db, company.id);
  // Without encryption anybody on the way could read what he hasn't typed.
  const isAsSafe =
    known?.connection_host.toLowerCase() === host.toLowerCase() &&
    known.connection_port === settings.connection_port &&
    known.connection_tls <= settings.connection_tls;
  // A typed password wins, and spaces alone count as none typed. Otherwise the stored one is used
  // again, but only for the same host and port with encryption no weaker: turning TLS on keeps it,
  // turning it off asks for it again.
  const password = typed?.trim() ? db.vault.seal(typed.trim()) : isAsSafe ? known.password : undefined;
  if (!password) {
    throw new Refusal(400, 'PASSWORD_REQUIRED', 'This server needs its password', {
      details: { field: 'biznisoft_password' }
    });
  }
  const version = known?.version ?? 0;
  // Whoever got no answer sends the same again.
  const isSaved =
    known &&
    Object.entries(settings).every(([name, value]) => known[name as keyof typeof settings] === value) &&
    db.vault.open(password) === db.vault.open(known.password);
  // Whoever read version 1 while 2 is stored is refused, unless he sends just what is stored. A
  // call without a version skips this check and overwrites.
  if (seen !== undefined && seen !== version && !isSaved) throw versionConflict();
  db.run('DELETE FROM inventory_settings WHERE company_id = :id', { id: company.id });
  db.insert('inventory_settings', {
    ...settings,
    company_id: company.id,
    password,
    saved_at: now,
    version: version + 1
  });
  return readSettings(db, company.id);
});

handle(disconnectBizniSoft, ({ db, company }) => endConnection(db, company.id));

// Reading the places shows that sign-in and database work. The list is dropped, as only a failure
// matters to the caller.
handleSlowly(checkBizniSoft, async ({ db, company }) => {
  await readNow(db, company.id, (source) => source.readPlaces());
});

function requireInventory(db: Database, companyId: string) {
  if (modulesOf(db, companyId).inventory !== true) {
    throw new Refusal(409, 'INVENTORY_OFF', 'This company does not use the inventory');
  }
}

// ---- Places

handle(getBizniSoftStatus, ({ db, company }) => ({
  locations: isEnding(db, company.id) ? [] : listLocations(db, company.id),
  catalog_imported_at: lastSuccess(db, company.id, 'catalog_import'),
  stock_synced_at: lastSuccess(db, company.id, 'inventory_sync')
}));

// The source is read first and only the writing happens inside change, so a failed read leaves the
// stored places as they were.
handleSlowly(importBizniSoftLocations, async ({ db, company, body, change }) => {
  requireInventory(db, company.id);
  const places = await readNow(db, company.id, (source) => source.readPlaces());
  return change(() => ({ items: keepLocations(db, company.id, places, body.create_warehouses) }));
});

handle(mapBizniSoftLocation, ({ db, company, params, body }) => {
  requireInventory(db, company.id);
  mapLocation(db, company.id, params.locationCode, body.warehouse_id);
});

// ---- Runs

handle(listBizniSoftRuns, ({ db, company }) => ({
  runs: isEnding(db, company.id) ? [] : listRuns(db, company.id)
}));

// Answers with the run, not its result; if a synchronisation is going on already, that one is
// given in place of a new one.
handle(syncInventory, ({ db, company, caller, now }) => {
  requireInventory(db, company.id);
  return startRun(db, { companyId: company.id, userId: userIdOf(caller) }, 'inventory_sync', now);
});

handle(importBizniSoftCatalog, ({ db, company, caller, now }) => {
  requireInventory(db, company.id);
  return startRun(db, { companyId: company.id, userId: userIdOf(caller) }, 'catalog_import', now);
});

reportIntegration('biznisoft', (db, companyId) => {
  const settings = findSettings(db, companyId);
  if (!settings) return;
  const locations = listLocations(db, companyId);
  // An operation that never succeeded becomes an empty text, which sorts before any date. The
  // later of the two is then taken, and if both are empty the result is null.
  const successes = (['catalog_import', 'inventory_sync'] as const).map(
    (operation) => lastSuccess(db, companyId, operation) ?? ''
  );
  return {
    state: stateOf(
      locations,
      // Whoever changed the settings since may have mended it.
      listRuns(db, companyId).find((run) => run.finished_at && run.created_at > settings.saved_at)?.error_code
    ),
    last_success_at: successes.sort().at(-1) || null
  };
});

/**
 * The order decides: a refused sign-in comes before unmatched places, and those before other
 * faults. LOCATION_MAPPING_REQUIRED no longer counts at the end, since by then every place has its
 * warehouse.
 */
function stateOf(locations: BizniSoftLocation[], fault: BizniSoftFault | null = null) {
  if (fault === 'AUTHENTICATION_FAILED') return 'signed_out';
  if (locations.length === 0 || locations.some(({ warehouse_id: id }) => !id)) return 'incomplete';
  return fault && fault !== 'LOCATION_MAPPING_REQUIRED' ? 'failing' : 'working';
}

// ---- Bank statements and turnover

const perPage = 20;

handleSlowly(listBankStatements, async ({ db, company, query: { page = 1, ...filter } }) => {
  const [accounts, found] = await readNow(db, company.id, (source) =>
    Promise.all([source.readAccounts(), source.readStatements(filter)])
  );
  // Page 2 takes the statements at positions 20 to 39. A page past the end is empty, while the
  // total still counts all that were found.
  const items = found.slice((page - 1) * perPage, page * perPage);
  // The list leaves out the lines and the opening balance, which getBankStatement gives for a
  // single statement.
  return {
    items: items.map(({ lines: _lines, opening_balance: _opening, ...statement }) => statement),
    total: found.length,
    per_page: perPage,
    accounts
  };
});

handleSlowly(getBankStatement, async ({ db, company, params }) => {
  const statement = await readNow(db, company.id, (source) => source.readStatement(params.statementId));
  if (!statement) throw notFound('This bank statement');
  return statement;
});

handleSlowly(getBizniSoftTurnover, ({ db, company, query }) =>
  readNow(db, company.id, (source) => source.readTurnover(query))
);

// ---- Documents

handle(archiveBizniSoftDocument, (call) => {
  const { db, company, body, uploads } = call;
  const file = uploads.find(({ field }) => field === 'file');
  if (!file) throw new Refusal(400, 'FILE_REQUIRED', 'There is no file in the part "file"');
  // Name, date and hash together make a document the same one, so a change in any of them archives
  // another.
  const key = { company_id: company.id, name: body.name.trim(), date: body.date, hash: file.hash };
  const known = db.one(
    `SELECT 1 FROM biznisoft_documents
     WHERE company_id = :company_id AND name = :name AND date = :date AND hash = :hash`,
    key
  );
  if (known) return { is_new: false };
  // The document waits for review without a type. Its key is stored beside its id, so that the
  // next export finds it and adds nothing.
  const { id } = addDocument(call, file, { name: key.name, date: key.date, type_id: null, status: 'review' });
  db.insert('biznisoft_documents', { ...key, document_id: id });
  return { is_new: true };
});
