import { folded, type Conditions } from '../core/conditions.ts';
import { personSql } from '../core/access.ts';
import type { Database } from '../core/database.ts';

type Wanted = { page?: number; per_page?: number };

/** Who has acted, by the name that people are shown with. */
export const actorSql = `coalesce((SELECT ${personSql()} FROM users WHERE users.id = log.user_id), '')`;

/**
 * Finds entries by who has acted, or by what they say, as people type it: "sumadija" for "Šumadija". What a row says counts
 * only where it passes the test.
 */
export const searchSql = (table: string, test = 'TRUE') => `(
  user_id IN (SELECT id FROM users WHERE id IN (SELECT user_id FROM ${table} WHERE company_id = :companyId)
              AND instr(${folded(personSql())}, :search) > 0)
  OR instr(search_text, :search) > 0 AND ${test})`;

/** One page of a company's log, the newest first, with what the page bar says of all. */
export function readPage<Row>(
  db: Database,
  table: string,
  { sql, values }: Conditions,
  { page: wanted = 1, per_page: size = 25 }: Wanted
) {
  const from = `FROM ${table} AS log WHERE ${sql}`;
  const { total } = db.one<{ total: number }>(`SELECT COUNT(*) AS total ${from}`, values)!;
  const pages = Math.max(1, Math.ceil(total / size));
  const page = Math.min(wanted, pages);
  const offset = (page - 1) * size;
  const data = db.all<Row>(
    `SELECT log.*, ${actorSql} AS username ${from} ORDER BY at DESC, log.rowid DESC LIMIT :size OFFSET :offset`,
    // With the last one that there is, the search ends, too.
    { ...values, size: Math.min(size, total - offset), offset }
  );
  return {
    data,
    page,
    per_page: size,
    total_pages: pages,
    start_item: data.length > 0 ? offset + 1 : 0,
    end_item: offset + data.length,
    total_items: total
  };
}
