import { getSpending, type CurrencySpending } from '#contract/spending.ts';
import { handle } from '../core/handle.ts';
import { money } from '../invoices/records.ts';

/** Invoices that still hold, less what credit notes take off, and receipts. Proformas ask for nothing yet. */
const documents = `
  SELECT currency, invoice_date AS day, expense_category AS category, client_firm_name AS vendor, client_pib AS tin,
    iif(type = '381', -total_to_pay, total_to_pay) AS amount
  FROM invoices
  WHERE company_id = :companyId AND sales_type = 'purchase' AND type <> 'p380'
    AND status NOT IN ('draft', 'storno', 'void') AND e_invoice_status NOT IN ('Rejected', 'Storno')
    AND invoice_date >= :from AND invoice_date < :to
  UNION ALL
  SELECT currency, issued_on, ai_category, vendor_name, vendor_tin, total_amount
  FROM fiscal_receipts WHERE company_id = :companyId AND issued_on >= :from AND issued_on < :to`;

type Row = {
  currency: string;
  vendor: string;
  tin: string;
  category: string;
  month: string;
  amount: number;
  count: number;
};
type Sum = { name: string; amount: number };
const listedVendors = 6;

/** All breakdowns come from one look at the documents. */
handle(getSpending, ({ db, company, query }) => {
  const rows = db.all<Row>(
    `SELECT currency, iif(tin = '', vendor, tin) AS tin, MAX(vendor) AS vendor, category, substr(day, 1, 7) AS month,
       SUM(amount) AS amount, COUNT(*) AS count
     FROM (${documents}) GROUP BY currency, 2, category, month`,
    { companyId: company.id, from: query.date_from, to: query.date_to }
  );
  return [...Map.groupBy(rows, ({ currency }) => currency)]
    .map(([currency, own]): CurrencySpending => {
      const vendors = sumBy(own, 'tin', 'vendor');
      return {
        currency,
        total: money(own.reduce((sum, { amount }) => sum + amount, 0)),
        count: own.reduce((sum, { count }) => sum + count, 0),
        vendor_count: vendors.length,
        vendor_breakdown: vendors
          .slice(0, listedVendors)
          .map(({ name, amount }) => ({ vendor_name: name, amount: money(amount) })),
        category_breakdown: sumBy(own, 'category').map(({ name, amount }) => ({
          category: name,
          amount: money(amount)
        })),
        months: sumBy(own, 'month')
          .sort((one, other) => (one.name < other.name ? -1 : 1))
          .map(({ name, amount }) => ({ month: name, amount: money(amount) }))
      };
    })
    .sort((one, other) => other.count - one.count);
});

type Share = 'tin' | 'category' | 'month';

/** The most expensive ones first. */
function sumBy(rows: Row[], share: Share, name: Share | 'vendor' = share): Sum[] {
  const sums = new Map<string, Sum>();
  for (const row of rows) {
    const sum = sums.get(row[share]);
    if (!sum) sums.set(row[share], { name: row[name], amount: row.amount });
    else {
      sum.amount += row.amount;
      if (row[name] > sum.name) sum.name = row[name];
    }
  }
  return [...sums.values()].sort((a, b) => b.amount - a.amount || (a.name < b.name ? -1 : 1));
}
