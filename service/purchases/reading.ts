import {
  readInvoiceSource,
  type CandidateStatus,
  type IncomingInvoiceDraft
} from '#contract/incoming-invoices.ts';
import type { DocumentKind } from '#contract/drive-search.ts';
import type { Region } from '#contract/shapes.ts';
import type * as reading from '#documents/invoices/read-invoice.ts';
import { defineStep, type Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { handleSlowly } from '../core/handle.ts';
import { defineJob } from '../core/jobs.ts';
import { notFound } from '../core/refusal.ts';
import { inThreads } from '../core/workers.ts';
import { kindOf } from '../drive/facts.ts';
import { keepReferences, takeAllPrepaid } from '../invoices/relations.ts';
import { draftOf } from './draft.ts';

type ReadingFault = 'DOCUMENT_UNREADABLE' | 'WRITTEN_BY_CUSTOMER';

declare module '../core/events.ts' {
  interface EventMap {
    /** A document on its way into the books was read, or taken off the list before that. */
    'incoming-invoice.read': { candidateId: string; errorCode: ReadingFault | '' };
    /** It has left the list of those that wait to be checked. */
    'incoming-invoice.settled': { companyId: string; fileHash: string; isImported: boolean };
  }
}

export const readingJob = 'INCOMING_INVOICE_READING';
const invoices = inThreads<typeof reading>(
  new URL('../../documents/invoices/read-invoice.ts', import.meta.url)
);

type Waiting = {
  version: number;
  company_id: string;
  source: string;
  file_name: string;
  file_hash: string;
  name: string;
  pib: string;
  region: Region;
};
type Outcome = ({ invoice: IncomingInvoiceDraft } | { error: string; errorCode?: ReadingFault }) & {
  isEInvoice: boolean;
  beginning: string;
  scans: number;
};

/** Mail brings price lists and pictures, too: whoever wants one of them here uploads it. */
const invoiceKinds: DocumentKind[] = ['invoice', 'credit_note', 'debit_note'];

/** Why a document can't be opened, as the page knows to explain it. */
const openingFaults: Record<string, string> = {
  encrypted: 'The document is encrypted with a password',
  damaged: 'The document is damaged',
  unsupported: 'The document has an unsupported format'
};

defineJob<{ id: string }>(
  readingJob,
  async ({ service, companyId }, { id }) => {
    const { db, files } = service;
    const candidate = findWaiting(db, id);
    if (!candidate) return;
    const { scans, beginning, isEInvoice, ...outcome } = await read(candidate, () =>
      files.bytes(candidate.file_hash)
    );
    if (service.closed) return;
    if (companyId) emit(db, 'pages.recognised', { companyId, pages: scans });
    db.transaction(() => {
      // It may have been taken off the list meanwhile.
      const current = findWaiting(db, id);
      if (!current) return;
      const kind = kindOf(candidate.file_name, beginning);
      if (current.source === 'email' && !isEInvoice && !invoiceKinds.includes(kind)) {
        setAside(db, id, current);
        return;
      }
      const invoice = 'invoice' in outcome ? JSON.stringify(outcome.invoice) : null;
      db.updateVersion('incoming_invoices', id, candidate.version, {
        status: invoice ? 'needs_review' : 'failed',
        invoice,
        first_reading: invoice,
        extraction_error: 'error' in outcome ? outcome.error : ''
      });
      emit(db, 'incoming-invoice.read', {
        candidateId: id,
        errorCode: 'error' in outcome ? (outcome.errorCode ?? 'DOCUMENT_UNREADABLE') : ''
      });
    });
  },
  { atOnce: 3, inLine: 2, canStop: false }
);

export const sumsJob = 'INCOMING_INVOICE_SUMS';

// What has been read before knows only what its lines come to.
defineStep(
  '2027-01-07 purchases: e-invoices that wait tell their own sums',
  `INSERT INTO jobs (id, type, company_id, line, status, can_stop, input, created_at, start_at)
     SELECT '${sumsJob}-' || id, '${sumsJob}', company_id, company_id, 'queued', 0, json_object('id', id), at, at
     FROM incoming_invoices, (SELECT strftime('%Y-%m-%dT%H:%M:%fZ', 'now') AS at)
     WHERE status = 'needs_review' AND (file_name LIKE '%.pdf' OR file_name LIKE '%.xml')`
);

/** All that reviewers have typed meanwhile stays. */
defineJob<{ id: string }>(
  sumsJob,
  async ({ service: { db, files } }, { id }) => {
    const candidate = findWaiting(db, id, 'needs_review');
    if (!candidate) return;
    const outcome = await read(candidate, () => files.bytes(candidate.file_hash));
    if (!('invoice' in outcome) || !outcome.invoice.stated) return;
    const { stated, source_invoices, payment_means_code, advances } = outcome.invoice;
    db.run(
      `UPDATE incoming_invoices SET invoice = json_patch(invoice, :read) WHERE id = :id AND status = 'needs_review'`,
      { id, read: JSON.stringify({ stated, source_invoices, payment_means_code, advances }) }
    );
  },
  { canStop: false }
);

const referencesJob = 'REFERENCES_OF_RECEIVED_INVOICES';

const readReferences = (name: string) => `
  INSERT INTO jobs (id, type, company_id, line, status, can_stop, input, created_at, start_at)
    SELECT '${name}-' || company_id, '${referencesJob}', company_id, company_id, 'queued', 0, '{}', at, at
    FROM (SELECT DISTINCT company_id FROM incoming_invoices WHERE invoice ->> '$.stated.prepaid' <> 0),
      (SELECT strftime('%Y-%m-%dT%H:%M:%fZ', 'now') AS at)`;

// Of what was paid before, nobody knew whether it was an advance.
defineStep(
  '2027-01-16 purchases: e-invoices say what they name and how they are paid',
  readReferences(referencesJob)
);
// What is in the books already stays as it was posted.
defineStep(
  '2027-01-18 purchases: e-invoices that wait tell what they took of each advance',
  readReferences('ADVANCES_OF_RECEIVED_INVOICES')
);

defineJob(
  referencesJob,
  async ({ service, companyId }) => {
    const { db, files } = service;
    const prepaid = db.all<{ id: string; status: CandidateStatus }>(
      `SELECT id, status FROM incoming_invoices
       WHERE company_id = :companyId AND status IN ('needs_review', 'imported') AND invoice ->> '$.stated.prepaid' <> 0
         AND (invoice ->> '$.source_invoices' IS NULL OR status = 'needs_review' AND invoice ->> '$.advances' IS NULL)`,
      { companyId }
    );
    for (const { id, status } of prepaid) {
      const candidate = findWaiting(db, id, status);
      const outcome = candidate && (await read(candidate, () => files.bytes(candidate.file_hash)));
      if (service.closed) return;
      if (!outcome || !('invoice' in outcome)) continue;
      const { source_invoices, payment_means_code, advances } = outcome.invoice;
      const references = { source_invoices, payment_means_code };
      db.transaction(() => {
        db.run('UPDATE incoming_invoices SET invoice = json_patch(invoice, :read) WHERE id = :id', {
          id,
          read: JSON.stringify({ ...references, advances })
        });
        const { invoice_id: invoiceId } = db.one<{ invoice_id: string | null }>(
          'SELECT invoice_id FROM incoming_invoices WHERE id = :id',
          { id }
        )!;
        if (invoiceId) keepReferences(db, invoiceId, references);
      });
    }
    await takeAllPrepaid(service, companyId!);
  },
  { canStop: false }
);

/** The next search passes it by. */
function setAside(db: Database, id: string, { company_id, file_hash }: Waiting) {
  db.run('DELETE FROM incoming_invoices WHERE id = :id', { id });
  db.insert('other_attachments', { company_id, file_hash });
  emit(db, 'file.dropped', { hash: file_hash });
  emit(db, 'incoming-invoice.read', { candidateId: id, errorCode: '' });
}

const findWaiting = (db: Database, id: string, status: CandidateStatus = 'processing') =>
  db.one<Waiting>(
    `SELECT incoming_invoices.version, company_id, source, file_name, file_hash, name, pib, region
     FROM incoming_invoices JOIN companies ON companies.id = company_id
     WHERE incoming_invoices.id = :id AND status = :status`,
    { id, status }
  );

/** A document that opens but says nothing to the machine is reviewed with an empty form. */
async function read(
  { file_name: name, ...company }: Waiting,
  load: () => Promise<Uint8Array>
): Promise<Outcome> {
  const recipient = { name: company.name, taxId: company.pib };
  try {
    const result = await invoices.readInvoiceFile(async () => ({ file: await load(), name, recipient }));
    if (result.isRead) {
      const { isOwnSale, type, totals } = result.invoice;
      const error = `Written by a customer, as type ${type}`;
      if (isOwnSale) return { error, errorCode: 'WRITTEN_BY_CUSTOMER', ...unread, isEInvoice: true };
      return { ...result, isEInvoice: totals !== undefined, invoice: draftOf(result.invoice, company) };
    }
    const fault = openingFaults[result.reason];
    if (fault) return { error: fault, ...unread };
    return { invoice: draftOf({ confidence: 0, lines: [] }, company), ...unread };
  } catch (error) {
    console.error(`[purchases] ${name} can't be read:`, error);
    return { error: 'Reading the document was not possible', ...unread };
  }
}
const unread = { isEInvoice: false, beginning: '', scans: 0 };

handleSlowly(readInvoiceSource, async ({ service, db, company, params, emit }) => {
  const source = db.one<{ hash: string; file_name: string; name: string; pib: string }>(
    `SELECT hash, invoice_attachments.name AS file_name, companies.name, pib
     FROM invoice_attachments JOIN invoices ON invoices.id = invoice_id JOIN companies ON companies.id = invoices.company_id
     WHERE invoice_id = :invoiceId AND companies.id = :companyId AND sales_type = 'purchase' AND e_invoice_id IS NULL
     LIMIT 1`,
    { invoiceId: params.invoiceId, companyId: company.id }
  );
  if (!source) throw notFound('This document');
  const result = await invoices.readInvoiceFile(async () => ({
    file: await service.files.bytes(source.hash),
    name: source.file_name,
    recipient: { name: source.name, taxId: source.pib }
  }));
  if (!result.isRead) return { status: 'unsupported' as const, extracted: {}, extracted_data: {} };
  emit('pages.recognised', { companyId: company.id, pages: result.scans });
  const { number, issueDate, dueDate, supplier, supplierTaxId, buyer, buyerTaxId, ...read } = result.invoice;
  const fields = {
    amount: read.gross,
    currency: read.currency,
    invoice_number: number,
    date: issueDate,
    due_date: dueDate,
    vendor: supplier,
    seller_tax_id: supplierTaxId,
    buyer,
    buyer_tax_id: buyerTaxId,
    net_total: read.net,
    payment_reference: read.reference
  };
  return {
    status: 'ready' as const,
    extracted: Object.fromEntries(
      Object.entries(fields).flatMap(([key, reading]) => (reading ? [[key, reading.value]] : []))
    ),
    extracted_data: {
      line_items: read.lines.map(({ name, quantity, unit, total }) => ({
        description: name,
        quantity,
        unit,
        total
      }))
    }
  };
});
