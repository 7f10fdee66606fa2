import type { Database } from '../core/database.ts';

type CountBytes = (db: Database, companyId: string) => number;
/** Mail is told apart from all that lies in the drives or beside them. */
type Place = 'drive' | 'mail';
const counters: { count: CountBytes; place: Place }[] = [];

const storageLimit = 100 * 1024 ** 3;

/** A feature that keeps files says here how much room they take. */
export function countStorage(count: CountBytes, place: Place = 'drive') {
  counters.push({ count, place });
}

export const bytesIn = (place: Place, db: Database, companyId: string) =>
  counters.reduce((sum, counter) => sum + (counter.place === place ? counter.count(db, companyId) : 0), 0);

export function storageOf(db: Database, companyId: string) {
  return {
    used_bytes: bytesIn('drive', db, companyId) + bytesIn('mail', db, companyId),
    limit_bytes: storageLimit
  };
}
