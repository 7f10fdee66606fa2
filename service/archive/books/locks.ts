import type { Database } from '../../core/database.ts';
import { Refusal } from '../../core/refusal.ts';

export const lockInForce = (db: Database, companyId: string, year: number) =>
  db.one<{ id: string; locked_at: string }>(
    `SELECT id, locked_at FROM archive_year_locks
     WHERE company_id = :companyId AND year = :year AND lifted_at IS NULL`,
    { companyId, year }
  );

/**
 * What was handed over stays as it is. Only records of disposal go on marking entries, since what expires lies in
 * closed years.
 */
export function requireOpenYear(db: Database, companyId: string, year: number) {
  if (lockInForce(db, companyId, year)) {
    throw new Refusal(409, 'YEAR_LOCKED', `The archive book for ${year} was handed over and is locked`);
  }
}

/** Whoever has the transcript finds its numbers in this book, also after the year was opened again. */
export function requireNeverHandedOver(db: Database, companyId: string, year: number) {
  if (
    db.one('SELECT 1 FROM archive_year_locks WHERE company_id = :companyId AND year = :year', {
      companyId,
      year
    })
  ) {
    throw new Refusal(
      409,
      'WAS_HANDED_OVER',
      `The archive book for ${year} was handed over once, so it stays`
    );
  }
}
