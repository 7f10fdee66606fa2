import { csvHead, csvLines, type CsvColumn } from '#domain/csv.ts';
import type { Database } from '../core/database.ts';

type Row = Record<string, string | number | null> & { id: string };

const of = (table: string, columns = '*') => `SELECT ${columns} FROM ${table} WHERE company_id = :companyId`;
const ofOwn = (table: string, columns: string, parent: string, key: string) =>
  `SELECT ${columns} FROM ${table} JOIN ${parent} ON ${parent}.id = ${key} WHERE ${parent}.company_id = :companyId`;

/**
 * The tables of an export, each with the query that reads a company's rows; a feature with records of its own adds
 * them here. Each row has an id, by which the tables are read in pieces. Passwords, keys and tokens stay out.
 */
const tables: Record<string, string> = {
  company: `SELECT id, name, pib, mb, jbkjs, address, city, zip, country, phone, email, owner_name, owner_last_name,
    region, default_currency, created_at FROM companies WHERE id = :companyId`,
  people: `SELECT members.id, username, email, first_name, last_name, roles.name AS role, members.created_at AS since
    FROM members JOIN users ON users.id = user_id LEFT JOIN roles ON roles.id = role_id
    WHERE members.company_id = :companyId`,
  roles: of('roles', 'id, name, permissions'),
  'bank-accounts': of('bank_accounts'),
  partners: of('partners'),
  articles: of('sellables'),
  warehouses: of('warehouses'),
  'stock-movements': ofOwn('stock_movements', 'stock_movements.*', 'warehouses', 'warehouse_id'),
  // Amounts are stored in cents.
  invoices: `SELECT id, sales_type, type, is_foreign, status, e_invoice_id, e_invoice_status, invoice_number,
    invoice_date, promet_date, invoice_due_date, client_firm_name, client_pib, client_mb, client_country,
    total_amount / 100.0 AS total_amount, total_to_pay / 100.0 AS total_to_pay, currency, storno_number,
    expense_category, created_by, created_at, request_data AS contents
    FROM invoices JOIN invoice_contents ON invoice_id = id WHERE company_id = :companyId`,
  'invoice-templates': of('invoice_templates'),
  'dispatch-advice': of(
    'despatch_advices',
    `id, api_document_id, number, doc_kind, direction, status, issue_date, partner_name, partner_pib,
     transport_start_date, answer_id, created_by, created_at, content`
  ),
  'dispatch-templates': of('despatch_templates'),
  'saved-addresses': of('saved_addresses'),
  'fiscal-receipts': `SELECT id, issued_at, vendor_name, vendor_tin, buyer_tin, pfr_number, invoice_number, location_name,
    address, total_amount / 100.0 AS total_amount, currency, ai_category, purpose, note, is_warranty, warranty_until,
    journal FROM fiscal_receipts WHERE company_id = :companyId`,
  payables: `SELECT id, invoice_number, supplier_name, supplier_pib, state, due_date, amount / 100.0 AS amount, currency,
    opened_at FROM ap_cases WHERE company_id = :companyId`,
  calendar: of('calendar_events'),
  notes: of('notes'),
  'archive-documents': of('archive_documents'),
  'archive-tags': of('archive_tags', "document_id || '#' || search_tag AS id, document_id, tag"),
  'archive-comments': ofOwn('archive_comments', 'archive_comments.*', 'archive_documents', 'document_id'),
  'archive-books': of('archive_books'),
  'archive-entries': ofOwn('archive_entries', 'archive_entries.*', 'archive_books', 'book_id'),
  'archive-year-locks': of('archive_year_locks'),
  'disposal-records': of('disposal_records'),
  'internal-acts': of(
    'internal_acts',
    'id, name, act_number, person_name, person_position, serial_number, valid_until, created_by, created_at'
  ),
  'registry-book': of('registry_entries'),
  deadlines: of('document_deadlines'),
  'storage-locations': of('storage_locations'),
  'storage-units': ofOwn('storage_units', 'storage_units.*', 'storage_locations', 'location_id'),
  'document-types': ofOwn(
    'document_subgroups',
    'document_subgroups.*, document_groups.name AS group_name',
    'document_groups',
    'group_id'
  )
};
export const tableNames = Object.keys(tables);

/** A table as text for spreadsheets, in pieces that never hold all of it. */
export function* writeTable(db: Database, companyId: string, name: string) {
  let columns: CsvColumn<Row>[] | undefined;
  let after = '';
  for (;;) {
    const rows = db.all<Row>(`SELECT * FROM (${tables[name]}) WHERE id > :after ORDER BY id LIMIT 500`, {
      companyId,
      after
    });
    if (!columns) {
      columns = Object.keys(rows[0] ?? { id: '' }).map((label) => ({ label, value: (row) => row[label] }));
      yield csvHead(columns);
    }
    if (rows.length === 0) return;
    yield csvLines(rows, columns);
    after = rows.at(-1)!.id;
  }
}
