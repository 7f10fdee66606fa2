/*
 * Checks the BizniSoft feature from its pure helpers up to its store, with service answers
 * replaced by doubles. Tables of cases cover the order of setup steps, run durations, error texts,
 * amounts and days, and the reading of an export list. The store tests set state directly, let the
 * doubled service accept or refuse, and then look at what a user would see. One answering service
 * is shared by the store tests, and each of them registers the answers it needs.
 */
import { expect, test } from 'vitest';
import {
  getBizniSoftStatus,
  mapBizniSoftLocation,
  saveInventorySettings,
  type BizniSoftRun
} from '#contract/biznisoft.ts';
import { useAnswers } from '#core/answers.double.ts';
import { refused } from '#core/refused-request.double.ts';
import { writeAmount, writeStatementDay } from './amounts.ts';
import { readExport } from './export-records.ts';
import { nextStepOf } from './next-step.ts';
import { BizniSoft } from './store.svelte.ts';
import { durationOf, syncErrorMessageKey } from './words.ts';

/**
 * Everything is in place here; each case below overrides only the facts that are missing.
 */
const ready = {
  isRunning: false,
  isInventoryOn: true,
  isConfigured: true,
  locations: [{ warehouse_id: 'a' }],
  hasCatalog: true
};
// Earlier rows lack later things too, so the table fixes the priority as well as the names. The
// 'mapping' row has one place with a warehouse and one without: a single unmapped place is enough
// to hold the setup there.
test.each([
  ['running', { isRunning: true, isInventoryOn: false, isConfigured: false, locations: [] }],
  ['inventory', { isInventoryOn: false, isConfigured: false }],
  ['connection', { isConfigured: false, locations: [] }],
  ['locations', { locations: [], hasCatalog: false }],
  ['mapping', { locations: [{ warehouse_id: 'a' }, { warehouse_id: null }], hasCatalog: false }],
  ['catalog', { hasCatalog: false }],
  ['sync', {}]
])('the next step is "%s" whatever else is missing', (step, facts) => {
  expect(nextStepOf({ ...ready, ...facts })).toBe(step);
});

const service = useAnswers();
// A refusal is known to have saved nothing, so it may say so. A 502 on a put leaves open whether
// the change was stored, and the text must admit that.
test.each([
  ['a refusal', refused(400, { code: 'INVALID_INPUT' }), 'settings.integrations.biznisoft.saveFailed'],
  ['a lost answer', refused(502, '', { method: 'put' }), 'errors.resultUnknown']
])('after %s nobody claims more than is known, and what was typed stays', async (_what, error, text) => {
  service.answerTo(saveInventorySettings, () => Promise.reject(error));
  const store = new BizniSoft();
  const typed = { host: 'erp.firma.rs', user: 'velmora', database: 'FIRMA', password: 'tajna' };
  Object.assign(store.form, typed);
  await store.save();
  expect(store.connectionNotice?.message).toContain(text);
  // The whole form is compared, password included, so that nobody has to type it again after a
  // failure.
  expect(store.form).toMatchObject(typed);
});

test('places get their warehouses as quickly as somebody chooses them, but for those that are refused', async () => {
  // Plays the server's memory: a status built from it shows only what was really accepted.
  const stored = new Map<string, string | null>(['1', '2', '3'].map((code) => [code, null]));
  const status = () => ({
    locations: [...stored].map(([code, id]) => ({ external_id: code, name: code, warehouse_id: id })),
    ...{ catalog_imported_at: null, stock_synced_at: null }
  });
  service.answerTo(getBizniSoftStatus, status);
  service.answerTo(mapBizniSoftLocation, ({ params, body }) => {
    // Thrown before the map is written, so place 2 keeps null on the server.
    if (params.locationCode === '2') throw refused(409, { code: 'CONFLICT' });
    stored.set(params.locationCode, body.warehouse_id);
  });
  const store = new BizniSoft();
  Object.assign(store, { isInventoryOn: true, status: status() });
  // The calls are started together and not awaited, so the next check sees the state while all
  // three are still under way.
  const choices = [...stored.keys()].map((code) => store.mapLocation(code, `to ${code}`));
  const shown = () => store.locations.map(({ warehouse_id: id }) => id);
  // Choices show at once, including the one that will be refused.
  expect(shown()).toEqual(['to 1', 'to 2', 'to 3']);
  await Promise.all(choices);
  // Only the refused place falls back to null; its neighbours must not be undone with it.
  expect(shown()).toEqual(['to 1', null, 'to 3']);
  expect(store).toMatchObject({ locationsNotice: { tone: 'error' }, mappedCodes: [] });
});

/**
 * Times are offsets in seconds from one fixed moment, so no case depends on the clock.
 */
const at = (seconds: number) => new Date(Date.UTC(2026, 5, 18) + seconds * 1000).toISOString();
// Rounding happens before the unit is chosen: 59.5 becomes 60 seconds and thus 1 minute. From
// there minutes are rounded, so 89 seconds give 1 and 90 give 2. An end before the start counts as
// 0.
test.each([
  [59, { seconds: 59 }],
  [59.5, { minutes: 1 }],
  [89, { minutes: 1 }],
  [90, { minutes: 2 }],
  [-5, { seconds: 0 }]
])('a run of %s seconds took %o', (seconds, duration) => {
  // created_at lies 100 seconds before the start, so counting the wait in the queue would spoil
  // each result.
  expect(durationOf({ created_at: at(-100), started_at: at(0), finished_at: at(seconds) })).toEqual(duration);
});

test('a run that waits or goes on is measured up to now, and one without a valid time not at all', () => {
  // Without started_at and finished_at, the creation and the given moment take their places: 120
  // seconds make 2 minutes.
  expect(durationOf({ created_at: at(0) }, Date.parse(at(120)))).toEqual({ minutes: 2 });
  expect(durationOf({ created_at: 'yesterday' })).toBeUndefined();
});

// 'toString' exists on every plain object, so a lookup that also finds inherited members would
// take it for a known code.
test.each([
  ['CONNECTION_TIMEOUT', 'CONNECTION_TIMEOUT'],
  ['toString', 'SYNC_FAILED'],
  [null, 'SYNC_FAILED']
])('the code %s is told as %s', (code, told) => {
  const run = { error_code: code as BizniSoftRun['error_code'] };
  expect(syncErrorMessageKey(run)).toBe(`settings.integrations.biznisoft.syncErrors.${told}`);
});

test('amounts without a value are nothing, and only real days are written anew', () => {
  // Both separators are allowed, because the language decides between them.
  expect(writeAmount('', '')).toMatch(/^0[.,]00$/);
  expect(writeAmount(null, 'RSD')).toMatch(/0[.,]00.*RSD|RSD.*0[.,]00/);
  expect(writeStatementDay('2024-03-05')).toMatch(/2024/);
  expect(writeStatementDay('2024-03-05')).not.toBe('2024-03-05');
  expect(writeStatementDay('05.03.2024')).toBe('05.03.2024');
  expect(writeStatementDay(undefined)).toBe('');
});

test('of an export, what lacks its name, day or PDF is named', () => {
  // The PDF is found under any key and with any case of its ending, and names are trimmed.
  // February 30 has the right form but is no real day. What is unfit goes by its name, else its
  // file, else its place counted from 1, hence '5.' for null.
  expect(
    readExport([
      { name: ' Račun 12 ', date: '2026-03-02', pdf: 'racun-12.PDF' },
      { name: 'Bez dana', date: '2026-02-30', file: 'a.pdf' },
      { date: '2026-03-02', file: 'b.pdf' },
      { name: 'Slika', date: '2026-03-02', file: 'c.png' },
      null
    ])
  ).toEqual({
    records: [{ name: 'Račun 12', date: '2026-03-02', file: 'racun-12.PDF' }],
    unfit: ['Bez dana', 'b.pdf', 'Slika', '5.']
  });
  expect(readExport({ a: 1 })).toBeUndefined();
});
