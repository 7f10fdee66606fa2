import { getSpending, type CurrencySpending } from '#contract/spending.ts';
import type { Database } from '../core/database.ts';
import { handle } from '../core/handle.ts';
import { readPeriod, sumsBy } from '../fiscal-receipts/sums.ts';
import { money } from '../invoices/records.ts';
import { holds, sellerOf, spentOf } from './tables.ts';

type Period = { companyId: string; from: string; to: string };
type Sum = { currency: string; name: string; amount: number; count: number };
type Share = 'category' | 'month' | 'vendor';

const daySums = (name: string) => `
  SELECT currency, ${name} AS name, SUM(${spentOf('payable')}) AS amount, SUM(count) AS count FROM invoice_days
  WHERE company_id = :companyId AND ${holds()} AND invoice_date >= :from AND invoice_date < :to GROUP BY 1, 2`;

function invoiceSums(db: Database, period: Period, share: Share) {
  if (share !== 'vendor')
    return db.all<Sum>(
      daySums(share === 'month' ? 'substr(invoice_date, 1, 7)' : 'expense_category'),
      period
    );
  const { companyId, from, to } = period;
  const { sql, values } = readPeriod(
    { date_from: from, date_to: to },
    {
      kept: 'SELECT currency, seller, amount, count FROM seller_sums WHERE company_id = :companyId',
      single: `SELECT currency, ${sellerOf()} AS seller, ${spentOf('total_to_pay')} AS amount, 1 AS count FROM invoices
        WHERE company_id = :companyId AND ${holds()}`,
      day: 'invoice_date'
    }
  );
  return db.all<Sum>(
    `SELECT currency, seller AS name, SUM(amount) AS amount, SUM(count) AS count FROM (${sql}) GROUP BY 1, 2`,
    { companyId, ...values }
  );
}

function receiptSums(db: Database, { companyId, from, to }: Period, share: Share): Sum[] {
  const period = { date_from: from, date_to: to };
  const sums = sumsBy(db, companyId, share === 'vendor' ? 'vendor_tin' : share, period).map(
    ({ gross, ...sum }) => ({ ...sum, amount: gross })
  );
  if (share !== 'vendor' || sums.every(({ name }) => name)) return sums;
  const unnumbered = db.all<Sum>(
    `SELECT currency, vendor_name AS name, SUM(total_amount) AS amount, COUNT(*) AS count FROM fiscal_receipts
     WHERE company_id = :companyId AND vendor_tin = '' AND issued_on >= :from AND issued_on < :to GROUP BY 1, 2`,
    { companyId, from, to }
  );
  return [...sums.filter(({ name }) => name), ...unnumbered];
}

/** What each currency comes to by one share, the most expensive first. */
function readSums(db: Database, period: Period, share: Share) {
  const sums = new Map<string, Sum>();
  for (const sum of [...invoiceSums(db, period, share), ...receiptSums(db, period, share)]) {
    const known = sums.get(`${sum.currency} ${sum.name}`);
    if (known) Object.assign(known, { amount: known.amount + sum.amount, count: known.count + sum.count });
    else sums.set(`${sum.currency} ${sum.name}`, { ...sum });
  }
  const sorted = [...sums.values()].sort((a, b) => b.amount - a.amount || (a.name < b.name ? -1 : 1));
  return Map.groupBy(sorted, ({ currency }) => currency);
}

const listedVendors = 6;

handle(getSpending, ({ db, company, query }) => {
  const period = { companyId: company.id, from: query.date_from, to: query.date_to };
  const [categories, months, vendors] = (['category', 'month', 'vendor'] as const).map((share) =>
    readSums(db, period, share)
  ) as [Map<string, Sum[]>, Map<string, Sum[]>, Map<string, Sum[]>];
  return [...categories]
    .map(([currency, own]): CurrencySpending => ({
      currency,
      total: money(own.reduce((sum, { amount }) => sum + amount, 0)),
      count: own.reduce((sum, { count }) => sum + count, 0),
      vendor_count: vendors.get(currency)!.length,
      vendor_breakdown: vendors
        .get(currency)!
        .slice(0, listedVendors)
        .map(({ name, amount }) => ({ vendor_name: nameOf(db, company.id, name), amount: money(amount) })),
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
