import type { Answer } from '#contract/endpoint.ts';
import type { importInvoices } from '#contract/invoices.ts';
import { isContradictory } from '#domain/invoice-lines.ts';
import { invoiceTypes, takesAdvances } from '#domain/invoice-types.ts';
import { isPayable } from '#domain/money.ts';
import type { CompanyAccess } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import type { CallContext, Upload } from '../core/handle.ts';
import { applyAdvance, describeDeduction, findHeld, returnAdvances } from './advances.ts';
import { readXmlFile } from './documents.ts';
import type { ForeignInvoice } from './read-xml.ts';
import {
  amountsOfStated,
  attachFile,
  linkCorrected,
  readContents,
  restOfPrepaid,
  type InvoiceRow
} from './store.ts';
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
  for (const { name, hash, size, read, attachments } of files) {
    const code = findFault(db, company, read);
    if (code || !read?.stated) {
      result.refused.push({ name, code: code ?? 'INVOICE_INVALID', kind: read?.kindCode ?? '' });
      continue;
    }
    const { invoice, stated } = read;
    const id = takeOver(db, company.id, { ...read, ...amountsOfStated(stated) }, at);
    const named = invoice.source_invoices?.flatMap((source) => findIssued(db, company, source) ?? []) ?? [];
    const taken = takesAdvances(invoice.type) ? takeNamed(db, id, named, at) : [];
    const corrected = named.filter((one) => !taken.includes(one.id));
    linkCorrected(db, id, corrected, at);
    if (invoice.type === '381') returnAdvances(db, id, stated, corrected, at);
    if (invoice.type === '386')
      for (const earlier of findTaking(db, company, invoice)) takeNamed(db, earlier.id, [{ id }], at);
    const source = { name, type: 'application/xml', hash, size, is_source: 1 } as const;
    for (const file of [source, ...attachments]) attachFile(db, { id, company_id: company.id }, file);
    result.imported.push({ id, invoice_number: invoice.invoice_number! });
  }
  return result;
}

/** Takes what an invoice calls prepaid from the advances that it names. Answers which of them held any of it. */
function takeNamed(db: Database, id: string, named: { id: string }[], at: string) {
  const { invoice, stated } = readContents(db, id);
  const known = invoice.applied_advances ?? [];
  const taken = stated ? findHeld(db, restOfPrepaid(stated, known), named) : [];
  if (!stated || taken.length === 0) return [];
  const applied = [...known, ...taken.map((deduction) => describeDeduction(db, deduction))];
  db.run(
    `UPDATE invoice_contents SET request_data = json_set(request_data, '$.invoice.applied_advances', json(:applied))
     WHERE invoice_id = :id`,
    { id, applied: JSON.stringify(applied) }
  );
  db.update('invoices', id, { total_amount: amountsOfStated(stated, applied).totalAmount });
  for (const { advance, cents } of taken) applyAdvance(db, id, advance.id, cents, at);
  return taken.map(({ advance }) => advance.id);
}

/** Invoices that name an advance, and were imported before it. */
const findTaking = (db: Database, { id }: CompanyAccess, advance: ForeignInvoice['invoice']) =>
  db
    .all<Pick<InvoiceRow, 'id' | 'type'>>(
      `SELECT id, type FROM invoices JOIN invoice_contents ON invoice_id = id
       WHERE company_id = :id AND sales_type = 'sales' AND status = 'not_sef' AND client_firm_name = :name AND client_pib = :pib
         AND :number IN (SELECT value ->> 'invoice_number' FROM json_each(request_data, '$.invoice.source_invoices'))`,
      {
        id,
        name: advance.client_firm_name.trim(),
        pib: advance.client_pib ?? '',
        number: advance.invoice_number
      }
    )
    .filter(({ type }) => takesAdvances(type));

const findIssued = (db: Database, { id }: CompanyAccess, { invoice_number: number = '' }) =>
  db.one<Pick<InvoiceRow, 'id' | 'invoice_number'>>(
    `SELECT id, invoice_number FROM invoices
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
