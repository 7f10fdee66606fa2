import type { InvoiceDocument } from '#contract/invoices.ts';
import type { CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { readCertificates, sealXml } from '../exchange/seal.ts';
import { countStorage } from '../workspace/storage.ts';
import { readHistory } from './records.ts';
import { sellerOf } from './seller.ts';
import { findInvoice, readContents, type InvoiceRow } from './store.ts';
import { writeInvoiceXml } from './write-xml.ts';

/** The e-invoice: sealed where the exchange holds it, else as it would be sent. */
export async function xmlOf(db: Database, { region }: CompanyAccess, row: InvoiceRow) {
  const data = readContents(db, row.id);
  const seller = sellerOf(db, row, data.invoice);
  const xml = writeInvoiceXml(data, seller, region === 'rs' && !row.is_foreign);
  return row.e_invoice_id === null ? xml : sealXml(db, xml);
}

export async function readDocumentOf(
  db: Database,
  company: CompanyAccess,
  id: string
): Promise<InvoiceDocument> {
  const xml = await xmlOf(db, company, findInvoice(db, company.id, id));
  return {
    xml,
    certificates: readCertificates(xml),
    attachments: readAttachments(db, id),
    log: readHistory(db, id)
  };
}

const readAttachments = (db: Database, id: string): InvoiceDocument['attachments'] =>
  db
    .all<Omit<InvoiceDocument['attachments'][number], 'is_signed_copy'> & { signed_version: number | null }>(
      'SELECT id, name, type, size, signed_version FROM invoice_attachments WHERE invoice_id = :id ORDER BY name',
      { id }
    )
    .map(({ signed_version: signed, ...file }) => ({ ...file, is_signed_copy: signed !== null }));

export const fileNameOf = ({ invoice_number: number }: InvoiceRow, ending: string) =>
  `${(number || 'draft').replace(/[\\/:*?"<>|]/g, '-')}.${ending}`;

countStorage(
  (db, companyId) =>
    db.one<{ bytes: number }>(
      'SELECT coalesce(SUM(size), 0) AS bytes FROM invoice_attachments WHERE company_id = :companyId',
      { companyId }
    )!.bytes
);
