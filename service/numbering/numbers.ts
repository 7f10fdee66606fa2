import type { StoredNumbering } from '#contract/numbering.ts';
import type { NumberingType } from '#domain/invoice-types.ts';
import {
  composeNumber,
  defaultNumbering,
  numberingSeries,
  type NumberingSettings
} from '#domain/numbering.ts';
import type { Database } from '../core/database.ts';

/** The settings as they hold on this day. */
export function findNumbering(db: Database, companyId: string, day: string): StoredNumbering {
  const row = db.one<{ settings: string; version: number; year: string | null }>(
    'SELECT settings, version, year FROM numbering_settings WHERE company_id = :companyId',
    { companyId }
  );
  if (!row) return { ...defaultNumbering, version: 0 };
  const settings = JSON.parse(row.settings) as NumberingSettings;
  // Who begins with 57 in June, after 56 invoices on paper, begins with 1 in January.
  const countsAnew = settings.restarts_yearly && row.year !== null && row.year !== day.slice(0, 4);
  return { ...settings, ...(countsAnew && { first_number: 1 }), version: row.version };
}

/** The number that a document written on this day would get, and its place in the count. */
export function nextNumber(
  db: Database,
  companyId: string,
  type: NumberingType,
  day: string,
  settings: NumberingSettings = findNumbering(db, companyId, day)
) {
  const series = numberingSeries(settings, type, day);
  const counter = db.one<{ last: number }>(
    'SELECT last FROM numbering_counters WHERE company_id = :companyId AND series = :series',
    { companyId, series }
  );
  let place = Math.max(settings.first_number, (counter?.last ?? 0) + 1);
  // Invoices that came from elsewhere, or from an earlier pattern, may hold numbers of this one.
  while (isTaken(db, companyId, composeNumber(settings, type, place, day))) place += 1;
  return {
    number: composeNumber(settings, type, place, day),
    series,
    place,
    isCounted: counter !== undefined
  };
}

/** Gives the next number away for good. Only within the change that stores its document. */
export function takeNextNumber(db: Database, companyId: string, type: NumberingType, day: string) {
  const { number, series, place } = nextNumber(db, companyId, type, day);
  db.run(
    'INSERT OR REPLACE INTO numbering_counters (company_id, series, last) VALUES (:companyId, :series, :place)',
    { companyId, series, place }
  );
  return number;
}

export function isTaken(db: Database, companyId: string, number: string) {
  return Boolean(
    db.one(
      `SELECT 1 FROM invoices WHERE company_id = :companyId AND invoice_number = :number AND sales_type = 'sales'
       UNION ALL SELECT 1 FROM invoices
       WHERE company_id = :companyId AND storno_number = :number AND storno_number <> ''`,
      { companyId, number }
    )
  );
}
