import { text } from 'node:stream/consumers';
import type { Answer } from '#contract/endpoint.ts';
import type { importInvoices } from '#contract/invoices.ts';
import type { CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import type { CallContext, Upload } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import { inThreads } from '../core/workers.ts';
import { prepareInvoice } from './prepare.ts';
import type * as reading from './read-xml.ts';
import type { EInvoice } from './read-xml.ts';
import { attachFile } from './store.ts';
import { takeOver } from './take-over.ts';

type Result = Answer<typeof importInvoices>;
type Refused = Result['refused'][number];
export type InvoiceFile = {
  name: string;
  invoice?: EInvoice;
  attachments: { name: string; type: string; size: number; hash: string }[];
};

const largestFile = 20_000_000;
const { readInvoiceXml } = inThreads<typeof reading>(new URL('./read-xml.ts', import.meta.url));

export async function readUploadedInvoice(
  { service: { files }, storeFile }: Pick<CallContext, 'service' | 'storeFile'>,
  { name, hash, size }: Upload
): Promise<InvoiceFile> {
  const invoice =
    size > largestFile
      ? undefined
      : await readInvoiceXml(() => text(files.read(hash))).catch((error: unknown) => {
          console.error(`[invoices] ${name} can't be read:`, error);
          return undefined;
        });
  const attachments: InvoiceFile['attachments'] = [];
  for (const { content, ...facts } of invoice?.attachments ?? []) {
    attachments.push({ ...facts, ...(await storeFile(content)) });
  }
  return { name, invoice, attachments };
}

/** Nothing for an invoice with impossible prices or days. */
function prepare(company: CompanyAccess, { invoice, items }: EInvoice) {
  try {
    return prepareInvoice(company, invoice, items);
  } catch (error) {
    if (error instanceof Refusal) return;
    throw error;
  }
}

/** Takes over invoices that the company has written elsewhere. Each file is taken or refused by itself. */
export function importFiles(db: Database, company: CompanyAccess, read: InvoiceFile[], at: string): Result {
  const isThere = (number: string) =>
    db.one(
      `SELECT 1 FROM invoices WHERE company_id = :companyId AND sales_type = 'sales' AND invoice_number = :number`,
      { companyId: company.id, number }
    ) !== undefined;

  const result: Result = { imported: [], refused: [] };
  const refuse = (name: string, code: Refused['code']) => result.refused.push({ name, code });
  for (const { name, invoice, attachments } of read) {
    const number = invoice?.invoice.invoice_number ?? '';
    if (!invoice) refuse(name, 'NOT_AN_INVOICE');
    else if (invoice.seller.pib !== company.pib) refuse(name, 'OTHER_COMPANY');
    else if (isThere(number)) refuse(name, 'ALREADY_THERE');
    else {
      const written = prepare(company, invoice);
      if (!written) {
        refuse(name, 'INVOICE_INVALID');
        continue;
      }
      const id = takeOver(db, company.id, { ...invoice, ...written }, at);
      for (const attachment of attachments) attachFile(db, { id, company_id: company.id }, attachment);
      result.imported.push({ id, invoice_number: number });
    }
  }
  return result;
}
