import { mkdirSync } from 'node:fs';
import { join } from 'node:path';
import { DatabaseSync, type SQLInputValue, type StatementSync } from 'node:sqlite';
import { Refusal } from './refusal.ts';

type Value = string | number | bigint | boolean | null | undefined | Uint8Array;
type Values = Record<string, Value>;

const tableSets: { feature: string; steps: string[] }[] = [];

/**
 * Declares a feature's tables. Each step runs once on a data folder, in order;
 * a change to a table that users already have is a new step at the end.
 */
export function defineTables(feature: string, steps: string[]) {
  tableSets.push({ feature, steps });
}

export class Database {
  readonly #connection: DatabaseSync;
  readonly #statements = new Map<string, StatementSync>();
  readonly #remembered = new Map<string, unknown>();

  constructor(folder: string) {
    // Invoices, files and the key that signs sessions lie here; other users of the machine have no business in it.
    mkdirSync(folder, { recursive: true, mode: 0o700 });
    // A service that is just stopping gets the time to let go.
    this.#connection = new DatabaseSync(join(folder, 'velmora.sqlite'), { timeout: 3000 });
    // One process alone, since each remembers what it has read. What was answered as done survives a killed process
    // and a power cut.
    this.#connection.exec(
      `PRAGMA locking_mode = EXCLUSIVE; PRAGMA journal_mode = WAL; PRAGMA synchronous = FULL;
       PRAGMA foreign_keys = ON;`
    );
    this.#createTables();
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

  /** Changes a record only if it is still the version that the user saw. */
  updateVersion(table: string, id: string, expectedVersion: number, changes: Values) {
    const set = columnsOf(changes).map((name) => `${name} = :${name}`);
    const changed = this.run(
      `UPDATE ${table} SET ${[...set, 'version = version + 1'].join(', ')} WHERE id = :id AND version = :expectedVersion`,
      { ...changes, id, expectedVersion }
    );
    if (changed === 0) throw new Refusal(409, 'VERSION_CONFLICT', 'Somebody else has changed this meanwhile');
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

  close() {
    this.#statements.clear();
    this.#connection.close();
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

  #createTables() {
    this.#connection.exec(
      'CREATE TABLE IF NOT EXISTS table_steps (feature TEXT PRIMARY KEY, done INTEGER NOT NULL)'
    );
    this.transaction(() => {
      for (const { feature, steps } of tableSets) {
        const { done } = this.one<{ done: number }>('SELECT done FROM table_steps WHERE feature = :feature', {
          feature
        }) ?? { done: 0 };
        for (const step of steps.slice(done)) this.#connection.exec(step);
        this.run('INSERT OR REPLACE INTO table_steps (feature, done) VALUES (:feature, :done)', {
          feature,
          // An older version of the system must not make a newer one repeat its steps.
          done: Math.max(done, steps.length)
        });
      }
    });
  }
}

function bindable(values: Values) {
  const bound: Record<string, SQLInputValue> = {};
  for (const [name, value] of Object.entries(values)) {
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
