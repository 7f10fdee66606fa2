import { setImmediate as nextTurn } from 'node:timers/promises';
import type { Endpoint } from '#contract/endpoint.ts';
import { callerIdOf } from './access.ts';
import { defineStep } from './database.ts';
import type { Call } from './handle.ts';
import { Refusal } from './refusal.ts';
import type { Service } from './service.ts';

/** Ends a change that was already made; its caller gets the answer of the first time. */
export class Repetition extends Error {
  readonly firstAnswer: unknown;

  constructor(firstAnswer: unknown) {
    super('This operation was already done');
    this.firstAnswer = firstAnswer;
  }
}

/**
 * Does a change's work, but never twice for one operation id of a caller. Only within the change's transaction. Whoever
 * asks for something else under a known id must hear that it wasn't done. A `part` of the operation is done once, too.
 */
export function runOnce<Value>(endpoint: Endpoint, call: Call, work: () => Value, part = '') {
  const { db, now, caller, params, query, body, uploads } = call;
  // The second name is the one by which networks outside know it.
  const named = body as { operation_id?: string; idempotency_key?: string } | undefined;
  const operationId = named?.operation_id ?? named?.idempotency_key;
  if (!operationId || !caller) return work();
  const operation = {
    caller: callerIdOf(caller),
    operation_id: operationId + part,
    action: `${endpoint.method} ${endpoint.path}`
  };
  const files = uploads.map(({ field, name, hash }) => [field, name, hash]);
  // A wish may hold a password, which nobody should be able to guess from here.
  const wish = db.vault.derive(JSON.stringify([params, query, body, files]));
  const first = db.one<{ answer: string; wish: string | null }>(
    `SELECT answer, wish FROM operations
     WHERE caller = :caller AND operation_id = :operation_id AND action = :action`,
    operation
  );
  if (first && first.wish !== null && first.wish !== wish) {
    throw new Refusal(409, 'OPERATION_CONFLICT', 'Something else was already done under this operation id');
  }
  if (first) throw new Repetition(JSON.parse(db.vault.open(first.answer)!));
  const answer = work();
  db.insert('operations', {
    ...operation,
    wish,
    answer: db.vault.seal(JSON.stringify(answer ?? null)),
    at: now
  });
  return answer;
}

// They may tell links that open something, so a copy of the database alone doesn't show them.
defineStep('2027-01-01 core: answers of operations are sealed', (db) => {
  const which = 'WHERE caller = :caller AND operation_id = :operation_id AND action = :action';
  // One by one: the answers of a month are too much at once.
  for (const key of db.all<Record<string, string>>('SELECT caller, operation_id, action FROM operations')) {
    const { answer } = db.one<{ answer: string }>(`SELECT answer FROM operations ${which}`, key)!;
    db.run(`UPDATE operations SET answer = :answer ${which}`, { ...key, answer: db.vault.seal(answer) });
  }
  db.run('CREATE INDEX operations_by_time ON operations (at)');
});

/** Nobody repeats a call after weeks, and the answers are as large as what was written. */
export async function forgetOldOperations(service: Service, before: string) {
  const { db } = service;
  const some = `DELETE FROM operations WHERE (caller, operation_id, action) IN (
    SELECT caller, operation_id, action FROM operations WHERE at < :before ORDER BY at LIMIT 100)`;
  while (!service.closed && db.withoutWaiting(() => db.run(some, { before })) > 0) await nextTurn();
}
