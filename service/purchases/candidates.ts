import { v7 as newId } from 'uuid';
import type { IncomingInvoiceCandidate, IncomingInvoiceDraft } from '#contract/incoming-invoices.ts';
import type { Database } from '../core/database.ts';
import { startJob } from '../core/jobs.ts';
import { notFound } from '../core/refusal.ts';
import { readingJob } from './reading.ts';

export type CandidateRow = Omit<IncomingInvoiceCandidate, 'invoice'> & {
  company_id: string;
  file_hash: string;
  file_size: number;
  /** The draft as JSON. */
  invoice: string | null;
  /** The invoice that it has become. */
  invoice_id: string | null;
};

export const toCandidate = (row: CandidateRow): IncomingInvoiceCandidate => ({
  id: row.id,
  version: row.version,
  status: row.status,
  source: row.source,
  file_name: row.file_name,
  created_at: row.created_at,
  invoice: row.invoice === null ? null : (JSON.parse(row.invoice) as IncomingInvoiceDraft),
  extraction_error: row.extraction_error
});

export function findCandidate(db: Database, companyId: string, id: string) {
  const row = db.one<CandidateRow>(
    'SELECT * FROM incoming_invoices WHERE id = :id AND company_id = :companyId',
    {
      id,
      companyId
    }
  );
  if (!row) throw notFound('This invoice');
  return row;
}

export type SourceFile = { name: string; hash: string; size: number };
type Origin = { companyId: string; userId?: string; source: CandidateRow['source']; at: string };

/** What has become of documents that were brought in; each of them is read only once. */
export function takeIn(db: Database, files: SourceFile[], origin: Origin) {
  const candidates: IncomingInvoiceCandidate[] = [];
  let [existing, imported] = [0, 0];
  for (const file of files) {
    if (origin.source === 'email' && wasSetAside(db, origin.companyId, file)) continue;
    const known = db.one<CandidateRow>(
      'SELECT * FROM incoming_invoices WHERE company_id = :companyId AND file_hash = :hash',
      { companyId: origin.companyId, hash: file.hash }
    );
    if (known?.status === 'imported') {
      imported += 1;
      continue;
    }
    if (known && known.status !== 'failed') existing += 1;
    // What a person brings stays, whatever it is.
    if (known?.source === 'email') db.update('incoming_invoices', known.id, { source: origin.source });
    const id = known?.id ?? addCandidate(db, file, origin);
    // What failed may have been the fault of a missing program.
    if (!known || known.status === 'failed') readLater(db, id, origin);
    const candidate = toCandidate(findCandidate(db, origin.companyId, id));
    if (!candidates.some((other) => other.id === id)) candidates.push(candidate);
    else existing -= 1;
  }
  return { candidates, existing_count: existing, already_imported_count: imported };
}

const wasSetAside = (db: Database, companyId: string, { hash }: SourceFile) =>
  db.one('SELECT 1 FROM other_attachments WHERE company_id = :companyId AND file_hash = :hash', {
    companyId,
    hash
  }) !== undefined;

export function addCandidate(
  db: Database,
  { name, hash, size }: SourceFile,
  { companyId, source, at }: Origin
) {
  const id = newId();
  db.insert('incoming_invoices', {
    id,
    company_id: companyId,
    status: 'processing',
    source,
    file_name: name,
    file_hash: hash,
    file_size: size,
    created_at: at
  });
  return id;
}

function readLater(db: Database, id: string, { companyId, userId }: Origin) {
  db.update('incoming_invoices', id, { status: 'processing', extraction_error: '' });
  startJob(db, readingJob, { companyId, userId }, { id });
}
