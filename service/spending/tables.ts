import { defineStep } from '../core/database.ts';
import '../invoices/tables.ts';

/** A received invoice that still holds. Proformas ask for nothing yet. */
export const holds = (row = '') =>
  `${row}sales_type = 'purchase' AND ${row}type <> 'p380' AND ${row}status NOT IN ('draft', 'storno', 'void')
   AND ${row}e_invoice_status NOT IN ('Rejected', 'Storno')`;

/** Credit notes take something off. */
export const spentOf = (amount: string, row = '') =>
  `iif(${row}type = '381', -${row}${amount}, ${row}${amount})`;

/** Whose tax number isn't known goes by his name. */
export const sellerOf = (row = '') => `iif(${row}client_pib = '', ${row}client_firm_name, ${row}client_pib)`;

const add = (row: 'old.' | 'new.', sign: '+' | '-') => `
  INSERT INTO seller_sums
  SELECT ${row}company_id, period, ${row}currency, ${sellerOf(row)}, ${sign}1, ${sign}${spentOf('total_to_pay', row)}
  FROM (SELECT substr(${row}invoice_date, 1, 7) AS period UNION ALL SELECT 'y' || substr(${row}invoice_date, 1, 4))
  WHERE ${holds(row)}
  ON CONFLICT DO UPDATE SET count = count + excluded.count, amount = amount + excluded.amount;`;
const dropEmpty = `
  DELETE FROM seller_sums
  WHERE company_id = old.company_id AND currency = old.currency AND seller = ${sellerOf('old.')} AND count = 0
    AND period IN (substr(old.invoice_date, 1, 7), 'y' || substr(old.invoice_date, 1, 4));`;

// A year has thousands of invoices, but only so many sellers. The periods are those of the receipts' sums.
defineStep(
  '2027-01-02 spending: what each seller comes to',
  `CREATE TABLE seller_sums (
     company_id TEXT NOT NULL, period TEXT NOT NULL, currency TEXT NOT NULL, seller TEXT NOT NULL,
     count INTEGER NOT NULL, amount INTEGER NOT NULL, PRIMARY KEY (company_id, period, currency, seller)
   ) WITHOUT ROWID;
   ${['substr(invoice_date, 1, 7)', "'y' || substr(invoice_date, 1, 4)"]
     .map(
       (period) => `INSERT INTO seller_sums
         SELECT company_id, ${period}, currency, ${sellerOf()}, COUNT(*), SUM(${spentOf('total_to_pay')})
         FROM invoices WHERE ${holds()} GROUP BY 1, 2, 3, 4;`
     )
     .join('')}
   CREATE TRIGGER seller_sums_added AFTER INSERT ON invoices WHEN new.sales_type = 'purchase' BEGIN
     ${add('new.', '+')}
   END;
   CREATE TRIGGER seller_sums_deleted AFTER DELETE ON invoices WHEN old.sales_type = 'purchase' BEGIN
     ${add('old.', '-')} ${dropEmpty}
   END;
   CREATE TRIGGER seller_sums_changed
   AFTER UPDATE OF type, status, e_invoice_status, currency, client_pib, client_firm_name, invoice_date, total_to_pay
   ON invoices WHEN old.sales_type = 'purchase' BEGIN
     ${add('old.', '-')} ${add('new.', '+')} ${dropEmpty}
   END;`
);
