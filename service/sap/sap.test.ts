import { expect, test } from 'vitest';
import { getModules } from '#contract/company.ts';
import {
  activateSap,
  cancelSapSync,
  disconnectSap,
  getSap,
  pauseSap,
  reconcileSapWebhook,
  saveSapConnection,
  syncSap
} from '#contract/sap.ts';
import { addSellable, listSellables } from '#contract/sellables.ts';
import { useService } from '../core/service.double.ts';
import { AccountingUnavailable, directPostings, findPosted, postDocument } from '../payables/accounting.ts';
import { sapOf, wasSentToSap } from './accounting.ts';
import { sampleAccess as sample } from './business-one.ts';
import { startSync } from './sync.ts';

const { person, db, soon } = useService();
const milica = () => person('milica.saric', 'Sava');
const stateOf = async (call: Awaited<ReturnType<typeof milica>>['call']) =>
  (await call(getModules)).integrations.find(({ provider }) => provider === 'sap')?.state;

test.each([
  ['a server that is out of reach', { server: 'sap.firma.example' }, 'SAP_UNAVAILABLE', 'failing'],
  ['a database that isn’t there', { company_db: 'SBO_OTHER' }, 'SAP_DATABASE_UNKNOWN', 'signed_out'],
  ['a wrong password', { password: 'wrong' }, 'SAP_LOGIN_REFUSED', 'signed_out']
])('%s is told, and nothing starts', async (_what, changes, code, state) => {
  const { call } = await milica();
  await call(saveSapConnection, { body: { ...sample, ...changes } });
  expect(await call(activateSap)).toMatchObject({ code });
  expect(await call(syncSap)).toMatchObject({ code: 'SAP_NOT_ACTIVE' });
  expect(await stateOf(call)).toBe(state);
});

test('a stored password only ever goes to its own server', async () => {
  const { call } = await milica();
  await call(saveSapConnection, { body: sample });
  const other = { ...sample, password: '', server: 'https://elsewhere.example' };
  expect(await call(saveSapConnection, { body: other })).toMatchObject({ code: 'SAP_PASSWORD_REQUIRED' });
  await call(saveSapConnection, { body: { ...sample, password: '' } });
  expect(await call(activateSap)).toMatchObject({ status: 'active', bridge_registered: true });
});

test('a wrong password doesn’t end a connection that works', async () => {
  const { call } = await milica();
  await call(saveSapConnection, { body: sample });
  await call(activateSap);
  const slip = { ...sample, password: 'wrong' };
  expect(await call(saveSapConnection, { body: slip })).toMatchObject({ code: 'SAP_LOGIN_REFUSED' });
  expect(await call(activateSap)).toMatchObject({ status: 'active' });
});

const countArticles = (companyId: string) =>
  db().one<{ count: number }>('SELECT COUNT(*) AS count FROM sellables WHERE company_id = :companyId', {
    companyId
  })!.count;

test('partners and articles come from SAP, however often, once', async () => {
  const { call, companyId } = await milica();
  const before = countArticles(companyId);
  await call(saveSapConnection, { body: sample });
  await call(activateSap);
  for (const time of [1, 2]) {
    const run = await call(syncSap);
    await soon(async () =>
      expect((await call(getSap)).runs.find(({ id }) => id === run.id)?.status).toBe('completed')
    );
    const { counts, connection } = await call(getSap);
    expect(counts).toMatchObject({ partners: 4, items: 120 });
    expect(connection?.last_sync_at).not.toBeNull();
    expect([time, countArticles(companyId)]).toEqual([time, before + 120]);
    expect(await call(cancelSapSync, { params: { sapRunId: run.id } })).toMatchObject({
      code: 'JOB_CANT_STOP'
    });
  }
  await call(pauseSap);
  expect(await call(syncSap)).toMatchObject({ code: 'SAP_NOT_ACTIVE' });
  // Nobody is asked to finish what he has paused himself.
  expect(await stateOf(call)).toBe('paused');

  await call(disconnectSap);
  expect(await call(getSap)).toMatchObject({ connection: null, runs: [] });
  expect(await stateOf(call)).toBeUndefined();
  await call(saveSapConnection, { body: { ...sample, company_db: 'SBO_NO_BRIDGE' } });
  expect(await call(getSap), 'another one begins anew').toMatchObject({ runs: [], counts: { items: 0 } });
});

test('a synchronisation that was cut short goes on where it stopped', async () => {
  const { call, companyId } = await person('milica.saric', 'Triglav');
  const before = countArticles(companyId);
  await call(saveSapConnection, { body: sample });
  await call(activateSap);
  const done = [
    { key: 'partners', value: 4 },
    { key: 'items', value: 80 }
  ];
  db().transaction(() => {
    const { id } = startSync(db(), { companyId });
    db().update('jobs', id, { counters: JSON.stringify(done) });
  });
  await soon(async () =>
    expect((await call(getSap)).runs).toMatchObject([{ status: 'completed', count: 124 }])
  );
  expect(countArticles(companyId)).toBe(before + 40);
});

test.each([
  ['Triglav', 'follows SAP', 14.5],
  ['Sava', 'follows BizniSoft, and SAP only adds to it', 1]
])('the catalogue of %s %s', async (name, _whom, price) => {
  const { call, companyId } = await person('milica.saric', name);
  const own = { company_id: companyId, jm: 'H87', jm_price: 1, currency: 'RSD' };
  db().run("DELETE FROM sellables WHERE company_id = :companyId AND sifra LIKE 'B1-%'", { companyId });
  await call(addSellable, { body: { ...own, name: 'Vijak', sifra: 'B1-1121' } });
  await call(saveSapConnection, { body: sample });
  await call(activateSap);
  await call(syncSap);
  await soon(async () => expect((await call(getSap)).runs[0]?.status).toBe('completed'));
  const articles = await call(listSellables);
  expect(articles.find(({ sifra }) => sifra === 'B1-1121')).toMatchObject({ jm_price: price });
  expect(articles.find(({ sifra }) => sifra === 'B1-1122')).toMatchObject({ jm: 'H87' });
});

test('without its bridge the connection works, and says what is missing', async () => {
  const { call } = await milica();
  await call(saveSapConnection, { body: { ...sample, company_db: 'SBO_NO_BRIDGE' } });
  expect(await call(activateSap)).toMatchObject({ status: 'active', bridge_registered: false });
  expect(await call(reconcileSapWebhook)).toMatchObject({ code: 'SAP_BRIDGE_MISSING' });
});

test('a payable is posted in SAP once, though its answer gets lost and the connection pauses', async () => {
  const { call, companyId } = await milica();
  await call(saveSapConnection, { body: { ...sample, company_db: 'SBO_LOST' } });
  await call(activateSap);
  directPostings((_db, { operationId }) => (operationId.startsWith('to-sap') ? sapOf(companyId) : undefined));
  const { pib } = db().one<{ pib: string }>(
    "SELECT pib FROM partners WHERE company_id = :companyId AND pib <> '' LIMIT 1",
    { companyId }
  )!;
  const document = {
    rows: [],
    currency: 'RSD',
    company_pib: '108734526',
    supplier_pib: pib,
    invoice_number: '7/26'
  };
  await expect(postDocument(db(), 'to-sap-1', document)).rejects.toThrow(AccountingUnavailable);
  expect(wasSentToSap(db(), 'to-sap-1')).toBe(true);
  const posted = await postDocument(db(), 'to-sap-1', document);
  expect(posted.number).toMatch(/^PU-/);
  expect(await findPosted(db(), 'to-sap-1')).toEqual(posted);
  expect((await call(getSap)).counts.postings).toBe(1);

  await call(pauseSap);
  await expect(postDocument(db(), 'to-sap-2', document)).rejects.toThrow(AccountingUnavailable);
  await call(activateSap);
  const stranger = { ...document, supplier_pib: '000000000' };
  await expect(postDocument(db(), 'to-sap-3', stranger)).rejects.toMatchObject({ code: 'SUPPLIER_UNKNOWN' });
});
