import type { Answer } from '#contract/endpoint.ts';
import type { importInvoices } from '#contract/invoices.ts';
import { isContradictory } from '#domain/invoice-lines.ts';
import { invoiceTypes } from '#domain/invoice-types.ts';
import { isPayable } from '#domain/money.ts';
import type { CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import type { CallContext, Upload } from '../core/handle.ts';
import { readXmlFile } from './documents.ts';
import type { ForeignInvoice } from './read-xml.ts';
import { linkNotes, takePrepaid } from './relations.ts';
import { amountsOfStated, attachFile, findInvoice, type InvoiceRow } from './store.ts';
import { takeOver } from './take-over.ts';

type Result = Answer<typeof importInvoices>;
type Refused = Result['refused'][number];
export type InvoiceFile = {
  name: string;
  hash: string;
  size: number;
  read?: ForeignInvoice;
  attachments: { name: string; type: string; size: number; hash: string }[];
};

const largestFile = 20_000_000;

export async function readUploadedInvoice(
  { service, storeFile }: Pick<CallContext, 'service' | 'storeFile'>,
  { name, hash, size }: Upload
): Promise<InvoiceFile> {
  const read = size > largestFile ? undefined : await readXmlFile(service, hash);
  const attachments: InvoiceFile['attachments'] = [];
  for (const { content, ...facts } of read?.attachments ?? []) {
    attachments.push({ ...facts, ...(await storeFile(content)) });
  }
  return { name, hash, size, read, attachments };
}

/** Takes over invoices that the company has written elsewhere. Each file is taken or refused by itself. */
export function importFiles(db: Database, company: CompanyAccess, files: InvoiceFile[], at: string): Result {
  const result: Result = { imported: [], refused: [] };
  const buyers = new Map<string, InvoiceRow>();
  for (const { name, hash, size, read, attachments } of files) {
    const code = findFault(db, company, read);
    if (code || !read?.stated) {
      result.refused.push({ name, code: code ?? 'INVOICE_INVALID', kind: read?.kindCode ?? '' });
      continue;
    }
    const id = takeOver(
      db,
      company.id,
      { ...read, ...amountsOfStated(read.stated, read.invoice.applied_advances) },
      at
    );
    const row = findInvoice(db, company.id, id);
    const source = { name, type: 'application/xml', hash, size, is_source: 1 } as const;
    for (const file of [source, ...attachments]) attachFile(db, row, file);
    buyers.set(`${row.client_pib} ${row.client_sort_name}`, row);
    result.imported.push({ id, invoice_number: row.invoice_number });
  }
  linkNotes(db, company.id, at, result.imported);
  for (const buyer of buyers.values()) takePrepaid(db, company.id, at, buyer);
  return result;
}

const findIssued = (db: Database, { id }: CompanyAccess, { invoice_number: number = '' }) =>
  db.one(
    `SELECT 1 FROM invoices
     WHERE company_id = :id AND sales_type = 'sales' AND invoice_number = :number AND :number <> ''`,
    { id, number }
  );

function findFault(db: Database, company: CompanyAccess, read?: ForeignInvoice): Refused['code'] | undefined {
  if (!read?.kindCode) return 'NOT_AN_INVOICE';
  const { kindCode, invoice, items, stated, seller } = read;
  if (!(invoiceTypes as readonly string[]).includes(kindCode)) return 'KIND_UNKNOWN';
  if (seller.pib !== company.pib) return 'OTHER_COMPANY';
  if (findIssued(db, company, invoice)) return 'ALREADY_THERE';
  const isSound =
    invoice.invoice_number &&
    invoice.invoice_date &&
    /^[A-Z]{3}$/.test(invoice.currency) &&
    stated &&
    [stated.total, stated.total_to_pay, stated.prepaid, stated.payable].every(isPayable) &&
    items.every(({ total_with_pdv: total }) => isPayable(total));
  if (!isSound) return 'INVOICE_INVALID';
  if (isContradictory(stated, invoice.currency)) return 'SUM_CONTRADICTORY';
}
