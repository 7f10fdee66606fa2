/*
 * Turns a company's records into CSV, one table at a time. Each table name leads to a query bound
 * to the company id, and writeTable runs it again and again, each time from the id at which the
 * last piece ended, so that memory holds one piece and not the table. Ordinary queries are wrapped
 * to get their filter, order and limit; those for records inside other records bring their own.
 * All of this rests on the ids: they have to be text, and rows that share one must come in the
 * same piece.
 */
import { csvHead, csvLines, type CsvColumn } from '#domain/csv.ts';
import type { Database } from '../core/database.ts';

/**
 * Values come as SQLite gives them, so nested data such as the contents of an invoice is JSON text
 * in a single cell. The id is needed beside the other columns because paging goes on from it.
 */
type Row = Record<string, string | number | null> & { id: string };

/**
 * Table and columns are pasted into the SQL as they stand, so they must be constants written here;
 * the company id alone is bound. The columns have to yield one called id. Where a table's key is
 * made of two values, they are joined into one, as stock does with the warehouse and the sellable:
 * by the warehouse alone, a piece that ended in the middle of its rows would lose the rest of
 * them.
 */
const of = (table: string, columns: string) =>
  `SELECT ${columns} FROM ${table} WHERE company_id = :companyId`;
/** Where the company is that of another record, to which `key` leads. */
const ofOwn = (table: string, columns: string, parent: string, key: string) =>
  `SELECT ${columns} FROM ${table} WHERE ${key} IN (SELECT id FROM ${parent} WHERE company_id = :companyId)`;

/**
 * The tables of an export, each with the query that reads a company's rows; a feature with records of its own adds
 * them here. Each row has an id, by which the tables are read in pieces. Columns are named one by one, so that a new one,
 * which may hold a secret, isn't taken along by itself.
 */
const tables: Record<string, string> = {
  company: `SELECT id, name, pib, mb, jbkjs, address, city, zip, country, phone, email, owner_name, owner_last_name,
    region, default_currency, created_at FROM companies WHERE id = :companyId`,
  // Other tables name people by these ids, also those who have left; of these nothing else is told than their names.
  people: `SELECT users.id, iif(members.id IS NULL, '', username) AS username, iif(members.id IS NULL, '', email) AS email,
      first_name, last_name, roles.name AS role, members.created_at AS since
    FROM (SELECT user_id FROM members WHERE company_id = :companyId
          UNION SELECT user_id FROM active_days WHERE company_id = :companyId) AS known
    JOIN users ON users.id = known.user_id
    LEFT JOIN members ON members.user_id = users.id AND members.company_id = :companyId
    LEFT JOIN roles ON roles.id = role_id`,
  roles: of('roles', 'id, name, permissions'),
  'bank-accounts': of(
    'bank_accounts',
    'id, name, account_number, iban, swift, bank_name, currency, is_default'
  ),
  partners: of(
    'partners',
    `id, firm_name, client_type, pib, mb, jmbg, jbkjs, address, city, zip, country, phone, email, contact_person,
     activity_id`
  ),
  articles: of(
    'sellables',
    'id, name, sifra, type, jm, jm_price, currency, tax_category, tax, stock_quantity'
  ),
  warehouses: of('warehouses', 'id, name, code, address, kind'),
  stock: ofOwn(
    'stock_items',
    "warehouse_id || ' ' || sellable_id AS id, warehouse_id, sellable_id, quantity, minimum_quantity",
    'warehouses',
    'warehouse_id'
  ),
  'stock-movements': ofOwn(
    'stock_movements',
    `id, at, warehouse_id, sellable_id, item_name, sku, unit, delta, quantity, source, note, invoice_id, invoice_number,
     user_id`,
    'warehouses',
    'warehouse_id'
  ),
  // Amounts are stored in cents.
  invoices: `SELECT id, sales_type, type, is_foreign, status, e_invoice_id, e_invoice_status, invoice_number,
    invoice_date, promet_date, invoice_due_date, client_firm_name, client_pib, client_mb, client_country,
    total_amount / 100.0 AS total_amount, total_to_pay / 100.0 AS total_to_pay, currency, storno_number,
    expense_category, created_by, created_at, request_data -> '$.invoice' AS contents
    FROM invoices JOIN invoice_contents ON invoice_id = id WHERE company_id = :companyId`,
  'peppol-documents': of(
    'peppol_documents',
    `id, direction, document_reference, counterparty_name, sender_scheme, sender_id, receiver_scheme, receiver_id,
     document_date, amount / 100.0 AS amount, currency, status, created_at`
  ),
  'invoice-templates': of('invoice_templates', 'id, name, request_data'),
  'dispatch-advice': of(
    'despatch_advices',
    `id, api_document_id, number, doc_kind, direction, status, issue_date, partner_name, partner_pib,
     transport_start_date, answer_id, created_by, created_at, content`
  ),
  'dispatch-templates': of('despatch_templates', 'id, name, data, created_at'),
  'saved-addresses': of('saved_addresses', 'id, partner_id, label, address, is_default, created_at'),
  'fiscal-receipts': `SELECT id, issued_at, vendor_name, vendor_tin, buyer_tin, pfr_number, invoice_number, location_name,
    address, total_amount / 100.0 AS total_amount, currency, ai_category, purpose, note, is_warranty, warranty_until,
    journal FROM fiscal_receipts WHERE company_id = :companyId`,
  payables: `SELECT id, invoice_number, supplier_name, supplier_pib, state, due_date, amount / 100.0 AS amount, currency,
    opened_at FROM ap_cases WHERE company_id = :companyId`,
  calendar: of(
    'calendar_events',
    `id, title, description, start_date, start_time, end_date, end_time, all_day, color, drive_node_ids, links,
     participants, created_at`
  ),
  notes: of('notes', 'id, author_id, title, text, color, created_at, updated_at'),
  'archive-documents': of(
    'archive_documents',
    `id, node_id, name, original_name, type_id, date, duration, retention, status, reviewed_at, reviewed_by, signed,
     certificate, valid_until, storage_id, izvor, created_by, created_at`
  ),
  'archive-tags': of('archive_tags', "document_id || '#' || search_tag AS id, document_id, tag"),
  'archive-comments': ofOwn(
    'archive_comments',
    'id, document_id, user_id, text, created_at',
    'archive_documents',
    'document_id'
  ),
  'archive-books': of('archive_books', 'id, year, name, document_types, last_number, created_at'),
  'archive-entries': ofOwn(
    'archive_entries',
    `id, book_id, redni_broj, datum_upisa, godina_nastanka, sadrzaj, sadrzaj_id, klasifikaciona_oznaka, rok_cuvanja,
     rok_cuvanja_tip, rok_cuvanja_uslov, broj_saglasnosti, kolicina, kolicina_jedinica, elektronski, extension, velicina,
     izvor, adresa, lokacija, skladiste, napomena, document_id, zapisnik_id`,
    'archive_books',
    'book_id'
  ),
  'archive-year-locks': of(
    'archive_year_locks',
    'id, year, locked_at, locked_by, lifted_at, lifted_by, reason'
  ),
  'disposal-records': of('disposal_records', 'id, broj, datum, osnov, potpisnik, napomena'),
  'internal-acts': of(
    'internal_acts',
    'id, name, act_number, person_name, person_position, serial_number, valid_until, created_by, created_at'
  ),
  'registry-book': of(
    'registry_entries',
    `id, year, redni_broj, datum_prijema, klasifikaciona_oznaka, sadrzaj, posiljalac_naziv, posiljalac_pib, primalac_naziv,
     primalac_pib, rok_izvrsenja, izvrsilac, datum_razresenja, napomena, document_id, invoice_id, receipt_id, drive_node_id,
     document_file_type, is_sef_fiscal`
  ),
  'share-contacts': of('share_contacts', "'contact-' || id AS id, name, email"),
  'share-groups': of(
    'share_groups',
    `'group-' || id AS id, name, (SELECT json_group_array(email) FROM share_group_members JOIN share_contacts c
       ON c.id = contact_id WHERE group_id = share_groups.id) AS members`
  ),
  automations: of(
    'share_workflows',
    `'automation-' || id AS id, name, trigger_types, scope, allow_download, watermark, expires_in, is_active, last_run_at,
     created_by, created_at`
  ),
  'shared-by-automations': of(
    'share_workflow_logs',
    "id, 'automation-' || workflow_id AS automation_id, created_at, item_name, item_count, recipient, status, reason"
  ),
  'accountant-rules': of('delivery_rules', 'id, name, source_kind, doc_types, is_enabled, destination'),
  'accountant-deliveries': of(
    'deliveries',
    'id, rule_name, recipient, documents, status, reason, created_at, sent_at'
  ),
  // Nobody's mail: each letter belongs to the owner of its mailbox.
  'mail-templates': of(
    'email_templates',
    'id, name, is_default, company_name, address, phone, website, template_html'
  ),
  'mail-signatures': of('email_signatures', 'id, name, is_default, title, phone, content'),
  'mail-rules': of(
    'email_rules',
    'id, name, description, conditions, condition_logic, actions, apply_to, is_active, created_by'
  ),
  portfolios: of('portfolios', 'id, name, country_code, base_currency, created_at'),
  properties: of(
    'portfolio_entities',
    `id, portfolio_id, parent_id, entity_type, display_name, status, reference, registry_reference, unit_reference,
     asset_class, address_line, postal_code, city, country_code, latitude, longitude, valid_from, valid_to`
  ),
  'property-documents': of('portfolio_links', 'id, portfolio_id, entity_id, node_id, state, quote'),
  'property-values': of(
    'portfolio_fields',
    "entity_id || ' ' || field_key AS id, entity_id, field_key, state, value, node_id, decided, decided_value, decided_at"
  ),
  'property-decisions': of(
    'portfolio_decisions',
    'id, entity_id, field_key, at, user_id, state, value, reason, node_id, document_title, page, quote'
  ),
  'property-tasks': of(
    'portfolio_issues',
    `id, portfolio_id, entity_id, status, severity, issue_type, subject, description, owner_id, due_at, resolution_code,
     created_at, closed_at`
  ),
  deadlines: of('document_deadlines', 'id, kind, date, state, node_id, entry_id, reminders'),
  'storage-locations': of('storage_locations', 'id, name, address'),
  'storage-units': ofOwn('storage_units', 'id, location_id, name', 'storage_locations', 'location_id'),
  'document-types': ofOwn(
    'document_subgroups',
    `id, name, (SELECT name FROM document_groups WHERE id = group_id) AS group_name, saving_duration, rok_cuvanja_tip,
     rok_cuvanja_uslov, klasifikaciona_oznaka, broj_saglasnosti`,
    'document_groups',
    'group_id'
  )
};

/**
 * What lies inside other records. The query takes the next records after `:after` itself, and gives all that is in them
 * under their id.
 */
const innerTables: Record<string, string> = {
  'invoice-lines': `SELECT invoice_id AS id, key + 1 AS line, value ->> 'sifra' AS sifra, value ->> 'name' AS name,
      value ->> 'description' AS description, value ->> 'quantity' AS quantity, value ->> 'jm' AS jm,
      value ->> 'jm_price' AS jm_price, value ->> 'discount_pct' AS discount_pct, value ->> 'discount' AS discount,
      value ->> 'tax_category' AS tax_category, value ->> 'tax' AS tax, value ->> 'total' AS total,
      value ->> 'pdv' AS pdv, value ->> 'total_with_pdv' AS total_with_pdv
    FROM (SELECT invoices.id AS invoice_id, request_data FROM invoices JOIN invoice_contents ON invoice_id = invoices.id
          WHERE company_id = :companyId AND invoices.id > :after AND json_array_length(request_data, '$.items') > 0
          ORDER BY invoices.id LIMIT 200), json_each(request_data, '$.items')
    ORDER BY invoice_id, line`
};
/**
 * Ordinary tables come first, in the order in which they are written above, then the inner ones. A
 * name may stand in just one of the two records: in both, it would be listed twice, and writeTable
 * would take the inner query each time. Names from this list are the ones that writeTable can
 * read, as any other would put the word "undefined" where a query belongs.
 */
export const tableNames = [...Object.keys(tables), ...Object.keys(innerTables)];

/** A table as text for spreadsheets, in pieces that never hold all of it. */
export function* writeTable(db: Database, companyId: string, name: string) {
  // Set from the first piece and kept for the later ones, so that every line has the same cells in
  // the same order as the head.
  let columns: CsvColumn<Row>[] | undefined;
  // The query becomes a subquery because it has a WHERE of its own, and so that id means the
  // column it returns: for share-contacts that is 'contact-' with the number or key behind it, not
  // the bare id of the table. An inner query can't be wrapped in this way, since a limit on its
  // rows could cut an invoice in two. It limits the invoices instead, and gives all lines of up to
  // 200 of them at once, however many those are.
  const sql = innerTables[name] ?? `SELECT * FROM (${tables[name]}) WHERE id > :after ORDER BY id LIMIT 500`;
  // Every text that isn't empty sorts after this one, so the first piece starts at the beginning.
  // SQLite ranks numbers below text, so a table whose ids were numbers would find nothing here and
  // come out empty; a prefix, as in 'group-' || id, makes text of them.
  let after = '';
  for (;;) {
    // Going on from an id rather than an offset keeps the place when rows change between two
    // pieces: a deleted row doesn't shift the ones behind it, and none is read twice. A row added
    // meanwhile is taken along if its id lies further on.
    const rows = db.all<Row>(sql, { companyId, after });
    if (!columns) {
      // The labels are the names that the query gives its columns, so an alias there is what the
      // reader sees as the heading. Without any row there is nothing to take names from, and the
      // head consists of id alone.
      columns = Object.keys(rows[0] ?? { id: '' }).map((label) => ({ label, value: (row) => row[label] }));
      yield csvHead(columns);
    }
    // The end is an empty piece, not a short one: 700 rows take three queries, with 500, 200 and 0
    // rows. For inner tables the number of rows says nothing about the limit. An inner query must
    // therefore pass over records with nothing in them, as invoice-lines does by the length of its
    // array; otherwise 200 invoices without lines would end the table early.
    if (rows.length === 0) return;
    yield csvLines(rows, columns);
    // This holds the greatest id of the piece because both kinds of query sort by it first. In an
    // inner table several rows bear that id, but they have all been read by now, so going past it
    // skips none.
    after = rows.at(-1)!.id;
  }
}
