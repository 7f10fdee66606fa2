/*
 * Tests the BizniSoft integration mostly through the service's own calls, with a look into the
 * tables where the answers tell too little. The helper connect saves settings, and the host name
 * in them picks how the sample source behaves; ended and sync wait for the background jobs before
 * they read a run. The tests up to the last two share one service and the data of Ana's company,
 * so their order matters: the third needs warehouses that the second made. The last two start
 * services of their own on copied folders, to close and reopen them in the middle of a run.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, inject, test, vi } from 'vitest';
import {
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
  saveInventorySettings,
  syncInventory,
  type BizniSoftRun
} from '#contract/biznisoft.ts';
import { getModules } from '#contract/company.ts';
import type { Body } from '#contract/endpoint.ts';
import {
  adjustStock,
  createInventoryItem,
  createWarehouse,
  listInventoryItems,
  listStockMovements,
  listWarehouses
} from '#contract/inventory.ts';
import { addSellable, listSellables } from '#contract/sellables.ts';
import { useService } from '../core/service.double.ts';
import { Service } from '../core/service.ts';
import { copySamples } from '../temporary.ts';
import { endConnection, listRuns, startRun } from './runs.ts';

const { person, companyId, db, jobsDone } = useService();
/** Her company keeps its stock here until a test connects it. */
const ana = () => person('ana.kovac', 'Bilans');
type Person = Awaited<ReturnType<typeof ana>>;

/**
 * Sends a complete set of settings, with changes laid over it last, so an undefined password in
 * them removes the default one. The host has spaces around it on purpose, as saving has to trim
 * them.
 */
const connect = ({ call }: Person, changes: Partial<Body<typeof saveInventorySettings>> = {}) =>
  call(saveInventorySettings, {
    body: {
      mode: 'external',
      provider: 'biznisoft_sql',
      connection_host: ' erp.bilans.example ',
      connection_port: 1433,
      connection_user: 'velmora',
      connection_tls: true,
      external_database: 'BILANS',
      biznisoft_password: 'tajna',
      catalog_url: '',
      ...changes
    }
  });

/** Waits for the end of a run. */
async function ended({ call }: Person, { run }: { run: BizniSoftRun }) {
  // The call that starts a run answers before the run is over, so the run given here is out of
  // date. Its final state has to be read again from the list, once the jobs are done.
  await jobsDone();
  return (await call(listBizniSoftRuns)).runs.find(({ id }) => id === run.id)!;
}
const sync = async (owner: Person) => ended(owner, await owner.call(syncInventory));

/**
 * Gives the stock of one warehouse as quantities by sku, which makes two readings easy to compare.
 * Items that aren't tracked are left out, as their quantity says nothing about stock.
 */
const stockIn = async ({ call }: Person, warehouse_id: string) =>
  Object.fromEntries(
    (await call(listInventoryItems, { query: { warehouse_id } }))
      .filter(({ tracked }) => tracked)
      .map(({ sku, quantity }) => [sku, quantity])
  );

// Goes through the rules of saving: when a stored password may be used again, when a version is
// too old, and what an answer may show.
test('a stored password stays for its own server alone, and is never told', async () => {
  const owner = await ana();
  expect(await owner.call(getInventorySettings)).toMatchObject({ mode: 'own', has_credential: false });
  // Without settings the run is still accepted and recorded; it fails only once it tries to open
  // the source.
  expect(await owner.call(syncInventory).then((started) => ended(owner, started))).toMatchObject({
    status: 'failed',
    error_code: 'CONNECTION_NOT_CONFIGURED'
  });
  // Nothing is stored yet that could stand in for the password left out.
  const blank = { biznisoft_password: undefined };
  expect(await connect(owner, blank)).toMatchObject({
    code: 'PASSWORD_REQUIRED',
    field: 'biznisoft_password'
  });
  // This first save gets version 1, which the calls below send again after it has become old.
  const saved = await connect(owner);
  expect(saved).toMatchObject({ connection_host: 'erp.bilans.example', has_credential: true });
  expect(JSON.stringify(saved)).not.toContain('tajna');

  // The database name isn't part of what identifies a server, so the stored password still serves.
  // The save sends no version, so none is checked, and the stored one becomes 2.
  expect(await connect(owner, { ...blank, external_database: 'BILANS_2' })).toMatchObject({
    external_database: 'BILANS_2',
    has_credential: true
  });
  // Version 1 is sent while 2 is stored, and BILANS_3 differs from what is stored, so this would
  // overwrite a change its sender hasn't seen.
  const late = { external_database: 'BILANS_3', version: saved.version };
  expect(await connect(owner, late)).toMatchObject({ code: 'VERSION_CONFLICT' });
  // Version 1 is just as old here, but all that is sent equals what is stored, password included.
  // It is taken for a repeated request and accepted.
  const again = { external_database: 'BILANS_2', version: saved.version };
  expect(await connect(owner, again)).toMatchObject({ external_database: 'BILANS_2' });
  // Each of these differs from the stored server in one point: another host, another port, or the
  // same server without encryption. Any one of them is enough to ask for the password again.
  for (const elsewhere of [
    { connection_host: 'zamka.example' },
    { connection_port: 1434 },
    { connection_tls: false }
  ]) {
    expect(await connect(owner, { ...blank, ...elsewhere })).toMatchObject({ code: 'PASSWORD_REQUIRED' });
  }
  // The refused saves must have left the row alone. The column holds the sealed password, so it is
  // opened before it is compared.
  const [kept] = db().all<{ password: string }>(
    'SELECT password FROM inventory_settings WHERE company_id = :id',
    {
      id: owner.companyId
    }
  );
  expect(db().vault.open(kept!.password)).toBe('tajna');
  const nikola = await person('nikola.djukic', 'Sava');
  expect(await nikola.call(getInventorySettings)).toMatchObject({ code: 'FORBIDDEN' });
});

// Follows one company from its first import to repeated synchronisations. Each part starts from
// what the part before it left behind.
test('articles and stock follow BizniSoft, and nothing else moves what it keeps', async () => {
  const owner = await ana();
  const { call } = owner;
  const own = { company_id: owner.companyId, jm: 'H87', jm_price: 1, currency: 'RSD' };
  // PZ-16 is also in BizniSoft's catalogue and will be overwritten from there; NAŠ-1 exists only
  // here and must survive the import.
  await call(addSellable, { body: { ...own, name: 'Stari naziv', sifra: 'PZ-16', type: 'materijal' } });
  await call(addSellable, { body: { ...own, name: 'Samo ovde', sifra: 'NAŠ-1' } });
  // Takes the code of a BizniSoft place in small letters, so that the import below can't make a
  // warehouse for MP-01.
  const taken = await call(createWarehouse, {
    body: { name: 'Naša prodavnica', code: 'mp-01', address: '', kind: 'retail' }
  });
  await connect(owner);
  const { items } = await call(importBizniSoftLocations, { body: { create_warehouses: true } });
  // The other places got new warehouses. MP-01 got none, since codes that differ only in case
  // count as the same, and it waits to be matched by hand.
  expect(items.filter(({ warehouse_id: id }) => !id).map(({ external_id: code }) => code)).toEqual(['MP-01']);
  expect((await call(getModules)).integrations).toContainEqual(
    expect.objectContaining({ provider: 'biznisoft', state: 'incomplete' })
  );
  // One unmatched place is enough to stop the whole run.
  expect(await sync(owner)).toMatchObject({ error_code: 'LOCATION_MAPPING_REQUIRED' });

  const map = (locationCode: string, warehouse_id: string) =>
    call(mapBizniSoftLocation, { params: { locationCode }, body: { warehouse_id } });
  // Warehouses are looked up within the caller's company, so the id of another company's warehouse
  // is answered like one that doesn't exist.
  const stranger = await person('milica.saric', 'Sava');
  const [foreign] = await stranger.call(listWarehouses);
  expect(await map('MP-01', foreign!.id)).toMatchObject({ code: 'NOT_FOUND' });
  await map('MP-01', taken.id);

  const articles = await call(listSellables);
  expect(await ended(owner, await call(importBizniSoftCatalog))).toMatchObject({ status: 'completed' });
  const after = await call(listSellables);
  expect(after.length).toBeGreaterThan(articles.length);
  // The article is found by its sifra and updated in place: one row remains, with BizniSoft's name
  // and a price of 48,600 where it had been 1.
  expect(after.filter(({ sifra }) => sifra === 'PZ-16')).toMatchObject([
    { name: 'Zupčasta pumpa PZ 16', type: 'materijal', jm_price: 48_600 }
  ]);
  expect(after).toContainEqual(expect.objectContaining({ name: 'Samo ovde' }));

  expect(await sync(owner)).toMatchObject({ status: 'completed', error_code: null });
  const stock = await stockIn(owner, taken.id);
  expect(Object.values(stock).some((quantity) => quantity > 0)).toBe(true);
  const { transactions } = await call(listStockMovements, { query: { warehouse_id: taken.id } });
  // The movements carry the name of whoever started the run, although a background job wrote them.
  expect(transactions[0]).toMatchObject({ source: 'sync', username: 'Ana Kovač' });
  expect((await call(getModules)).integrations).toContainEqual(
    expect.objectContaining({ provider: 'biznisoft', state: 'working' })
  );

  // Picks an article that lies in the matched warehouse. A correction by hand is refused there, as
  // the stock of that warehouse comes from BizniSoft.
  const item = after.find(({ sifra }) => sifra in stock)!;
  const adjustment = { params: { sellableId: item.id }, body: { delta: 3, note: 'Popis' } };
  expect(await call(adjustStock, { ...adjustment, query: { warehouse_id: taken.id } })).toMatchObject({
    code: 'STOCK_KEPT_ELSEWHERE'
  });
  // This warehouse belongs to no BizniSoft place, so goods can still be entered here with a
  // quantity.
  const [main] = await call(listWarehouses);
  const counted = await call(createInventoryItem, {
    body: {
      ...{ name: 'Kanta', sku: 'KAN-1', unit: 'H87', unit_price: 5, tax: '20', tax_category: 'S20' },
      ...{ initial_quantity: 4, minimum_quantity: 0, warehouse_id: main!.id }
    }
  });
  expect(counted, 'the other warehouses are counted here').toMatchObject({ quantity: 4 });

  // The place was matched with the wrong warehouse: what had come there goes again.
  const right = await call(createWarehouse, {
    body: { name: 'Prava', code: 'P-1', address: '', kind: 'retail' }
  });
  // Only the match changes here; the goods move with the next synchronisation. It fills the new
  // warehouse and brings the old one down to zero, while the items themselves stay listed there.
  await map('MP-01', right.id);
  await sync(owner);
  expect(await stockIn(owner, right.id)).toEqual(stock);
  expect(Object.values(await stockIn(owner, taken.id)).every((quantity) => quantity === 0)).toBe(true);

  // A synchronisation that finds the same quantities must write no movements, or the history would
  // grow with every run.
  const before = (await call(listStockMovements, { query: { warehouse_id: right.id } })).total;
  await sync(owner);
  expect((await call(listStockMovements, { query: { warehouse_id: right.id } })).total, 'no news').toBe(
    before
  );
});

// Disconnecting ends the settings, the runs and the integration's report, but leaves the goods.
// From then on the company may correct them by hand.
test('whoever leaves BizniSoft keeps his goods, and counts them himself', async () => {
  const owner = await ana();
  const { call } = owner;
  const warehouses = await call(listWarehouses);
  // The warehouse P-1 was made by the test before this one and still holds the stock synchronised
  // there.
  const { id: shop } = warehouses.find(({ code }) => code === 'P-1')!;
  await connect(owner, { connection_host: 'veliko.example' });
  // The import is only started, not awaited, so the company disconnects with a run just begun.
  // What follows has to wait until the jobs are done.
  await call(importBizniSoftCatalog);
  await call(disconnectBizniSoft);
  await jobsDone();
  expect(await call(getInventorySettings)).toMatchObject({ mode: 'own', has_credential: false });
  expect((await call(getModules)).integrations.map(({ provider }) => provider)).not.toContain('biznisoft');
  expect(await call(listBizniSoftRuns)).toEqual({ runs: [] });

  const stock = await stockIn(owner, shop);
  const [sku] = Object.keys(stock);
  const { id: sellableId } = (await call(listSellables)).find(({ sifra }) => sifra === sku)!;
  const adjustment = { body: { delta: 3, note: 'Popis' }, query: { warehouse_id: shop } };
  // The same kind of correction was refused while BizniSoft kept this stock.
  await call(adjustStock, { params: { sellableId }, ...adjustment });
  const counted = { ...stock, [sku!]: stock[sku!]! + 3 };
  expect(await stockIn(owner, shop)).toEqual(counted);

  // The next connection brings the stock elsewhere, and takes back nothing of what the first one had brought.
  await connect(owner);
  const { items } = await call(importBizniSoftLocations, { body: { create_warehouses: true } });
  // The codes of all these places are already taken by existing warehouses, so each place is
  // matched by hand. Comparing in capitals leads MP-01 to the warehouse mp-01, and no place leads
  // to P-1 any more.
  for (const { external_id: locationCode } of items) {
    const { id } = warehouses.find(({ code }) => code.toUpperCase() === locationCode)!;
    await call(mapBizniSoftLocation, { params: { locationCode }, body: { warehouse_id: id } });
  }
  expect(await sync(owner)).toMatchObject({ status: 'completed' });
  // In the test before, a warehouse that lost its place was emptied. Here the place was lost with
  // the old connection, so the goods in P-1 stay, along with the 3 added by hand.
  expect(await stockIn(owner, shop)).toEqual(counted);
});

// Each row names a host, the code a synchronisation fails with and the code a catalogue import
// fails with. The two differ only in the last row, where the fault is named after the kind of run.
// The one host that doesn't end in .example is refused before any sample is opened.
test.each([
  ['lozinka.example', 'AUTHENTICATION_FAILED', 'AUTHENTICATION_FAILED'],
  ['baza.example', 'DATABASE_NOT_FOUND', 'DATABASE_NOT_FOUND'],
  ['verzija.example', 'SCHEMA_NOT_SUPPORTED', 'SCHEMA_NOT_SUPPORTED'],
  ['sporo.example', 'CONNECTION_TIMEOUT', 'CONNECTION_TIMEOUT'],
  ['erp.stvarna-firma.rs', 'CONNECTION_UNAVAILABLE', 'CONNECTION_UNAVAILABLE'],
  ['prekid.example', 'SYNC_FAILED', 'CATALOG_IMPORT_FAILED']
])('a run that %s refuses says why, and leaves the stock', async (host, syncing, importing) => {
  const owner = await ana();
  await connect(owner, { connection_host: host });
  // Reads the whole table, in a fixed order, so that a change in any warehouse of any company
  // would show.
  const stock = () => db().all('SELECT * FROM stock_items ORDER BY warehouse_id, sellable_id');
  const before = stock();
  // Both runs are started before either is awaited, so each must fail with its own code and not
  // hold up the other.
  const started = await owner.call(syncInventory);
  const catalogue = await owner.call(importBizniSoftCatalog);
  expect(await ended(owner, started)).toMatchObject({ status: 'failed', error_code: syncing });
  expect(await ended(owner, catalogue)).toMatchObject({ status: 'failed', error_code: importing });
  expect(stock()).toEqual(before);
  expect(await owner.call(importBizniSoftLocations, { body: { create_warehouses: true } })).toHaveProperty(
    'code'
  );
  // The import of places failed while reading, before it could clear the stored list, so the six
  // known places are still there.
  expect((await owner.call(getBizniSoftStatus)).locations).toHaveLength(6);
});

test('what goes on already is answered in place of a second run; another kind waits behind it', async () => {
  const owner = await ana();
  // This host is slow to answer, which keeps the first run unfinished while the next calls arrive.
  await connect(owner, { connection_host: 'sporo.example' });
  const { run } = await owner.call(syncInventory);
  expect(await owner.call(syncInventory)).toMatchObject({ run: { id: run.id }, already_running: true });
  expect(await owner.call(importBizniSoftCatalog)).toMatchObject({
    run: { status: 'queued' },
    already_running: false
  });
  // Lets both runs end here, so that they don't reach into the next test.
  await jobsDone();
});

// The same document is recognised by its name, date and content together.
test('a document of an export is archived once, however often its export comes', async () => {
  const { send } = await ana();
  // Sends the same bytes each time, so only the name and the date can tell two documents apart.
  const archive = (name: string, date: string) => {
    const form = new FormData();
    form.set('name', name);
    form.set('date', date);
    form.set('file', new Blob(['%PDF-1.4 Račun 12'], { type: 'application/pdf' }), 'racun-12.pdf');
    return send('POST', '/archive/documents/biznisoft', form).then(({ body }) => body as object);
  };
  expect(await archive('Račun 12', '2026-03-02')).toEqual({ is_new: true });
  // The space at the end is trimmed before the comparison, so this is the first document again.
  expect(await archive('Račun 12 ', '2026-03-02')).toEqual({ is_new: false });
  expect(await archive('Račun 12', '2026-03-03'), 'another document').toEqual({ is_new: true });
  expect(
    db().all("SELECT date, status FROM archive_documents WHERE name = 'Račun 12' ORDER BY date")
  ).toEqual([
    { date: '2026-03-02', status: 'review' },
    { date: '2026-03-03', status: 'review' }
  ]);
});

// Checks the sample's statements against each other: within one statement, and from one statement
// to the next.
test('bank statements add up, and turnover says where its tax is missing', async () => {
  const owner = await ana();
  await connect(owner);
  const first = await owner.call(listBankStatements);
  expect(first.total).toBeGreaterThan(first.per_page);
  const [account] = first.accounts;
  const { items, total } = await owner.call(listBankStatements, { query: { account, page: 2 } });
  // The first account has half of all statements, which shows that the total follows the filter
  // and isn't just the length of a page.
  expect(total * 2).toBe(first.total);
  expect(items.every((statement) => statement.account === account)).toBe(true);
  // Statements come newest first, so the first item is the one that follows the second in time.
  const [next, statement] = items;
  const detail = await owner.call(getBankStatement, { params: { statementId: statement!.id } });
  const sum = (side: 'credit' | 'debit') => detail.lines.reduce((all, line) => all + Number(line[side]), 0);
  // Opening balance plus credits minus debits must give the closing balance. The sums are
  // floating-point numbers, hence the comparison by closeness.
  expect(Number(detail.opening_balance) + sum('credit') - sum('debit')).toBeCloseTo(
    Number(detail.closing_balance)
  );
  const following = await owner.call(getBankStatement, { params: { statementId: next!.id } });
  expect(following.opening_balance).toBe(detail.closing_balance);
  expect(await owner.call(getBankStatement, { params: { statementId: 'x' } })).toMatchObject({
    code: 'NOT_FOUND'
  });

  const day = items[0]!.date;
  const turnover = await owner.call(getBizniSoftTurnover, { query: { from: day, to: day } });
  expect(turnover).toMatchObject({ has_tax: true, items: { length: 5 } });
  // Goes back two years from the statement's day: a day in 2026 would ask for turnover up to
  // 2024-05-01. There the tax is null, which says it is missing, where 0 would claim there was
  // none.
  const older = await owner.call(getBizniSoftTurnover, {
    query: { to: `${Number(day.slice(0, 4)) - 2}-05-01` }
  });
  expect(older.items[0]).toMatchObject({ tax_amount: null });
});

// Runs one synchronisation to its end as the measure, then breaks off a second one by
// disconnecting and restarting, and expects the same stock from both.
test('whoever disconnects during a synchronisation keeps the stock as it was read, also after a restart', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'velmora-biznisoft-'));
  await copySamples(inject('samplesFolder'), folder);
  const by = { companyId: companyId('Sava') };
  let running = new Service(folder);
  const stock = () =>
    running.db.all('SELECT warehouse_id, sellable_id, quantity FROM stock_items ORDER BY 1, 2');
  const runs = () => listRuns(running.db, by.companyId);
  // Looks every millisecond, as the moment in which a run has begun to write but isn't finished
  // may be short.
  const patiently = (check: () => void) => vi.waitFor(check, { timeout: 40_000, interval: 1 });
  // Sets all quantities to zero first, so that each run has something to write and a half-finished
  // one can be told from a finished one.
  const begin = () => {
    running.db.run('UPDATE stock_items SET quantity = 0');
    startRun(running.db, by, 'inventory_sync', new Date().toISOString());
  };
  try {
    // Gives every place without a warehouse some warehouse of its company, as the run would
    // otherwise stop at the missing match.
    running.db.run(
      `UPDATE biznisoft_locations SET warehouse_id = coalesce(warehouse_id,
         (SELECT id FROM warehouses WHERE company_id = biznisoft_locations.company_id LIMIT 1))`
    );
    running.resume();
    begin();
    await patiently(() => expect(runs()[0]?.status).toBe('completed'));
    const read = stock();

    begin();
    // Some progress but no end yet: disconnecting now catches the run halfway.
    await patiently(() => expect(runs()[0]?.done).toBeGreaterThan(0));
    expect(runs()[0]?.status).toBe('running');
    endConnection(running.db, by.companyId);
    running.close();
    running = new Service(folder);
    // A new service doesn't go on with the work before resume is called, so the stock is still
    // incomplete here.
    expect(stock()).not.toEqual(read);
    running.resume();
    const settings = () =>
      running.db.all('SELECT 1 FROM inventory_settings WHERE company_id = :companyId', by);
    // The settings row outlives the disconnection while the run still writes. Its disappearance is
    // the sign that the run has ended.
    await patiently(() => expect(settings()).toEqual([]));
    expect(stock()).toEqual(read);
    expect(runs()).toEqual([]);
  } finally {
    running.close();
    await rm(folder, { recursive: true });
  }
});

// Closes the service in the middle of a large catalogue import and lets a second one finish it.
test('a run that was cut short goes on at the next start, and doubles nothing', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'velmora-biznisoft-'));
  await copySamples(inject('samplesFolder'), folder);
  const by = { companyId: companyId('Sava') };
  const readRun = ({ db }: Service) => listRuns(db, by.companyId)[0]!;
  const patiently = (check: () => void) => vi.waitFor(check, { timeout: 40_000, interval: 20 });
  let running = new Service(folder);
  try {
    // This host offers a catalogue of at least 20,000 articles, which leaves time to close the
    // service before the import is through.
    running.db.run("UPDATE inventory_settings SET connection_host = 'veliko.example'");
    running.resume();
    startRun(running.db, by, 'catalog_import', new Date().toISOString());
    await patiently(() => expect(readRun(running).done).toBeGreaterThan(100));
    running.close();

    running = new Service(folder);
    // The run is stored as unfinished, not as failed, and that is what lets resume take it up
    // again.
    expect(readRun(running)).toMatchObject({ status: 'running', finished_at: null });
    running.resume();
    await patiently(() => expect(readRun(running).status).toBe('completed'));
    const codes = running.db.all<{ sifra: string }>(
      'SELECT sifra FROM sellables WHERE company_id = :companyId',
      by
    );
    // As many different codes as rows means that no article was written twice around the
    // interruption.
    expect(new Set(codes.map(({ sifra }) => sifra)).size).toBe(codes.length);
    expect(codes.length).toBeGreaterThanOrEqual(20_000);
  } finally {
    // Closes whichever service is the current one before its folder is removed.
    running.close();
    await rm(folder, { recursive: true });
  }
});
