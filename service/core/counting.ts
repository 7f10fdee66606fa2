import type { Database } from './database.ts';

type Kind<Value> = {
  /** What stands under a key after another value has come. */
  merge: (known: Value, next: Value) => Value;
  /** Adds to the tables what has come together since the last time. */
  write: (db: Database, key: string, value: Value) => void;
};

const pause = 10_000;
/** What is written together next. */
type Collection = { writes: (() => void)[]; timer: NodeJS.Timeout };
const collections = new WeakMap<Database, Collection>();

/**
 * For what comes with every call, such as its count: a write of its own would wait for the disk and empty what
 * `db.remember` knows. It stays in memory, and all of it is written together, every ten seconds and when the service
 * ends. A service that is killed forgets the last seconds, so nothing that somebody relies on belongs here.
 */
export function collect<Value>({ merge, write }: Kind<Value>) {
  const collected = new WeakMap<Collection, Map<string, Value>>();
  return (db: Database, key: string, value: Value) => {
    const collection = collectionOf(db);
    let values = collected.get(collection);
    if (!values) {
      const own = new Map<string, Value>();
      collected.set(collection, (values = own));
      collection.writes.push(() => own.forEach((sum, of) => write(db, of, sum)));
    }
    const known = values.get(key);
    values.set(key, known === undefined ? value : merge(known, value));
  };
}

function collectionOf(db: Database) {
  let collection = collections.get(db);
  if (!collection) {
    collection = { writes: [], timer: setTimeout(() => writeCollected(db), pause).unref() };
    collections.set(db, collection);
  }
  return collection;
}

export function writeCollected(db: Database) {
  const collection = collections.get(db);
  if (!collection) return;
  collections.delete(db);
  clearTimeout(collection.timer);
  try {
    db.withoutWaiting(() => db.transaction(() => collection.writes.forEach((write) => write())));
  } catch (error) {
    // As on a full disk. Nobody waits for it, and the next seconds are counted again.
    console.error('[counting]', error);
  }
}
