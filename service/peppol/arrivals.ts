import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { noteReach } from './connection.ts';
import { addDocument, changeDocument, findDocument, type DocumentRow } from './store.ts';

/** A document that has come over the network, with its stored XML. */
export type Arrival = {
  companyId: string;
  documentId: string;
  file: { name: string; hash: string; size: number };
};

declare module '../core/events.ts' {
  interface EventMap {
    /** It is there, or a person wants it taken in once more. Whoever does that says how it went by `settleArrival`. */
    'peppol.received': Arrival;
  }
}

const toArrival = (row: DocumentRow): Arrival => ({
  companyId: row.company_id,
  documentId: row.id,
  file: { name: `${fileNameOf(row)}.xml`, hash: row.file_hash, size: row.file_size }
});

/** A document has no signs in its name that file systems refuse. */
export const fileNameOf = ({ document_reference: reference }: Pick<DocumentRow, 'document_reference'>) =>
  reference.replace(/[\\/:*?"<>|]/g, '-') || 'peppol-document';

export const announce = (db: Database, row: DocumentRow) => emit(db, 'peppol.received', toArrival(row));

/** A company of this service gets a document. */
export function receive(db: Database, companyId: string, sent: DocumentRow, at: string) {
  const { name } = db.one<{ name: string }>('SELECT name FROM companies WHERE id = :id', {
    id: sent.company_id
  })!;
  const row = addDocument(
    db,
    {
      company_id: companyId,
      direction: 'inbound',
      document_reference: sent.document_reference,
      counterparty_name: name,
      sender_scheme: sent.sender_scheme,
      sender_id: sent.sender_id,
      receiver_scheme: sent.receiver_scheme,
      receiver_id: sent.receiver_id,
      document_date: sent.document_date,
      amount: sent.amount,
      currency: sent.currency,
      status: 'received',
      file_hash: sent.file_hash,
      file_size: sent.file_size
    },
    at
  );
  noteReach(db, companyId, at, true);
  announce(db, row);
}

/** What nobody has taken in yet, the oldest first. */
export const waitingArrivals = (db: Database, companyId: string) =>
  db
    .all<DocumentRow>(
      `SELECT * FROM peppol_documents
       WHERE company_id = :companyId AND direction = 'inbound' AND status = 'received' AND awaits_review = 0
       ORDER BY created_at, id`,
      { companyId }
    )
    .map(toArrival);

/** Says how taking a document in has gone: an error's code, or nothing where it is in the books. */
export function settleArrival(db: Database, documentId: string, errorCode = '') {
  const row = findDocument(db, documentId);
  if (!row || row.direction !== 'inbound') return;
  const status = errorCode ? 'failed' : 'processed';
  const outcome = { status, last_error_code: errorCode, awaits_review: false } as const;
  changeDocument(db, row, outcome, new Date().toISOString());
}

/** It was read, and a person has to check it before it gets into the books. */
export const holdForReview = (db: Database, documentId: string) =>
  db.update('peppol_documents', documentId, { awaits_review: true });

/** Those that wait with this file for a person. */
export const listHeld = (db: Database, companyId: string, hash: string) =>
  db.all<{ id: string }>(
    `SELECT id FROM peppol_documents WHERE company_id = :companyId AND file_hash = :hash AND awaits_review = 1`,
    { companyId, hash }
  );
