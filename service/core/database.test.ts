import { chmod, mkdtemp, readdir, rm, stat, utimes } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterAll, afterEach, beforeEach, expect, inject, test, vi } from 'vitest';
import { copySamples } from '../temporary.ts';
import { Database, defineStep, defineTables, dropOldCopies, rebuildTable } from './database.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'velmora-database-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));
// The steps that are defined here are none of other tests'.
afterAll(() => vi.resetModules());

const open = (work: (db: Database) => void) => {
  const db = new Database(folder);
  work(db);
  db.close();
};
/** How many rows each table has, but for the list of steps itself. */
const countRows = (db: { all: Database['all'] }) =>
  Object.fromEntries(
    db
      .all<{ name: string }>(`SELECT name FROM sqlite_master WHERE type = 'table' AND name <> 'table_steps'`)
      .map(({ name }) => [
        name,
        db.all<{ count: number }>(`SELECT COUNT(*) AS count FROM "${name}"`)[0]!.count
      ])
  );
/** As a company has filled it, with the version before. */
async function fill() {
  await copySamples(inject('samplesFolder'), folder);
  let rows: Record<string, number> = {};
  open((db) => {
    rows = countRows(db);
  });
  return rows;
}
const copies = () => readdir(join(folder, 'before-updates')).catch(() => []);

test('tables that others refer to are built anew in a filled database, and nothing is lost', async () => {
  let before = await fill();
  expect(before.invoices).toBeGreaterThan(100);
  expect(await copies()).toEqual([]);
  const log = vi.spyOn(console, 'log').mockImplementation(() => {});
  const parts = (db: Database) =>
    db.all("SELECT type, name, tbl_name FROM sqlite_master WHERE type IN ('index', 'trigger') ORDER BY name");
  const numbers = (db: Database) => db.all('SELECT rowid, id FROM invoices ORDER BY id');
  let known: unknown[] = [];
  open((db) => {
    db.run("DELETE FROM invoices WHERE status = 'draft'");
    before = countRows(db);
    known = [parts(db), numbers(db)];
  });

  // Steps run by their names, whatever the order in which features declare them.
  defineStep(
    '2027-01-02 companies: names are loud',
    "UPDATE companies SET name = upper(name), tone = 'loud'"
  );
  defineStep('2027-01-01 companies: have a tone', (db) => {
    for (const table of ['companies', 'users', 'invoices', 'drive_versions'])
      rebuildTable(db, table, (sql) => sql.replace('(', "(tone TEXT NOT NULL DEFAULT 'calm', "));
  });
  open((db) => {
    expect(countRows(db)).toEqual(before);
    expect([parts(db), numbers(db)]).toEqual(known);
    expect(db.one("SELECT tone FROM companies WHERE name LIKE 'SAVA %'")).toEqual({ tone: 'loud' });
    // What belongs to a company still can't stand without one.
    expect(() => db.run("UPDATE partners SET company_id = 'nobody'")).toThrow('FOREIGN KEY');
  });
  // Who waits for a long start sees what it does.
  expect(log.mock.calls.flat().join()).toMatch(/1 of 2: .*tone.*2 of 2: .*loud/);
  log.mockRestore();

  const [copy = ''] = await copies();
  const path = join(folder, 'before-updates', copy);
  if (process.platform !== 'win32') expect((await stat(path)).mode & 0o777).toBe(0o600);
  const kept = new DatabaseSync(path);
  expect(countRows({ all: (sql) => kept.prepare(sql).all() as never })).toEqual(before);
  kept.close();

  dropOldCopies(folder);
  expect(await copies()).toHaveLength(1);
  await utimes(path, new Date(), new Date(Date.now() - 8 * 86_400_000));
  dropOldCopies(folder);
  expect(await copies()).toEqual([]);
});

test('an older version of the system makes a newer one repeat none of its steps', () => {
  defineTables('shelf', ['CREATE TABLE boxes (id TEXT)']);
  open((db) => db.run("UPDATE table_steps SET done = 2 WHERE feature = 'shelf'"));
  open((db) =>
    expect(db.one("SELECT done FROM table_steps WHERE feature = 'shelf'")).toMatchObject({ done: 2 })
  );
});

test.skipIf(process.platform === 'win32')('other users of the machine can not read the data', async () => {
  open(() => {});
  const file = join(folder, 'velmora.sqlite');
  await chmod(folder, 0o755);
  await chmod(file, 0o644);
  open(() => {});
  expect([(await stat(folder)).mode & 0o777, (await stat(file)).mode & 0o777]).toEqual([0o700, 0o600]);
});

test('steps that would leave records without their company change nothing', async () => {
  const before = await fill();
  const kept = await copies();
  const steps = ['CREATE TABLE leftover (id TEXT)', 'DELETE FROM companies'];
  defineTables('careless', steps);
  expect(() => new Database(folder)).toThrow('without their "companies"');
  expect(await copies()).toEqual(kept);
  steps.length = 0;
  open((db) => expect(countRows(db)).toEqual(before));
});

test('a number that nobody could read again is not stored', () =>
  open((db) => {
    const store = (done: number) => db.run('UPDATE table_steps SET done = :done', { done });
    store(Number.MAX_SAFE_INTEGER);
    expect(() => store(2 ** 53)).toThrow('too large');
    expect(db.one('SELECT done FROM table_steps')).toEqual({ done: Number.MAX_SAFE_INTEGER });
  }));
