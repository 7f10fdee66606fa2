/*
 * Gives out the numbers of the registry book and turns invoices, fiscal receipts and archived
 * documents into entries. For each of these three kinds a Source says which column links to the
 * record, how to select it and how to read it as an entry. Events lead to registerOne, which
 * enters a single record through register; registerExisting gathers all that isn't in the book yet
 * and numbers it by day. Both ways end in enter and must leave the last number in registry_years,
 * from which the next one is counted.
 */
import { v7 as newId } from 'uuid';
import type { DelovodnikForm } from '#contract/registry-book.ts';
import { foldText } from '#domain/search-text.ts';
import type { Database } from '../../core/database.ts';
import { dayOf } from '../../core/days.ts';
import { during } from '../../core/events.ts';
import type { InvoiceRow } from '../../invoices/store.ts';

/**
 * Only the subject is required; what is left out gets the default of its column.
 */
type Entry = Partial<Omit<DelovodnikForm, 'drive_node_id'>> & { sadrzaj: string };
/**
 * What an entry was made from. The names are those of the columns, since enter spreads them into
 * the insert.
 */
type Link = {
  document_id?: string | null;
  invoice_id?: string | null;
  receipt_id?: string | null;
  drive_node_id?: number | null;
  document_file_type?: string;
  is_sef_fiscal?: boolean;
};

/** Enters something into the book of a year, under the next number: one that was given is never given again. */
export function register(db: Database, companyId: string, year: number, entry: Entry & Link) {
  // The first entry of a year finds no last number and gets 0 + 1 = 1. Counting from
  // registry_years and not from the entries is what keeps a deleted number from coming back.
  const number = lastNumber(db, companyId, year) + 1;
  noteNumber(db, companyId, year, number);
  return enter(db, companyId, year, number, entry);
}

const lastNumber = (db: Database, companyId: string, year: number) =>
  db.one<{ last_number: number }>(
    'SELECT last_number FROM registry_years WHERE company_id = :companyId AND year = :year',
    { companyId, year }
  )?.last_number ?? 0;

const noteNumber = (db: Database, companyId: string, year: number, number: number) =>
  db.run('INSERT OR REPLACE INTO registry_years VALUES (:companyId, :year, :number)', {
    companyId,
    year,
    number
  });

function enter(db: Database, companyId: string, year: number, number: number, entry: Entry & Link) {
  const id = newId();
  // datum_prijema has no default in the table, so the empty one stands before the spread, where
  // the entry can replace it.
  db.insert('registry_entries', {
    id,
    company_id: companyId,
    year,
    redni_broj: number,
    datum_prijema: '',
    ...entry,
    search_text: searchTextOf({ ...entry, year, redni_broj: number })
  });
  return id;
}

/**
 * "Poziv" with number 2 of 2019 gives the folded form of "Poziv 2/2019". Empty fields are dropped,
 * so they leave no double spaces. The text must be built again whenever one of these fields
 * changes.
 */
export const searchTextOf = (entry: Entry & { year: number; redni_broj: number }) =>
  foldText(
    [
      // First, since lists are also sorted by it.
      entry.sadrzaj,
      `${entry.redni_broj}/${entry.year}`,
      entry.posiljalac_naziv,
      entry.posiljalac_pib,
      entry.primalac_naziv,
      entry.primalac_pib,
      entry.klasifikaciona_oznaka,
      entry.izvrsilac,
      entry.napomena
    ]
      .filter(Boolean)
      .join(' ')
  );

/** The register is Serbian in every language. */
const invoiceNames: Record<InvoiceRow['type'], string> = {
  '380': 'Faktura',
  '386': 'Avansni račun',
  '381': 'Knjižno odobrenje',
  '383': 'Knjižno zaduženje',
  p380: 'Predračun'
};

/**
 * How one kind of record gets into the book. The rows are used as a subquery, so they must also
 * give the columns that registerExisting names in its conditions and days.
 */
type Source<Row> = {
  link: 'invoice_id' | 'receipt_id' | 'document_id';
  /** The records, each with its id, its company and when it came here. */
  rows: string;
  read: (row: Row) => Entry & Link;
};
type Company = { own_name: string; own_pib: string };
type Invoice = InvoiceRow & Company;
type Receipt = Company & { pfr_number: string; vendor_name: string; vendor_tin: string };
type Document = { name: string; original_name: string; code: string };

const invoices: Source<Invoice> = {
  link: 'invoice_id',
  rows: `SELECT invoices.*, companies.name AS own_name, companies.pib AS own_pib
         FROM invoices JOIN companies ON companies.id = company_id`,
  // On a sale the company is the sender, otherwise the other firm is. An invoice with any status
  // at the exchange counts as one that a company may hide.
  read(invoice) {
    const own = { name: invoice.own_name, pib: invoice.own_pib };
    const other = { name: invoice.client_firm_name, pib: invoice.client_pib };
    const [from, to] = invoice.sales_type === 'sales' ? [own, other] : [other, own];
    return {
      sadrzaj: `${invoiceNames[invoice.type]} ${invoice.invoice_number}`.trim(),
      posiljalac_naziv: from.name,
      posiljalac_pib: from.pib,
      primalac_naziv: to.name,
      primalac_pib: to.pib,
      is_sef_fiscal: invoice.e_invoice_status !== ''
    };
  }
};

const receipts: Source<Receipt> = {
  link: 'receipt_id',
  rows: `SELECT fiscal_receipts.id, company_id, pfr_number, vendor_name, vendor_tin, issued_on,
           fiscal_receipts.created_at, companies.name AS own_name, companies.pib AS own_pib
         FROM fiscal_receipts JOIN companies ON companies.id = company_id`,
  // The vendor is the sender of a receipt, and each receipt can be hidden.
  read: (receipt) => ({
    sadrzaj: `Fiskalni račun ${receipt.pfr_number}`,
    posiljalac_naziv: receipt.vendor_name,
    posiljalac_pib: receipt.vendor_tin,
    primalac_naziv: receipt.own_name,
    primalac_pib: receipt.own_pib,
    is_sef_fiscal: true
  })
};

/**
 * A LEFT JOIN, so that a document without a type is still found, with an empty code. date and
 * status are there for registerExisting; read doesn't use them.
 */
const documents: Source<Document> = {
  link: 'document_id',
  rows: `SELECT documents.id, company_id, documents.name, original_name, date, status, created_at,
           coalesce(types.klasifikaciona_oznaka, '') AS code
         FROM archive_documents documents LEFT JOIN document_subgroups types ON types.id = type_id`,
  read: (document) => ({
    klasifikaciona_oznaka: document.code,
    sadrzaj: document.name,
    document_file_type: extensionOf(document.original_name)
  })
};

function registerOne<Row>(db: Database, { link, rows, read }: Source<Row>, id: string, day?: string) {
  // Several events may name the same record, and a record that has its entry is left alone.
  // Without this a second event would run into the unique index on the link.
  if (db.one(`SELECT 1 FROM registry_entries WHERE ${link} = :id`, { id })) return;
  const row = db.one<Row & { company_id: string; created_at: string }>(
    `SELECT * FROM (${rows}) WHERE id = :id`,
    { id }
  )!;
  // Unless the caller gives a day, the one on which the record came here decides both the date and
  // the book.
  const received = day ?? dayOf(row.created_at);
  register(db, row.company_id, yearOf(received), { datum_prijema: received, ...read(row), [link]: id });
}

const yearOf = (day: string) => Number(day.slice(0, 4));
/**
 * "Odluka 7.TXT" gives "txt" and "arhiva.tar.gz" gives "gz". A name without a dot, or with a space
 * after the last one, gives an empty string.
 */
export const extensionOf = (name: string) => /\.([^./\s]+)$/.exec(name)?.[1]?.toLowerCase() ?? '';

// A draft may be older than the day on which it becomes an invoice.
during('invoice.issued', (db, { invoiceId }) =>
  registerOne(db, invoices, invoiceId, dayOf(new Date().toISOString()))
);
// These go by the day on which the invoice was recorded, not by the day of the event.
during('invoice.received', (db, { invoiceId }) => registerOne(db, invoices, invoiceId));
during('invoice.fetched', (db, { invoiceId }) => registerOne(db, invoices, invoiceId));
during('invoice.caught-up', (db, { invoiceId }) => registerOne(db, invoices, invoiceId));
during('fiscal-receipt.kept', (db, { receiptId }) => registerOne(db, receipts, receiptId));
during('document.archived', (db, { documentId }) => registerOne(db, documents, documentId));

/** What companies had before they had a registry book, in the order in which it came. */
export function registerExisting(db: Database, until = '9999') {
  type Found = { id: string; companyId: string; day: string; entry: Entry & Link };
  // The day and the condition are pieces of SQL written below. The subquery leaves out nulls
  // because NOT IN is never true against a list that contains one, and then nothing would be
  // found.
  const find = <Row>({ link, rows, read }: Source<Row>, day: string, condition: string): Found[] =>
    db
      .all<Row & { id: string; company_id: string; day: string }>(
        `SELECT *, ${day} AS day FROM (${rows}) WHERE ${condition} AND ${day} <= :until
           AND id NOT IN (SELECT ${link} FROM registry_entries WHERE ${link} IS NOT NULL)`,
        { until }
      )
      .map((row) => ({
        id: row.id,
        companyId: row.company_id,
        day: row.day,
        entry: { datum_prijema: row.day, ...read(row), [link]: row.id }
      }));
  // Sales go by their invoice date, other invoices by the day they were recorded, and drafts are
  // left out. Records of the same day are sorted by id, so the order doesn't depend on their kind.
  const found = [
    ...find(
      invoices,
      "CASE sales_type WHEN 'sales' THEN invoice_date ELSE substr(created_at, 1, 10) END",
      "status <> 'draft'"
    ),
    ...find(receipts, 'issued_on', 'true'),
    ...find(documents, 'date', "status = 'archived'")
  ].sort((a, b) => (a.day + a.id < b.day + b.id ? -1 : 1));

  // The last number of each company and year is read once and then counted on here: a book at 5
  // that gets three records ends at 8.
  const books = new Map<string, { companyId: string; year: number; last: number }>();
  for (const { companyId, day, entry } of found) {
    const [key, year] = [companyId + day.slice(0, 4), yearOf(day)];
    const book = books.get(key) ?? { companyId, year, last: lastNumber(db, companyId, year) };
    books.set(key, book);
    book.last += 1;
    enter(db, companyId, year, book.last, entry);
  }
  // Must happen before register is called again, which would otherwise repeat a number and break
  // the unique key. Books that got nothing aren't touched.
  for (const { companyId, year, last } of books.values()) noteNumber(db, companyId, year, last);
}
