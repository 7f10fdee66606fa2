import { v7 as newId } from 'uuid';
import type { DelovodnikForm } from '#contract/registry-book.ts';
import { foldText } from '#domain/search-text.ts';
import type { Database } from '../../core/database.ts';
import { dayOf } from '../../core/days.ts';
import { during } from '../../core/events.ts';
import type { InvoiceRow } from '../../invoices/store.ts';

type Entry = Partial<Omit<DelovodnikForm, 'drive_node_id'>> & { sadrzaj: string };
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
  const at = { companyId, year };
  db.run(
    `INSERT INTO registry_years VALUES (:companyId, :year, 1)
     ON CONFLICT DO UPDATE SET last_number = last_number + 1`,
    at
  );
  const { last_number: number } = db.one<{ last_number: number }>(
    'SELECT last_number FROM registry_years WHERE company_id = :companyId AND year = :year',
    at
  )!;
  const id = newId();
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

const isKnown = (db: Database, link: 'document_id' | 'invoice_id' | 'receipt_id', id: string) =>
  db.one(`SELECT 1 FROM registry_entries WHERE ${link} = :id`, { id }) !== undefined;

/** The register is Serbian in every language. */
const invoiceNames: Record<InvoiceRow['type'], string> = {
  '380': 'Faktura',
  '386': 'Avansni račun',
  '381': 'Knjižno odobrenje',
  '383': 'Knjižno zaduženje',
  p380: 'Predračun'
};

function registerInvoice(db: Database, id: string, day?: string) {
  if (isKnown(db, 'invoice_id', id)) return;
  const invoice = db.one<InvoiceRow & { own_name: string; own_pib: string }>(
    `SELECT invoices.*, companies.name AS own_name, companies.pib AS own_pib
     FROM invoices JOIN companies ON companies.id = company_id WHERE invoices.id = :id`,
    { id }
  )!;
  const own = { name: invoice.own_name, pib: invoice.own_pib };
  const other = { name: invoice.client_firm_name, pib: invoice.client_pib };
  const [from, to] = invoice.sales_type === 'sales' ? [own, other] : [other, own];
  const received = day ?? dayOf(invoice.created_at);
  register(db, invoice.company_id, yearOf(received), {
    datum_prijema: received,
    sadrzaj: `${invoiceNames[invoice.type]} ${invoice.invoice_number}`.trim(),
    posiljalac_naziv: from.name,
    posiljalac_pib: from.pib,
    primalac_naziv: to.name,
    primalac_pib: to.pib,
    invoice_id: id,
    is_sef_fiscal: invoice.e_invoice_status !== ''
  });
}

function registerReceipt(db: Database, id: string, day?: string) {
  if (isKnown(db, 'receipt_id', id)) return;
  const receipt = db.one<
    Record<
      'company_id' | 'pfr_number' | 'vendor_name' | 'vendor_tin' | 'created_at' | 'own_name' | 'own_pib',
      string
    >
  >(
    `SELECT company_id, pfr_number, vendor_name, vendor_tin, fiscal_receipts.created_at, companies.name AS own_name,
       companies.pib AS own_pib
     FROM fiscal_receipts JOIN companies ON companies.id = company_id WHERE fiscal_receipts.id = :id`,
    { id }
  )!;
  const received = day ?? dayOf(receipt.created_at);
  register(db, receipt.company_id, yearOf(received), {
    datum_prijema: received,
    sadrzaj: `Fiskalni račun ${receipt.pfr_number}`,
    posiljalac_naziv: receipt.vendor_name,
    posiljalac_pib: receipt.vendor_tin,
    primalac_naziv: receipt.own_name,
    primalac_pib: receipt.own_pib,
    receipt_id: id,
    is_sef_fiscal: true
  });
}

function registerDocument(db: Database, id: string, day?: string) {
  if (isKnown(db, 'document_id', id)) return;
  const document = db.one<Record<'company_id' | 'name' | 'original_name' | 'code' | 'created_at', string>>(
    `SELECT company_id, documents.name, original_name, coalesce(types.klasifikaciona_oznaka, '') AS code, created_at
     FROM archive_documents documents LEFT JOIN document_subgroups types ON types.id = type_id
     WHERE documents.id = :id`,
    { id }
  )!;
  const received = day ?? dayOf(document.created_at);
  register(db, document.company_id, yearOf(received), {
    datum_prijema: received,
    klasifikaciona_oznaka: document.code,
    sadrzaj: document.name,
    document_id: id,
    document_file_type: extensionOf(document.original_name)
  });
}

const yearOf = (day: string) => Number(day.slice(0, 4));
export const extensionOf = (name: string) => /\.([^./\s]+)$/.exec(name)?.[1]?.toLowerCase() ?? '';

// A draft may be older than the day on which it becomes an invoice.
during('invoice.issued', (db, { invoiceId }) =>
  registerInvoice(db, invoiceId, dayOf(new Date().toISOString()))
);
during('invoice.received', (db, { invoiceId }) => registerInvoice(db, invoiceId));
during('invoice.fetched', (db, { invoiceId }) => registerInvoice(db, invoiceId));
during('invoice.caught-up', (db, { invoiceId }) => registerInvoice(db, invoiceId));
during('fiscal-receipt.kept', (db, { receiptId }) => registerReceipt(db, receiptId));
during('document.archived', (db, { documentId }) => registerDocument(db, documentId));

/** What companies had before they had a registry book, in the order in which it came. */
export function registerExisting(db: Database, until = '9999') {
  const found = db.all<{ kind: keyof typeof sources; id: string; day: string }>(
    `SELECT 'invoice' AS kind, id, CASE sales_type WHEN 'sales' THEN invoice_date ELSE substr(created_at, 1, 10) END AS day
     FROM invoices WHERE status <> 'draft'
     UNION ALL SELECT 'receipt', id, issued_on FROM fiscal_receipts
     UNION ALL SELECT 'document', id, date FROM archive_documents WHERE status = 'archived'
     ORDER BY day, id`
  );
  for (const { kind, id, day } of found) if (day <= until) sources[kind](db, id, day);
}

const sources = { invoice: registerInvoice, receipt: registerReceipt, document: registerDocument };
