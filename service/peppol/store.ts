/*
 * Keeps the Peppol documents in one table and the history of their statuses in another. Adding a
 * document or changing its status through these functions also writes an event, and `queuedAt`
 * reads the events to tell when the present attempt began. None of them opens a transaction, so a
 * caller that needs row and event to stand or fall together brings its own.
 */
import { v7 as newId } from 'uuid';
import type { PeppolDocument } from '#contract/peppol.ts';
import { fromCents, moneyText } from '#domain/money.ts';
import { foldText } from '#domain/search-text.ts';
import type { Database } from '../core/database.ts';
import { notFound } from '../core/refusal.ts';

export type DocumentRow = Omit<PeppolDocument, 'amount' | 'awaits_review'> & {
  awaits_review: boolean | 0 | 1;
  company_id: string;
  invoice_id: string | null;
  /**
   * In cents, while the contract's amount is text.
   */
  amount: number;
  status_message: string;
  last_error_code: string;
  /**
   * JSON text, or null if the refusal named no errors.
   */
  validation_errors: string | null;
  evidence: string | null;
  file_hash: string;
  file_size: number;
  /** How often the access point was asked in vain. */
  attempts: number;
  created_at: string;
};

/**
 * Names each field instead of spreading the row, so the company, the file hash and the evidence
 * don't get out with it.
 */
export const toDocument = (row: DocumentRow): PeppolDocument => ({
  id: row.id,
  direction: row.direction,
  document_reference: row.document_reference,
  sender_scheme: row.sender_scheme,
  sender_id: row.sender_id,
  receiver_scheme: row.receiver_scheme,
  receiver_id: row.receiver_id,
  counterparty_name: row.counterparty_name,
  document_date: row.document_date,
  amount: moneyText(fromCents(row.amount)),
  currency: row.currency,
  status: row.status,
  awaits_review: Boolean(row.awaits_review)
});

/**
 * Doesn't ask whose document it is; `requireDocument` does.
 */
export const findDocument = (db: Database, id: string) =>
  db.one<DocumentRow>('SELECT * FROM peppol_documents WHERE id = :id', { id });

export function requireDocument(db: Database, companyId: string, id: string) {
  const row = findDocument(db, id);
  // A missing row gives undefined, which differs from the company's id too. So a stranger's
  // document and one that doesn't exist get the same answer.
  if (row?.company_id !== companyId) throw notFound('This document');
  return row;
}

type NewDocument = Pick<
  DocumentRow,
  | 'company_id'
  | 'direction'
  | 'document_reference'
  | 'counterparty_name'
  | 'sender_scheme'
  | 'sender_id'
  | 'receiver_scheme'
  | 'receiver_id'
  | 'document_date'
  | 'amount'
  | 'currency'
  | 'status'
  | 'file_hash'
  | 'file_size'
> & { invoice_id?: string };

export function addDocument(db: Database, document: NewDocument, at: string) {
  // A v7 id begins with its time. Taken from `at`, it lets documents entered with an earlier date
  // sort where they belong.
  const id = newId({ msecs: Date.parse(at) });
  const { document_reference: number, counterparty_name: name, direction } = document;
  // The other side is the sender of what comes in and the receiver of what goes out. Its number
  // can be searched for like the reference and the name.
  const other = direction === 'inbound' ? document.sender_id : document.receiver_id;
  db.insert('peppol_documents', {
    id,
    ...document,
    search_text: foldText(`${number} ${name} ${other}`),
    created_at: at
  });
  recordEvent(db, id, document.status, '', at);
  return findDocument(db, id)!;
}

export function changeDocument(
  db: Database,
  { id, status }: Pick<DocumentRow, 'id' | 'status'>,
  changes: Partial<DocumentRow>,
  at: string
) {
  db.update('peppol_documents', id, changes);
  // Compared with the status the caller read, so 'sending' after 'sending' adds no event. A retry
  // from 'failed' to 'queued' does, and `queuedAt` then counts from there.
  if (changes.status && changes.status !== status)
    recordEvent(db, id, changes.status, changes.status_message ?? '', at);
  return findDocument(db, id)!;
}

const recordEvent = (db: Database, id: string, status: DocumentRow['status'], message: string, at: string) =>
  db.insert('peppol_events', { document_id: id, at, status, message });

/** Since when a document is on its way, this time. */
export const queuedAt = (db: Database, { id }: Pick<DocumentRow, 'id'>) =>
  db.one<{ at: string }>(
    "SELECT max(at) AS at FROM peppol_events WHERE document_id = :id AND status = 'queued'",
    { id }
  )!.at;
