import { getSpending, type CurrencySpending } from '#contract/spending.ts';
import type { Database } from '../core/database.ts';
import { handle } from '../core/handle.ts';
import { readPeriod, sumsBy } from '../fiscal-receipts/sums.ts';
import { money } from '../invoices/records.ts';
import { holds, sellerOf, spentOf } from './tables.ts';

type Period = { companyId: string; from: string; to: string };
type Sum = { currency: string; name: string; amount: number; count: number };

const invoiceSums = (db: Database, period: Period, name: string) =>
  db.all<Sum>(
    `SELECT currency, ${name} AS name, SUM(${spentOf('payable')}) AS amount, SUM(count) AS count FROM invoice_days
     WHERE company_id = :companyId AND ${holds()} AND invoice_date >= :from AND invoice_date < :to GROUP BY 1, 2`,
    period
  );

/** The most that an invoice can have taken of the advances that it names, where it doesn't tell what it took of each. */
const namedSql = `
  SELECT coalesce(SUM(coalesce((
    SELECT round(SUM(value ->> 'total') * 100) FROM json_each(request_data, '$.invoice.applied_advances')
    WHERE value ->> 'is_told' AND value ->> 'invoice_number' = advance.invoice_number
  ), advances.amount)), 0)
  FROM invoice_contents AS contents CROSS JOIN json_each(request_data, '$.invoice.source_invoices') AS source
    CROSS JOIN invoices AS advance INDEXED BY invoices_by_number
      ON advance.company_id = :companyId AND advance.sales_type = 'purchase'
      AND advance.invoice_number = source.value ->> 'invoice_number'
    CROSS JOIN advances ON advances.invoice_id = advance.id
  WHERE contents.invoice_id = paid.id AND paid.type = '380' AND advance.currency = paid.currency
    AND ${sellerOf('advance.')} = seller AND ${holds('advance.')}`;

/**
 * What was paid before an invoice came is spent, too, such as by card in a hotel. What it has taken of advances, their own
 * invoices tell already. Many invoices name several and tell one sum: it is theirs up to what they come to, also where
 * others have left less of them in the books.
 */
const prepaidSql = `
  SELECT currency, seller, expense_category, invoice_date, ${spentOf('amount')} AS amount FROM (
    SELECT *, iif(prepaid = taken, 0, prepaid - max(taken, min(prepaid, (${namedSql})))) AS amount FROM (
      SELECT *, ${sellerOf()} AS seller, (
        SELECT coalesce(SUM(amount), 0) FROM invoice_links JOIN invoices AS advance ON advance.id = target_id
        WHERE invoice_id = invoices.id AND link_type = 'advance_applied' AND released_at IS NULL AND ${holds('advance.')}
      ) AS taken
      FROM invoices INDEXED BY invoices_by_prepaid
      WHERE company_id = :companyId AND prepaid <> 0 AND ${holds()} AND invoice_date >= :from AND invoice_date < :to
    ) AS paid
  ) WHERE amount <> 0`;

const prepaidSums = (db: Database, period: Period, name: string) =>
  db.all<Sum>(
    `SELECT currency, ${name} AS name, SUM(amount) AS amount, 0 AS count FROM (${prepaidSql}) GROUP BY 1, 2`,
    period
  );

/** What each currency comes to by category or month, the most expensive first. */
function readSums(db: Database, period: Period, share: 'category' | 'month') {
  const { companyId, from, to } = period;
  const receipts = sumsBy(db, companyId, share, { date_from: from, date_to: to });
  const sums = new Map<string, Sum>();
  const name = share === 'month' ? 'substr(invoice_date, 1, 7)' : 'expense_category';
  for (const sum of [
    ...invoiceSums(db, period, name),
    ...prepaidSums(db, period, name),
    ...receipts.map(({ gross, ...receipt }) => ({ ...receipt, amount: gross }))
  ]) {
    const known = sums.get(`${sum.currency} ${sum.name}`);
    if (known) Object.assign(known, { amount: known.amount + sum.amount, count: known.count + sum.count });
    else sums.set(`${sum.currency} ${sum.name}`, { ...sum });
  }
  const sorted = [...sums.values()].sort((a, b) => b.amount - a.amount || (a.name < b.name ? -1 : 1));
  return Map.groupBy(sorted, ({ currency }) => currency);
}

/** There can be thousands of sellers, so only those that are shown leave the database. */
function readSellers(db: Database, { companyId, from, to }: Period) {
  const period = { date_from: from, date_to: to };
  const invoices = readPeriod(period, {
    kept: 'SELECT currency, seller AS name, amount FROM seller_sums WHERE company_id = :companyId',
    single: `SELECT currency, ${sellerOf()} AS name, ${spentOf('total_to_pay')} AS amount FROM invoices
      WHERE company_id = :companyId AND ${holds()}`,
    day: 'invoice_date'
  });
  // Both name the same days.
  const receipts = readPeriod(period, {
    kept: `SELECT currency, name, gross FROM fiscal_receipt_sums
      WHERE company_id = :companyId AND share = 'vendor_tin' AND name <> ''`,
    single: `SELECT currency, vendor_tin, total_amount FROM fiscal_receipts
      WHERE company_id = :companyId AND vendor_tin <> ''`,
    day: 'issued_on'
  });
  const sql = `${invoices.sql} UNION ALL SELECT currency, seller, amount FROM (${prepaidSql}) UNION ALL
    ${receipts.sql} UNION ALL
    SELECT currency, vendor_name, total_amount FROM fiscal_receipts
    WHERE company_id = :companyId AND vendor_tin = '' AND issued_on >= :from AND issued_on < :to`;
  const values = { companyId, from, to, ...invoices.values };
  const counts = db.all<{ currency: string; count: number }>(
    `SELECT currency, COUNT(DISTINCT name) AS count FROM (${sql}) GROUP BY currency`,
    values
  );
  return new Map(
    counts.map(({ currency, count }) => {
      const first = db.all<{ name: string; amount: number }>(
        `SELECT name, SUM(amount) AS amount FROM (${sql}) WHERE currency = :currency
         GROUP BY name ORDER BY amount DESC, name LIMIT ${listedVendors}`,
        { ...values, currency }
      );
      return [currency, { count, first }];
    })
  );
}

const listedVendors = 6;

handle(getSpending, ({ db, company, query }) => {
  const period = { companyId: company.id, from: query.date_from, to: query.date_to };
  const months = readSums(db, period, 'month');
  const sellers = readSellers(db, period);
  return [...readSums(db, period, 'category')]
    .map(([currency, own]): CurrencySpending => ({
      currency,
      total: money(own.reduce((sum, { amount }) => sum + amount, 0)),
      count: own.reduce((sum, { count }) => sum + count, 0),
      vendor_count: sellers.get(currency)!.count,
      vendor_breakdown: sellers.get(currency)!.first.map(({ name, amount }) => ({
        vendor_name: nameOf(db, company.id, name),
        amount: money(amount)
      })),
      category_breakdown: own.map(({ name, amount }) => ({ category: name, amount: money(amount) })),
      months: months
        .get(currency)!
        .sort((one, other) => (one.name < other.name ? -1 : 1))
        .map(({ name, amount }) => ({ month: name, amount: money(amount) }))
    }))
    .sort((one, other) => other.count - one.count);
});

/** A seller's latest name, of those that he has had under his tax number. */
const nameOf = (db: Database, companyId: string, tin: string) =>
  db.one<{ name: string }>(
    `SELECT * FROM (
       SELECT client_firm_name AS name FROM invoices INDEXED BY invoices_by_pib
       WHERE company_id = :companyId AND sales_type = 'purchase' AND client_pib = :tin ORDER BY invoice_date DESC LIMIT 1
     ) UNION ALL SELECT * FROM (
       SELECT vendor_name FROM fiscal_receipts
       WHERE company_id = :companyId AND vendor_tin = :tin ORDER BY issued_on DESC LIMIT 1
     )`,
    { companyId, tin }
  )?.name ?? tin;
