import { getSpending, type CurrencySpending } from '#contract/spending.ts';
import type { Database } from '../core/database.ts';
import { handle } from '../core/handle.ts';
import { sumsBy } from '../fiscal-receipts/sums.ts';
import { money } from '../invoices/records.ts';

type Period = { companyId: string; from: string; to: string };
type Sum = { currency: string; name: string; amount: number; count: number };
type Share = 'category' | 'month' | 'vendor';

/** Invoices that still hold. Proformas ask for nothing yet. */
const holding = `
  company_id = :companyId AND sales_type = 'purchase' AND type <> 'p380'
  AND status NOT IN ('draft', 'storno', 'void') AND e_invoice_status NOT IN ('Rejected', 'Storno')
  AND invoice_date >= :from AND invoice_date < :to`;
/** Credit notes take something off. */
const sumOf = (amount: string) => `SUM(iif(type = '381', -${amount}, ${amount})) AS amount`;

/** Whose tax number isn't known goes by his name. */
const invoiceSums: Record<Share, string> = {
  category: `SELECT currency, expense_category AS name, ${sumOf('payable')}, SUM(count) AS count
    FROM invoice_days WHERE ${holding} GROUP BY 1, 2`,
  month: `SELECT currency, substr(invoice_date, 1, 7) AS name, ${sumOf('payable')}, SUM(count) AS count
    FROM invoice_days WHERE ${holding} GROUP BY 1, 2`,
  vendor: `SELECT currency, iif(client_pib = '', client_firm_name, client_pib) AS name, ${sumOf('total_to_pay')},
      COUNT(*) AS count
    FROM invoices WHERE ${holding} GROUP BY 1, 2`
};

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
  for (const sum of [...db.all<Sum>(invoiceSums[share], period), ...receiptSums(db, period, share)]) {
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
       SELECT client_firm_name AS name FROM invoices
       WHERE company_id = :companyId AND sales_type = 'purchase' AND client_pib = :tin ORDER BY invoice_date DESC LIMIT 1
     ) UNION ALL SELECT * FROM (
       SELECT vendor_name FROM fiscal_receipts
       WHERE company_id = :companyId AND vendor_tin = :tin ORDER BY issued_on DESC LIMIT 1
     )`,
    { companyId, tin }
  )?.name ?? tin;
