import { setImmediate as othersFirst } from 'node:timers/promises';
import type { Database } from './database.ts';
import type { Period, RunningJob } from './jobs.ts';

const pieceSize = 40;
const sliceMilliseconds = 8;

/** Goes through a long list. Others get their answers in between, however long it is. */
export async function eachInTurn<Item>(items: Iterable<Item>, work: (item: Item) => unknown) {
  let end = performance.now() + sliceMilliseconds;
  for (const item of items) {
    const done = work(item);
    if (done instanceof Promise) await done;
    if (performance.now() < end) continue;
    await othersFirst();
    end = performance.now() + sliceMilliseconds;
  }
}

/** What comes piece by piece: where all of it is there already, others would wait for the last one. */
export async function* passInTurn<Item>(items: AsyncIterable<Item>) {
  let end = performance.now() + sliceMilliseconds;
  for await (const item of items) {
    yield item;
    if (performance.now() < end) continue;
    await othersFirst();
    end = performance.now() + sliceMilliseconds;
  }
}

/** So many rows of a long list are read, or written for their reader, before others get their answers. */
const rowsAtOnce = 1000;

/** The rows of a table, as `which` chooses and orders them. */
export async function readRows<Row>(
  db: Database,
  { columns, table, which }: { columns: string; table: string; which: string },
  values: { [name: string]: string }
) {
  const all = db.all<{ number: number }>(`SELECT rowid AS number FROM ${table} WHERE ${which}`, values);
  const rows: Row[] = [];
  for (let start = 0; start < all.length; start += rowsAtOnce) {
    if (start > 0) await othersFirst();
    const numbers = all.slice(start, start + rowsAtOnce).map(({ number }) => number);
    const some = db.all<Row>(
      `SELECT ${columns} FROM (SELECT value AS number FROM json_each(:numbers))
       CROSS JOIN ${table} ON ${table}.rowid = number`,
      { numbers: JSON.stringify(numbers) }
    );
    rows.push(...some);
  }
  return rows;
}

export const isLong = (answer: unknown): answer is unknown[] =>
  Array.isArray(answer) && answer.length > rowsAtOnce;

/** A long list as JSON. */
export async function* writeRows(rows: readonly unknown[]) {
  for (let start = 0; start < rows.length; start += rowsAtOnce) {
    if (start > 0) await othersFirst();
    yield `${start > 0 ? ',' : '['}${JSON.stringify(rows.slice(start, start + rowsAtOnce)).slice(1, -1)}`;
  }
  yield ']';
}

/**
 * Writes a few records at a time, so that everybody else gets his turn in between. `note` counts them in the same
 * transaction. A job that is stopped leaves the rest.
 */
export async function writeInPieces<Item>(
  job: RunningJob,
  items: readonly Item[],
  write: (item: Item) => unknown,
  note: (count: number) => void
) {
  const { db } = job.service;
  for (let done = 0; done < items.length; done += pieceSize) {
    await othersFirst();
    if (job.stopped) return;
    const piece = items.slice(done, done + pieceSize);
    db.withoutWaiting(() =>
      db.transaction(() => {
        for (const item of piece) write(item);
        note(piece.length);
      })
    );
  }
  await db.saved();
}

/** Does something for each record once, also when the service ends in between. Others get their answers meanwhile. */
export async function onceForEach<Item extends { id: string }>(
  job: RunningJob,
  period: Period,
  items: Item[],
  work: (item: Item) => unknown
) {
  const { db } = job.service;
  let { after = '' } = period;
  const left = items.filter(({ id }) => id > after).sort((one, other) => (one.id < other.id ? 1 : -1));
  const doSome = () => {
    const end = performance.now() + sliceMilliseconds;
    for (let item; performance.now() < end && (item = left.pop()); after = item.id) work(item);
    job.goOnWith({ ...period, after });
  };
  for (; left.length > 0 && !job.service.closed; await othersFirst())
    db.withoutWaiting(() => db.transaction(doSome));
}
