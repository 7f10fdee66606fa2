import type { Endpoint } from '#contract/endpoint.ts';
import type { Database } from './database.ts';
import type { Call } from './handle.ts';

/** Ends a change that was already made; its caller gets the answer of the first time. */
export class Repetition extends Error {
  readonly firstAnswer: unknown;

  constructor(firstAnswer: unknown) {
    super('This operation was already done');
    this.firstAnswer = firstAnswer;
  }
}

/** Does a change's work, but never twice for one operation id of a caller. Only within the change's transaction. */
export function runOnce<Value>(endpoint: Endpoint, { db, now, caller, body }: Call, work: () => Value) {
  const operationId = (body as { operation_id?: string } | undefined)?.operation_id;
  if (!operationId || !caller) return work();
  const operation = {
    caller: caller.kind === 'person' ? caller.user.id : caller.keyId,
    operation_id: operationId,
    action: `${endpoint.method} ${endpoint.path}`
  };
  const first = db.one<{ answer: string }>(
    'SELECT answer FROM operations WHERE caller = :caller AND operation_id = :operation_id AND action = :action',
    operation
  );
  if (first) throw new Repetition(JSON.parse(first.answer));
  const answer = work();
  db.insert('operations', { ...operation, answer: JSON.stringify(answer ?? null), at: now });
  return answer;
}

/** Nobody repeats a call after weeks, and the answers are as large as what was written. */
export const forgetOldOperations = (db: Database, before: string) =>
  db.run('DELETE FROM operations WHERE at < :before', { before });
