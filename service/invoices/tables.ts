import type { InvoiceDraftData } from '#contract/invoices.ts';
import { defineStep, defineTables } from '../core/database.ts';
import { defineFileReference } from '../core/files.ts';

/** What an invoice is counted under, whatever its day and its other company. */
const group = 'type, status, e_invoice_status, currency, is_foreign, expense_category';
const partyName = 'company_id, sales_type, client_sort_name, client_firm_name, client_pib';
const keptBy = {
  invoice_days: `company_id, sales_type, ${group}, invoice_date`,
  invoice_parties: `${partyName}, ${group}`
};
const of = (row: 'old' | 'new', columns: string) => columns.replace(/\w+/g, `${row}.$&`);

const addTo = (table: keyof typeof keptBy) => `
  INSERT INTO ${table} (${keptBy[table]}, count, net, payable)
  VALUES (${of('new', keptBy[table])}, 1, new.total_amount, new.total_to_pay)
  ON CONFLICT DO UPDATE SET count = count + 1, net = net + excluded.net, payable = payable + excluded.payable;`;

const takeFrom = (table: keyof typeof keptBy) => `
  UPDATE ${table} SET count = count - 1, net = net - old.total_amount, payable = payable - old.total_to_pay
  WHERE (${keptBy[table]}) = (${of('old', keptBy[table])});
  DELETE FROM ${table} WHERE (${keptBy[table]}) = (${of('old', keptBy[table])}) AND count = 0;`;

const fill = (table: keyof typeof keptBy) => `
  INSERT INTO ${table} SELECT ${keptBy[table]}, COUNT(*), SUM(total_amount), SUM(total_to_pay)
  FROM invoices GROUP BY ${keptBy[table]};`;

/** Its number as searches compare it: the search text begins with it. */
const numberText = (row: string) =>
  `rtrim(substr(${row}.search_text, 1, length(${row}.search_text) - length(${row}.client_sort_name || ' ' || ${row}.client_pib)))`;

/** Lists show 25 rows and count all: the counts and sums are kept, and each order that a list can have is an index. */
const keptSums = `
  DROP INDEX invoices_by_group;
  DROP INDEX invoices_by_number;
  ALTER TABLE invoices DROP COLUMN paid_at;
  ALTER TABLE invoices ADD COLUMN last_step INTEGER;
  ALTER TABLE invoices ADD COLUMN changed_at TEXT NOT NULL DEFAULT '';
  UPDATE invoices SET last_step = (SELECT MAX(id) FROM invoice_events WHERE invoice_id = invoices.id);
  UPDATE invoices SET changed_at = coalesce((SELECT event_at FROM invoice_events WHERE id = last_step), '');

  CREATE INDEX invoices_by_group ON invoices (company_id, sales_type, ${group}, invoice_date, id);
  CREATE INDEX invoices_by_party ON invoices (company_id, sales_type, client_firm_name, client_pib, invoice_date);
  CREATE INDEX invoices_by_change ON invoices (company_id, changed_at, last_step);
  CREATE INDEX invoices_by_number ON invoices (company_id, sales_type, invoice_number, invoice_date, id);
  CREATE INDEX invoices_by_due_date ON invoices (company_id, sales_type, invoice_due_date, invoice_date, id);
  CREATE INDEX invoices_by_sort_name ON invoices (company_id, sales_type, client_sort_name, invoice_date, id);
  CREATE INDEX invoices_by_pib ON invoices (company_id, sales_type, client_pib, invoice_date, id);
  CREATE INDEX invoices_by_category ON invoices (company_id, sales_type, expense_category, invoice_date, id);
  CREATE INDEX invoices_by_amount ON invoices (company_id, sales_type, total_to_pay, invoice_date, id);
  CREATE INDEX invoices_by_currency ON invoices (company_id, sales_type, currency, invoice_date, id);
  CREATE INDEX invoices_by_type ON invoices (company_id, sales_type, type, invoice_date, id);
  CREATE INDEX invoices_by_creation ON invoices (company_id, sales_type, created_at, invoice_date, id);
  CREATE INDEX invoices_by_status ON invoices (
    company_id, sales_type, iif(e_invoice_status = '', status, e_invoice_status), invoice_date, id
  );
  CREATE INDEX advances_of_company ON invoices (
    company_id, sales_type, invoice_date, id, status, e_invoice_status, currency, search_text
  ) WHERE type = '386';
  CREATE INDEX invoices_underway ON invoices (company_id, sales_type)
    WHERE e_invoice_status IN ('New', 'Sending');

  CREATE TABLE invoice_days (
    company_id TEXT NOT NULL, sales_type TEXT NOT NULL, type TEXT NOT NULL, status TEXT NOT NULL,
    e_invoice_status TEXT NOT NULL, currency TEXT NOT NULL, is_foreign INTEGER NOT NULL,
    expense_category TEXT NOT NULL, invoice_date TEXT NOT NULL,
    count INTEGER NOT NULL, net INTEGER NOT NULL, payable INTEGER NOT NULL,
    PRIMARY KEY (${keptBy.invoice_days})
  ) WITHOUT ROWID;
  CREATE TABLE invoice_parties (
    company_id TEXT NOT NULL, sales_type TEXT NOT NULL, client_sort_name TEXT NOT NULL,
    client_firm_name TEXT NOT NULL, client_pib TEXT NOT NULL, type TEXT NOT NULL, status TEXT NOT NULL,
    e_invoice_status TEXT NOT NULL, currency TEXT NOT NULL, is_foreign INTEGER NOT NULL,
    expense_category TEXT NOT NULL,
    count INTEGER NOT NULL, net INTEGER NOT NULL, payable INTEGER NOT NULL,
    PRIMARY KEY (${keptBy.invoice_parties})
  ) WITHOUT ROWID;
  -- Those companies once each, with what a search finds them by.
  CREATE TABLE invoice_names (
    company_id TEXT NOT NULL, sales_type TEXT NOT NULL, client_sort_name TEXT NOT NULL,
    client_firm_name TEXT NOT NULL, client_pib TEXT NOT NULL, text TEXT NOT NULL,
    PRIMARY KEY (${partyName})
  ) WITHOUT ROWID;
  CREATE TRIGGER invoice_party_added AFTER INSERT ON invoice_parties BEGIN
    INSERT INTO invoice_names VALUES (${of('new', partyName)}, new.client_sort_name || ' ' || lower(new.client_pib))
    ON CONFLICT DO NOTHING;
  END;
  CREATE TRIGGER invoice_party_deleted AFTER DELETE ON invoice_parties
  WHEN NOT EXISTS (SELECT 1 FROM invoice_parties WHERE (${partyName}) = (${of('old', partyName)})) BEGIN
    DELETE FROM invoice_names WHERE (${partyName}) = (${of('old', partyName)});
  END;
  CREATE VIRTUAL TABLE invoice_numbers USING fts5 (
    number, content = '', contentless_delete = 1, tokenize = 'trigram'
  );
  ${fill('invoice_days')}
  ${fill('invoice_parties')}
  INSERT INTO invoice_numbers (rowid, number) SELECT rowid, ${numberText('invoices')} FROM invoices;

  CREATE TRIGGER invoice_added AFTER INSERT ON invoices BEGIN
    ${addTo('invoice_days')} ${addTo('invoice_parties')}
    INSERT INTO invoice_numbers (rowid, number) VALUES (new.rowid, ${numberText('new')});
  END;
  CREATE TRIGGER invoice_deleted AFTER DELETE ON invoices BEGIN
    ${takeFrom('invoice_days')} ${takeFrom('invoice_parties')}
    DELETE FROM invoice_numbers WHERE rowid = old.rowid;
  END;
  CREATE TRIGGER invoice_changed AFTER UPDATE OF ${keptBy.invoice_parties}, invoice_date, total_amount, total_to_pay
  ON invoices BEGIN
    ${takeFrom('invoice_days')} ${takeFrom('invoice_parties')} ${addTo('invoice_days')} ${addTo('invoice_parties')}
  END;
  CREATE TRIGGER invoice_renumbered AFTER UPDATE OF search_text ON invoices
  WHEN old.search_text <> new.search_text BEGIN
    DELETE FROM invoice_numbers WHERE rowid = old.rowid;
    INSERT INTO invoice_numbers (rowid, number) VALUES (new.rowid, ${numberText('new')});
  END;
  ALTER TABLE invoice_attachments ADD COLUMN company_id TEXT;
  UPDATE invoice_attachments SET company_id = (SELECT company_id FROM invoices WHERE id = invoice_id);
  CREATE INDEX invoice_attachments_by_company ON invoice_attachments (company_id, size);
  CREATE TRIGGER invoice_stepped AFTER INSERT ON invoice_events BEGIN
    UPDATE invoices SET last_step = new.id, changed_at = new.event_at WHERE id = new.invoice_id;
  END;`;

/** Amounts are whole cents: sums and comparisons stay exact. */
defineTables('invoices', [
  `CREATE TABLE invoices (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     sales_type TEXT NOT NULL CHECK (sales_type IN ('sales', 'purchase')), type TEXT NOT NULL,
     is_foreign INTEGER NOT NULL, status TEXT NOT NULL,
     e_invoice_id INTEGER, e_invoice_status TEXT NOT NULL DEFAULT '',
     invoice_number TEXT NOT NULL DEFAULT '', invoice_date TEXT NOT NULL, promet_date TEXT NOT NULL DEFAULT '',
     invoice_due_date TEXT NOT NULL DEFAULT '',
     client_firm_name TEXT NOT NULL, client_sort_name TEXT NOT NULL, client_pib TEXT NOT NULL DEFAULT '', client_mb TEXT NOT NULL DEFAULT '',
     client_jmbg TEXT NOT NULL DEFAULT '', client_country TEXT NOT NULL DEFAULT '',
     total_amount INTEGER NOT NULL, total_to_pay INTEGER NOT NULL, currency TEXT NOT NULL, paid_at TEXT,
     storno_number TEXT NOT NULL DEFAULT '', expense_category TEXT NOT NULL DEFAULT '',
     created_by TEXT NOT NULL DEFAULT '', created_at TEXT NOT NULL, search_text TEXT NOT NULL,
     version INTEGER NOT NULL DEFAULT 1
   );
   -- Searches read these two instead of the rows: one for the counts over all, one for everything with conditions.
   CREATE INDEX invoices_by_group ON invoices (
     company_id, sales_type, type, status, e_invoice_status, client_firm_name, client_pib, currency, is_foreign,
     total_amount, total_to_pay
   );
   CREATE INDEX invoices_by_date ON invoices (
     company_id, sales_type, invoice_date, id, is_foreign, type, status, e_invoice_status, client_firm_name,
     client_pib, currency, total_amount, total_to_pay, expense_category, client_sort_name, search_text
   );
   CREATE INDEX invoices_by_number ON invoices (company_id, invoice_number);
   CREATE INDEX invoices_by_storno ON invoices (company_id, storno_number) WHERE storno_number <> '';
   CREATE INDEX invoices_by_payer ON invoices (company_id, client_pib) WHERE type = '386';
   CREATE UNIQUE INDEX invoices_by_exchange ON invoices (e_invoice_id, company_id, sales_type)
     WHERE e_invoice_id IS NOT NULL;

   -- Apart from the rows that lists read: it is many times their size.
   CREATE TABLE invoice_contents (
     invoice_id TEXT PRIMARY KEY REFERENCES invoices (id) ON DELETE CASCADE, request_data TEXT NOT NULL
   );

   CREATE TABLE invoice_events (
     id INTEGER PRIMARY KEY, invoice_id TEXT NOT NULL REFERENCES invoices (id) ON DELETE CASCADE,
     previous_status TEXT NOT NULL, new_status TEXT NOT NULL, event_at TEXT NOT NULL, created_at TEXT NOT NULL,
     user_name TEXT NOT NULL DEFAULT '', reason TEXT NOT NULL DEFAULT ''
   );
   CREATE INDEX invoice_events_by_invoice ON invoice_events (invoice_id);

   -- "invoice_id" is the document that makes the relation: it uses the advance, or corrects the other.
   CREATE TABLE invoice_links (
     id INTEGER PRIMARY KEY, invoice_id TEXT NOT NULL REFERENCES invoices (id) ON DELETE CASCADE,
     link_type TEXT NOT NULL CHECK (link_type IN ('advance_applied', 'corrects', 'despatch_advice')),
     target_kind TEXT NOT NULL, target_id TEXT NOT NULL, target_number TEXT NOT NULL DEFAULT '',
     amount INTEGER, created_at TEXT NOT NULL, released_at TEXT
   );
   CREATE INDEX invoice_links_by_invoice ON invoice_links (invoice_id);
   CREATE INDEX invoice_links_by_target ON invoice_links (target_id);

   CREATE TABLE advances (
     invoice_id TEXT PRIMARY KEY REFERENCES invoices (id) ON DELETE CASCADE,
     tax_category TEXT NOT NULL, tax TEXT NOT NULL, amount INTEGER NOT NULL, used INTEGER NOT NULL DEFAULT 0,
     CHECK (used BETWEEN 0 AND amount)
   );

   CREATE TABLE invoice_attachments (
     id TEXT PRIMARY KEY, invoice_id TEXT NOT NULL REFERENCES invoices (id) ON DELETE CASCADE,
     name TEXT NOT NULL, type TEXT NOT NULL, size INTEGER NOT NULL, hash TEXT NOT NULL
   );
   CREATE INDEX invoice_attachments_by_invoice ON invoice_attachments (invoice_id);

   CREATE TABLE invoice_templates (
     id TEXT PRIMARY KEY, company_id TEXT NOT NULL REFERENCES companies (id) ON DELETE CASCADE,
     name TEXT NOT NULL, request_data TEXT NOT NULL
   );
   CREATE INDEX invoice_templates_by_company ON invoice_templates (company_id, name);`,
  // Of a signed copy: the version of the invoice that was signed.
  `ALTER TABLE invoice_attachments ADD COLUMN signed_version INTEGER;`,
  // The home counts late invoices and those of the month without reading the rows.
  `DROP INDEX invoices_by_group;
   CREATE INDEX invoices_by_group ON invoices (
     company_id, sales_type, type, status, e_invoice_status, client_firm_name, client_pib, currency, is_foreign,
     total_amount, total_to_pay, invoice_date, invoice_due_date, paid_at
   );`,
  `CREATE INDEX invoice_attachments_by_hash ON invoice_attachments (hash);`,
  keptSums,
  // What a synchronisation has brought into the books.
  `CREATE TABLE synced_invoices (
     job_id TEXT NOT NULL, invoice_id TEXT NOT NULL REFERENCES invoices (id) ON DELETE CASCADE,
     PRIMARY KEY (job_id, invoice_id)
   ) WITHOUT ROWID;
   CREATE INDEX synced_invoices_by_invoice ON synced_invoices (invoice_id);`
]);

/** What the card of a template shows. */
export const previewOf = ({ invoice, items }: InvoiceDraftData) => ({
  is_foreign: invoice.is_foreign === true,
  client_firm_name: invoice.client_firm_name,
  items: items.slice(0, 3).map(({ name, quantity }) => ({ name, quantity })),
  item_count: items.length
});

defineStep('2027-01-02 invoices: templates know their first lines', (db) => {
  // The long text comes last: whoever reads the columns before it doesn't pass it.
  db.run("ALTER TABLE invoice_templates ADD COLUMN preview TEXT NOT NULL DEFAULT ''");
  db.run("ALTER TABLE invoice_templates ADD COLUMN last_data TEXT NOT NULL DEFAULT ''");
  for (const { id } of db.all<{ id: string }>('SELECT id FROM invoice_templates')) {
    const { data } = db.one<{ data: string }>(
      'SELECT request_data AS data FROM invoice_templates WHERE id = :id',
      { id }
    )!;
    const preview = JSON.stringify(previewOf(JSON.parse(data) as InvoiceDraftData));
    db.update('invoice_templates', id, { preview, last_data: data });
  }
  db.run('ALTER TABLE invoice_templates DROP COLUMN request_data');
  db.run('ALTER TABLE invoice_templates RENAME COLUMN last_data TO request_data');
});

defineStep('2027-01-07 invoices: the document that an invoice came as', (db) =>
  db.run(`
    ALTER TABLE invoice_attachments ADD COLUMN is_source INTEGER NOT NULL DEFAULT 0;
    UPDATE invoice_attachments SET is_source = 1, type = iif(name LIKE '%.xml', 'application/xml', type)
    WHERE signed_version IS NULL
      AND invoice_id IN (SELECT id FROM invoices WHERE sales_type = 'purchase' AND e_invoice_id IS NULL)`)
);

defineStep(
  '2027-01-12 invoices: what was paid before',
  `ALTER TABLE invoices ADD COLUMN prepaid INTEGER NOT NULL DEFAULT 0;
   UPDATE invoices SET prepaid = round(sum * 100) FROM (
     SELECT invoice_id, coalesce(
       request_data ->> '$.stated.prepaid',
       (SELECT sum(value ->> 'total') FROM json_each(request_data, '$.invoice.applied_advances'))
     ) AS sum FROM invoice_contents
   ) WHERE invoice_id = id AND sum <> 0;
   CREATE INDEX invoices_by_prepaid ON invoices (company_id) WHERE prepaid <> 0`
);

defineFileReference('invoice_attachments', 'hash');
