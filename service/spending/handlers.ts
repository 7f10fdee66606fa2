import { getSpending, type CurrencySpending } from '#contract/spending.ts';
import type { Database } from '../core/database.ts';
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

type Period = { companyId: string; from: string; to: string };
type Share = { currency: string; name: string; amount: number; count: number };
const listedVendors = 6;

handle(getSpending, ({ db, company, query }) => {
  const period = { companyId: company.id, from: query.date_from, to: query.date_to };
  const vendors = sumBy(db, period, "iif(tin = '', vendor, tin)", 'MAX(vendor)');
  const categories = sumBy(db, period, 'category');
  const months = sumBy(db, period, 'substr(day, 1, 7)');
  return sumBy(db, period, 'currency')
    .sort((one, other) => other.count - one.count)
    .map(({ currency, amount, count }): CurrencySpending => {
      const own = (shares: Share[]) => shares.filter((share) => share.currency === currency);
      return {
        currency,
        total: money(amount),
        count,
        vendor_count: own(vendors).length,
        vendor_breakdown: own(vendors)
          .slice(0, listedVendors)
          .map(({ name, amount: sum }) => ({ vendor_name: name, amount: money(sum) })),
        category_breakdown: own(categories).map(({ name, amount: sum }) => ({
          category: name,
          amount: money(sum)
        })),
        months: own(months)
          .sort((one, other) => (one.name < other.name ? -1 : 1))
          .map(({ name, amount: sum }) => ({ month: name, amount: money(sum) }))
      };
    });
});

/** The most expensive ones first. */
const sumBy = (db: Database, period: Period, group: string, name = group) =>
  db.all<Share>(
    `SELECT currency, ${name} AS name, SUM(amount) AS amount, COUNT(*) AS count FROM (${documents})
     GROUP BY currency, ${group} ORDER BY amount DESC, name`,
    period
  );
