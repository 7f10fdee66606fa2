import type { InvoiceDocument } from '#contract/invoices.ts';
import { decodeText } from '#documents/reading/plain-text.ts';
import { isProforma } from '#domain/invoice-types.ts';
import type { CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';
import { inThreads } from '../core/workers.ts';
import { readCertificates, sealXml } from '../exchange/seal.ts';
import { countStorage } from '../workspace/storage.ts';
import type * as reading from './read-xml.ts';
import { readHistory } from './records.ts';
import { sellerOf } from './seller.ts';
import { findSource, readContents, type InvoiceRow } from './store.ts';
import { writeInvoiceXml } from './write-xml.ts';

const { readInvoiceXml } = inThreads<typeof reading>(new URL('./read-xml.ts', import.meta.url));

/** What a stored e-invoice says; nothing for what is none, or can't be read. */
export const readXmlFile = ({ files }: Service, hash: string) =>
  readInvoiceXml(() => files.bytes(hash)).catch((error: unknown) => {
    console.error(`[invoices] ${hash} can't be read:`, error);
    return undefined;
  });

/** The e-invoice as it came; else sealed where the exchange holds it, or as it would be sent. */
export async function xmlOf({ db, files }: Service, { region }: CompanyAccess, row: InvoiceRow) {
  // Elsewhere it would become a real invoice.
  if (isProforma(row.type)) throw new Refusal(409, 'NO_E_INVOICE', 'A proforma is no e-invoice');
  const source = findSource(db, row.id);
  if (source?.type === 'application/xml') return files.bytes(source.hash);
  const data = readContents(db, row.id);
  const seller = sellerOf(db, row, data.invoice);
  const xml = writeInvoiceXml(data, seller, region === 'rs' && !row.is_foreign);
  return Buffer.from(row.e_invoice_id === null ? xml : await sealXml(db, xml));
}

export async function readDocumentOf(
  service: Service,
  company: CompanyAccess,
  row: InvoiceRow
): Promise<InvoiceDocument> {
  const { db } = service;
  const xml = isProforma(row.type) ? '' : decodeText(await xmlOf(service, company, row));
  return {
    xml,
    certificates: readCertificates(xml),
    attachments: readAttachments(db, row.id),
    log: readHistory(db, row.id)
  };
}

/** What the invoice came as is the document itself, or its XML. */
const readAttachments = (db: Database, id: string): InvoiceDocument['attachments'] =>
  db
    .all<Omit<InvoiceDocument['attachments'][number], 'is_signed_copy'> & { signed_version: number | null }>(
      `SELECT id, name, type, size, signed_version FROM invoice_attachments
       WHERE invoice_id = :id AND NOT (is_source AND type IN ('application/xml', 'application/pdf')) ORDER BY name`,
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
