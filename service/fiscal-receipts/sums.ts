import { parseDate, startOfMonth, startOfYear } from '@internationalized/date';
import type { Database } from '../core/database.ts';

/** By what a company's receipts are added up, each with its column. */
const columns = {
  purpose: 'purpose',
  category: 'ai_category',
  vendor: 'vendor_name',
  vendor_tin: 'vendor_tin',
  buyer: 'buyer_tin'
} as const;
export type Share = keyof typeof columns;

/** What the receipts of each month ("2026-05") and year ("y2026") come to is kept: nobody reads them all for a sum. */
const periods = (day: string) => [`substr(${day}, 1, 7)`, `'y' || substr(${day}, 1, 4)`];

const key = 'company_id, share, period, currency, name';
const all = Object.entries(columns);
const add = (row: 'old' | 'new', sign: '+' | '-') => `
  INSERT INTO fiscal_receipt_sums (${key}, count, gross)
  SELECT ${row}.company_id, share, period, ${row}.currency, name, ${sign}1, ${sign}${row}.total_amount
  FROM (${all.map(([share, column]) => `SELECT '${share}' AS share, ${row}.${column} AS name`).join(' UNION ALL ')})
    CROSS JOIN (${periods(`${row}.issued_on`)
      .map((period) => `SELECT ${period} AS period`)
      .join(' UNION ALL ')})
  WHERE TRUE
  ON CONFLICT DO UPDATE SET count = count + excluded.count, gross = gross + excluded.gross;`;

/** Nothing stays of a seller whose last receipt is gone, nor of a company that has ended. */
const dropEmpty = `
  DELETE FROM fiscal_receipt_sums
  WHERE company_id = old.company_id AND share IN (${all.map(([share]) => `'${share}'`).join(', ')})
    AND period IN (${periods('old.issued_on').join(', ')}) AND currency = old.currency
    AND name IN (${all.map(([, column]) => `old.${column}`).join(', ')}) AND count = 0;`;

const fill = all.flatMap(([share, column]) =>
  periods('issued_on').map(
    (period) => `
  INSERT INTO fiscal_receipt_sums
    SELECT company_id, '${share}', ${period}, currency, ${column}, COUNT(*), SUM(total_amount)
    FROM fiscal_receipts GROUP BY 1, 3, 4, 5;`
  )
);

export const keepSums = `
  CREATE TABLE fiscal_receipt_sums (
    company_id TEXT NOT NULL, share TEXT NOT NULL, period TEXT NOT NULL, currency TEXT NOT NULL, name TEXT NOT NULL,
    count INTEGER NOT NULL, gross INTEGER NOT NULL, PRIMARY KEY (${key})
  ) WITHOUT ROWID;
  ${fill.join('')}
  CREATE TRIGGER fiscal_receipt_added AFTER INSERT ON fiscal_receipts BEGIN ${add('new', '+')} END;
  CREATE TRIGGER fiscal_receipt_deleted AFTER DELETE ON fiscal_receipts BEGIN ${add('old', '-')} ${dropEmpty} END;
  CREATE TRIGGER fiscal_receipt_changed
  AFTER UPDATE OF currency, issued_on, total_amount, ${Object.values(columns).join(', ')} ON fiscal_receipts BEGIN
    ${add('old', '-')} ${add('new', '+')} ${dropEmpty}
  END;`;

type Period = { date_from?: string; date_to?: string };
type Range = [from: string, to: string];

/** A period as whole years and months, whose sums are kept, and the days before and after them. */
function split({ date_from: from = '0001-01-01', date_to: to = '9999-01-01' }: Period, isByMonth: boolean) {
  const within = (startOf: typeof startOfMonth, unit: 'months' | 'years', [start, end]: Range): Range => {
    const first = startOf(parseDate(start));
    return [
      (first.toString() === start ? first : first.add({ [unit]: 1 })).toString(),
      startOf(parseDate(end)).toString()
    ];
  };
  const months = within(startOfMonth, 'months', [from, to]);
  if (months[0] >= months[1]) return { kept: [], days: [[from, to]] as Range[] };
  const years = within(startOfYear, 'years', months);
  const month = (day: string) => day.slice(0, 7);
  const year = (day: string) => `y${day.slice(0, 4)}`;
  const kept: Range[] =
    isByMonth || years[0] >= years[1]
      ? [[month(months[0]), month(months[1])]]
      : [
          [month(months[0]), month(years[0])],
          [year(years[0]), year(years[1])],
          [month(years[1]), month(months[1])]
        ];
  const days: Range[] = [
    [from, months[0]],
    [months[1], to]
  ];
  return { kept, days };
}

type Sources = {
  isByMonth?: boolean;
  /** Reads the sums, which have a "period". */
  kept: string;
  /** Reads the records themselves, each as a sum of its own. */
  single: string;
  /** The records' column with their day. */
  day: string;
};

/** SQL for a period: its whole months and years from where they are kept, its other days one record after the other. */
export function readPeriod(period: Period, { isByMonth = false, kept, single, day }: Sources) {
  const ranges = split(period, isByMonth);
  const values: Record<string, string> = {};
  const within = (sql: string, column: string, [from, to]: Range) => {
    const place = Object.keys(values).length;
    Object.assign(values, { [`from${place}`]: from, [`to${place}`]: to });
    return `${sql} AND ${column} >= :from${place} AND ${column} < :to${place}`;
  };
  const parts = [
    ...ranges.kept.map((range) => within(kept, 'period', range)),
    ...ranges.days.map((range) => within(single, day, range))
  ];
  return { sql: parts.join(' UNION ALL '), values };
}

type Sum = { currency: string; name: string; count: number; gross: number };

/** What a period's receipts come to by one of their shares or by month ("2026-05"), the largest first. */
export function sumsBy(
  db: Database,
  companyId: string,
  share: Share | 'month',
  period: Period,
  { currency, name, limit = -1 }: { currency?: string; name?: string; limit?: number } = {}
) {
  const isByMonth = share === 'month';
  // Every receipt counts once in each share, so any of them adds up to the months.
  const [keptShare, keptName, ownName] = isByMonth
    ? ['purpose', 'period', 'substr(issued_on, 1, 7)']
    : [share, 'name', columns[share]];
  const { sql, values } = readPeriod(period, {
    isByMonth,
    kept: `SELECT currency, ${keptName} AS name, count, gross FROM fiscal_receipt_sums
      WHERE company_id = :companyId AND share = '${keptShare}'`,
    single: `SELECT currency, ${ownName} AS name, 1 AS count, total_amount AS gross FROM fiscal_receipts
      WHERE company_id = :companyId`,
    day: 'issued_on'
  });
  return db.all<Sum>(
    `SELECT currency, name, SUM(count) AS count, SUM(gross) AS gross FROM (${sql})
     WHERE (:currency IS NULL OR currency = :currency) AND (:name IS NULL OR name = :name)
     GROUP BY currency, name ORDER BY gross DESC, name LIMIT :limit`,
    { ...values, companyId, currency, name, limit }
  );
}
