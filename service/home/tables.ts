import { defineTables } from '../core/database.ts';
import '../invoices/tables.ts';

/** What the home shows of a company's invoices, without reading the others. */
defineTables('home', [
  'CREATE INDEX invoice_events_by_time ON invoice_events (event_at);',
  `DROP INDEX invoice_events_by_time;
   CREATE INDEX invoices_by_standing
     ON invoices (company_id, sales_type, type, status, e_invoice_status, invoice_date, id);`
]);
