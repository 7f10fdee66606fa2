import { closeSync, existsSync, fdatasync, openSync, readdirSync, rmSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import { promisify } from 'node:util';
import { dayLength } from './days.ts';
import { makePrivateFile, makePrivateFolder } from './private.ts';
import { Refusal, versionConflict } from './refusal.ts';
import { Vault } from './vault.ts';

type Value = string | number | bigint | boolean | null | undefined | Uint8Array;
type Values = Record<string, Value>;

/** SQL, or a function for what only the program can compute, such as search texts. */
type Step = string | ((db: Database) => void);

const tableSets: { feature: string; steps: Step[] }[] = [];
const laterSteps = new Map<string, Step>();

/**
 * The tables as they were while each feature counted its own steps, which run feature by feature. These lists stay as
 * they are: whatever is new is a `defineStep`.
 */
export function defineTables(feature: string, steps: Step[]) {
  tableSets.push({ feature, steps });
}

/**
 * Makes a feature's tables, or changes those that users already have: `'2027-03-14 drive: files have owners'`. Each step
 * runs once on a data folder. Those of all features run in the order of their names, so that a step finds the same
 * tables in an old folder as in an empty one; where two of one day need each other, the time follows the day.
 */
export function defineStep(name: string, step: Step) {
  if (!/^\d{4}-\d{2}-\d{2} /.test(name)) throw new Error(`The step "${name}" doesn't begin with its day`);
  if (laterSteps.has(name)) throw new Error(`There are two steps "${name}"`);
  laterSteps.set(name, step);
}

/**
 * Within a step: builds a table anew by its changed SQL, for what ALTER TABLE can't change. The rows stay, and what
 * refers to them; its indexes and triggers come back as they were.
 */
export function rebuildTable(db: Database, table: string, change: (sql: string) => string) {
  const [{ sql }, ...parts] = db.all<{ sql: string }>(
    `SELECT sql FROM sqlite_master WHERE tbl_name = :table AND sql IS NOT NULL ORDER BY type <> 'table', type`,
    { table }
  ) as [{ sql: string }, ...{ sql: string }[]];
  const columnsOf = (name: string) =>
    db
      .all<{ name: string }>('SELECT name FROM pragma_table_info(:name)', { name })
      .map((column) => column.name);
  const draft = `${table}_anew`;
  db.run(change(sql).replace(table, draft));
  const kept = new Set(columnsOf(draft));
  const columns = columnsOf(table).filter((name) => kept.has(name));
  // Search indexes know a row by its number.
  if (!/WITHOUT ROWID/i.test(sql)) columns.push('rowid');
  db.run(`INSERT INTO ${draft} (${columns.join()}) SELECT ${columns.join()} FROM ${table}`);
  db.run(`DROP TABLE ${table}`);
  db.run(`ALTER TABLE ${draft} RENAME TO ${table}`);
  for (const part of parts) db.run(part.sql);
}

export class Database {
  readonly vault: Vault;
  readonly #connection: DatabaseSync;
  readonly #statements = new Map<string, StatementSync>();
  readonly #remembered = new Map<string, unknown>();
  readonly #log: string;
  #openLog?: number;
  #saving = Promise.resolve();
  #nextSaving?: Promise<void>;

  constructor(folder: string) {
    // Invoices, files and the key that signs sessions lie here; other users of the machine have no business in it.
    makePrivateFolder(folder);
    this.vault = new Vault(folder);
    const file = join(folder, 'velmora.sqlite');
    this.#log = `${file}-wal`;
    makePrivateFile(file);
    // A service that is just stopping gets the time to let go.
    this.#connection = new DatabaseSync(file, { timeout: 3000 });
    // One process alone, since each remembers what it has read. What was answered as done survives a killed process
    // and a power cut. Up to 64 MB of it stay in memory, since a large company's lists don't fit into the usual two.
    this.#connection.exec(
      `PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL;
       PRAGMA foreign_keys = ON; PRAGMA cache_size = -65536;`
    );
    try {
      this.#takeSteps(folder);
    } catch (error) {
      this.close();
      throw error;
    }
  }

  one<Row>(sql: string, values: Values = {}) {
    return this.#prepare(sql).get(bindable(values)) as Row | undefined;
  }

  all<Row>(sql: string, values: Values = {}) {
    return this.#prepare(sql).all(bindable(values)) as Row[];
  }

  /** Runs a statement and says how many rows it changed. */
  run(sql: string, values: Values = {}) {
    this.#remembered.clear();
    return Number(this.#prepare(sql).run(bindable(values)).changes);
  }

  /** Answers from memory what was computed since the last write, for what every call asks anew. */
  remember<Value>(key: string, compute: () => Value): Value {
    if (this.#remembered.has(key)) return this.#remembered.get(key) as Value;
    const value = compute();
    if (this.#remembered.size > 5000) this.#remembered.clear();
    this.#remembered.set(key, value);
    return value;
  }

  insert(table: string, record: Values) {
    const columns = columnsOf(record);
    this.run(
      `INSERT INTO ${table} (${columns.join(', ')}) VALUES (${columns.map((name) => `:${name}`).join(', ')})`,
      record
    );
  }

  update(table: string, id: string, changes: Values) {
    const set = columnsOf(changes).map((name) => `${name} = :${name}`);
    return this.run(`UPDATE ${table} SET ${set.join(', ')} WHERE id = :id`, { ...changes, id });
  }

  /** Changes a record only if it is still the version that the user saw. Answers the one that it has now. */
  updateVersion(table: string, id: string, expectedVersion: number, changes: Values) {
    const set = columnsOf(changes).map((name) => `${name} = :${name}`);
    const changed = this.run(
      `UPDATE ${table} SET ${[...set, 'version = version + 1'].join(', ')} WHERE id = :id AND version = :expectedVersion`,
      { ...changes, id, expectedVersion }
    );
    if (changed === 0) throw versionConflict();
    return { id, version: expectedVersion + 1 };
  }

  transaction<Result>(work: () => Result): Result {
    if (this.#connection.isTransaction) return work();
    this.#connection.exec('BEGIN IMMEDIATE');
    try {
      const result = work();
      if (result instanceof Promise)
        throw new Error('A transaction can not wait: other calls would run inside it');
      this.#connection.exec('COMMIT');
      return result;
    } catch (error) {
      if (this.#connection.isTransaction) this.#connection.exec('ROLLBACK');
      this.#remembered.clear();
      throw error;
    }
  }

  /**
   * Holds up nobody until the disk has what `work` changes. A killed process loses none of it, but a power cut may, until
   * `saved()`: wait for that before you promise it to somebody.
   */
  withoutWaiting<Result>(work: () => Result): Result {
    if (this.#connection.isTransaction) return work();
    this.#connection.exec('PRAGMA synchronous = NORMAL');
    try {
      return work();
    } finally {
      this.#connection.exec('PRAGMA synchronous = FULL');
    }
  }

  /** Once all that was changed until now survives a power cut. Those who wait at the same time share one visit to the disk. */
  saved(): Promise<void> {
    // The visit that is under way may have begun before the change.
    this.#nextSaving ??= this.#saving
      .catch(() => {})
      .then(() => {
        this.#nextSaving = undefined;
        this.#openLog ??= openSync(this.#log, 'r+');
        return (this.#saving = save(this.#openLog));
      });
    return this.#nextSaving;
  }

  close() {
    this.#statements.clear();
    this.#connection.close();
    if (this.#openLog !== undefined) closeSync(this.#openLog);
  }

  #prepare(sql: string) {
    let statement = this.#statements.get(sql);
    if (!statement) {
      statement = this.#connection.prepare(sql);
      // Searches are written anew for every choice of filters, so there is no end to them.
      if (this.#statements.size >= 1000) this.#statements.clear();
      this.#statements.set(sql, statement);
    }
    return statement;
  }

  /** Brings the tables to where the features want them: all steps, or none. */
  #takeSteps(folder: string) {
    this.#connection.exec(
      'CREATE TABLE IF NOT EXISTS table_steps (feature TEXT PRIMARY KEY, done INTEGER NOT NULL)'
    );
    const taken = this.all<{ feature: string; done: number }>('SELECT feature, done FROM table_steps');
    const done = new Map(taken.map((set) => [set.feature, set.done]));
    // An older version of the system has fewer steps than were taken, and leaves it at that.
    const waiting = [
      ...tableSets,
      ...[...laterSteps]
        .sort(([a], [b]) => (a < b ? -1 : 1))
        .map(([feature, step]) => ({ feature, steps: [step] }))
    ].filter(({ feature, steps }) => steps.length > (done.get(feature) ?? 0));
    if (waiting.length === 0) return;
    const isNew = taken.length === 0;
    // Large companies' data take a while, and nobody should think that the start hangs.
    const say = (text: string) => {
      if (!isNew) console.log(text);
    };
    say('The data are brought to this version. A copy of them is kept for a week.');
    const copy = isNew ? undefined : this.#keepCopy(folder);

    // Dropping a table would empty those that refer to it, and renaming one would stop at triggers that name it.
    // Inside a transaction these switches do nothing.
    this.#connection.exec('PRAGMA foreign_keys = OFF; PRAGMA legacy_alter_table = ON');
    try {
      this.transaction(() => {
        for (const [index, { feature, steps }] of waiting.entries()) {
          say(`  ${index + 1} of ${waiting.length}: ${feature}`);
          for (const step of steps.slice(done.get(feature))) {
            if (typeof step === 'string') this.#connection.exec(step);
            else step(this);
          }
          this.run('INSERT OR REPLACE INTO table_steps (feature, done) VALUES (:feature, :done)', {
            feature,
            done: steps.length
          });
        }
        const [orphan] = this.all<{ table: string; parent: string }>('PRAGMA foreign_key_check');
        if (orphan)
          throw new Error(`A step leaves rows of "${orphan.table}" without their "${orphan.parent}"`);
      });
    } catch (error) {
      // Nothing has changed, and each new attempt would leave another one.
      if (copy) rmSync(copy, { force: true });
      throw error;
    }
    this.#connection.exec('PRAGMA foreign_keys = ON; PRAGMA legacy_alter_table = OFF');
    this.#statements.clear();
  }

  /** The data as they were before the steps, should these turn out to be wrong. */
  #keepCopy(folder: string) {
    const copies = join(folder, copiesFolder);
    makePrivateFolder(copies);
    const copy = join(copies, `${new Date().toISOString().replaceAll(':', '-')}.sqlite`);
    makePrivateFile(copy);
    try {
      this.run('VACUUM INTO :copy', { copy });
    } catch (error) {
      rmSync(copy, { force: true });
      throw error;
    }
    return copy;
  }
}

const save = promisify(fdatasync);

const copiesFolder = 'before-updates';
const copiesKeptDays = 7;

/** Nobody goes back to the time before an update after a week, and a copy is as large as the data. */
export function dropOldCopies(folder: string) {
  const copies = join(folder, copiesFolder);
  if (!existsSync(copies)) return;
  for (const name of readdirSync(copies)) {
    const copy = join(copies, name);
    if (Date.now() - statSync(copy).mtimeMs > copiesKeptDays * dayLength) rmSync(copy, { force: true });
  }
}

function bindable(values: Values) {
  const bound: Record<string, SQLInputValue> = {};
  for (const [name, value] of Object.entries(values)) {
    // Beyond this numbers are no longer exact, and what is stored could never be read again.
    if (typeof value === 'number' && Math.abs(value) > Number.MAX_SAFE_INTEGER)
      throw new Refusal(400, 'NUMBER_TOO_LARGE', `${name}: this number is too large`);
    bound[name] = typeof value === 'boolean' ? Number(value) : (value ?? null);
  }
  return bound;
}

/** Column names stand in the SQL itself, so a name that isn't one of ours must never get there. */
function columnsOf(record: Values) {
  const names = Object.keys(record);
  for (const name of names) if (!/^[a-z][a-z0-9_]*$/.test(name)) throw new Error(`"${name}" is no column`);
  return names;
}
