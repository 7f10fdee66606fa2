import type { Database } from '../core/database.ts';

type CountBytes = (db: Database, companyId: string) => number;
const counters: CountBytes[] = [];

const storageLimit = 100 * 1024 ** 3;

/** A feature that keeps files says here how much room they take. */
export function countStorage(count: CountBytes) {
  counters.push(count);
}

export function storageOf(db: Database, companyId: string) {
  return {
    used_bytes: counters.reduce((sum, count) => sum + count(db, companyId), 0),
    limit_bytes: storageLimit
  };
}
