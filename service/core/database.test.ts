import { chmod, mkdtemp, readdir, rm, stat, utimes } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { DatabaseSync } from 'node:sqlite';
import { afterEach, beforeEach, expect, inject, test } from 'vitest';
import { copySamples } from '../temporary.ts';
import { Database, defineTables, dropOldCopies } from './database.ts';

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'velmora-database-'));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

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

test('a table that others refer to is built anew in a filled database, and nothing is lost', async () => {
  const before = await fill();
  expect(before.invoices).toBeGreaterThan(100);
  expect(await copies()).toEqual([]);

  defineTables('rebuilding', [
    (db) => {
      const { sql } = db.one<{ sql: string }>("SELECT sql FROM sqlite_master WHERE name = 'companies'")!;
      db.run(sql.replace('companies', 'companies_anew').replace(/\)[^)]*$/, ', CHECK (length(id) > 0))'));
      db.run('INSERT INTO companies_anew SELECT * FROM companies');
      db.run('DROP TABLE companies');
      db.run('ALTER TABLE companies_anew RENAME TO companies');
    },
    "UPDATE companies SET name = upper(name) WHERE name LIKE 'Sava %'"
  ]);
  open((db) => {
    expect(countRows(db)).toEqual(before);
    expect(db.one("SELECT 1 FROM companies WHERE name LIKE 'SAVA %'")).toBeTruthy();
    // What belongs to a company still can't stand without one.
    expect(() => db.run("UPDATE partners SET company_id = 'nobody'")).toThrow('FOREIGN KEY');
  });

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
