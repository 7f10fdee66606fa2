/*
 * Sends invoices over Peppol and follows them until the answer is final. `sendSoon` starts a job
 * that hands the document over through `follow`, which saves the answer with `noteDelivery` and
 * announces the buyer's decision. Until then the job asks to be run again. Silence from the access
 * point leads to growing pauses and at last to 'failed', while a refusal fails the document at
 * once. The document row is the shared state, read anew after each wait because a refresh may have
 * changed it meanwhile.
 */
import type { Language } from '#contract/shapes.ts';
import { canRefresh, type Participant } from '#domain/peppol.ts';
import words from '../../interface/messages/peppol.json' with { type: 'json' };
import type { Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { again, defineJob, growingPauses, startJob } from '../core/jobs.ts';
import { companyLanguageOf } from '../core/language.ts';
import { Refusal } from '../core/refusal.ts';
import '../invoices/events.ts';
import { sellerOf } from '../invoices/seller.ts';
import { readContents, type InvoiceRow } from '../invoices/store.ts';
import { writeInvoiceXml } from '../invoices/write-xml.ts';
import { AccessPointUnavailable, deliver, type Delivery } from './access-point.ts';
import { findSender, noteReach, notConfigured } from './connection.ts';
import { addDocument, changeDocument, findDocument, queuedAt, type DocumentRow } from './store.ts';

const job = 'PEPPOL_SENDING';
export const unavailable = 'PEPPOL_PROVIDER_UNAVAILABLE';

type Route = { sender: Participant; receiver: Participant };

/** The invoice as the receiver gets it. */
export function writeXml(db: Database, invoice: InvoiceRow, route: Route) {
  const data = readContents(db, invoice.id);
  return Buffer.from(writeInvoiceXml(data, sellerOf(db, invoice, data.invoice), false, route));
}

/** Notes that an invoice is to be sent, with its stored XML. */
export const addSent = (
  db: Database,
  invoice: InvoiceRow,
  { sender, receiver }: Route,
  xml: { hash: string; size: number },
  at: string
) =>
  addDocument(
    db,
    {
      company_id: invoice.company_id,
      direction: 'outbound',
      invoice_id: invoice.id,
      document_reference: invoice.invoice_number,
      counterparty_name: invoice.client_firm_name,
      sender_scheme: sender.scheme,
      sender_id: sender.id,
      receiver_scheme: receiver.scheme,
      receiver_id: receiver.id,
      document_date: invoice.invoice_date,
      amount: invoice.total_to_pay,
      currency: invoice.currency,
      status: 'queued',
      file_hash: xml.hash,
      file_size: xml.size
    },
    at
  );

/**
 * The job carries only the id, so it works with the row as it stands when the job runs.
 */
export const sendSoon = (db: Database, { id, company_id: companyId }: DocumentRow) =>
  startJob(db, job, { companyId }, { id });

/** Hands the document to the access point, or asks what has become of it. Answers whether more will be heard. */
export async function follow(db: Database, row: DocumentRow) {
  // Asked outside the transaction, as the answer may take a while. The row may change in that
  // time, which is why `noteDelivery` reads it again.
  const delivery = await deliver(db, row);
  db.transaction(() => {
    // The status and the event share a transaction. An answer that came too late changes nothing,
    // gives undefined and so isn't announced.
    const changed = noteDelivery(db, row.id, delivery, new Date().toISOString());
    if (changed) tellBuyersWord(db, changed);
  });
  return !delivery.isFinal;
}

/** Answers the document unless it needed no more news. */
export function noteDelivery(db: Database, id: string, { status, message, evidence }: Delivery, at: string) {
  const row = findDocument(db, id);
  if (!row || !canRefresh(row.status)) return;
  noteReach(db, row.company_id, at, true);
  // An answer also clears the last error and sets the vain attempts back to 0, so a later silence
  // starts again with the first pause.
  return changeDocument(
    db,
    row,
    {
      status,
      status_message: message,
      evidence: evidence ? JSON.stringify(evidence) : null,
      last_error_code: '',
      attempts: 0
    },
    at
  );
}

function tellBuyersWord(db: Database, document: DocumentRow) {
  const { company_id: companyId, invoice_id: invoiceId, status, status_message: reason } = document;
  // Without an invoice there is nothing to announce. Statuses other than the two below pass
  // silently as well.
  if (!invoiceId) return;
  if (status === 'accepted') emit(db, 'invoice.approved', { companyId, invoiceId });
  if (status === 'rejected') emit(db, 'invoice.rejected', { companyId, invoiceId, reason });
}

defineJob<{ id: string }>(
  job,
  async ({ service: { db } }, { id }) => {
    const row = findDocument(db, id);
    // Returning without `again` ends the job; a document that is gone or finished needs no more
    // runs.
    if (!row || !canRefresh(row.status)) return;
    // Only a queued document needs a connected sender. One already handed over can still be
    // followed after the company has disconnected.
    if (row.status === 'queued' && !findSender(db, row.company_id)) throw fail(db, row, notConfigured());
    try {
      // Receivers answer within seconds or weeks: the longer it takes, the more seldom they are asked.
      const since = Date.now() - Date.parse(queuedAt(db, row));
      // The next wait is as long as the document has been on its way, but at least 3 seconds.
      // Queued 10 seconds ago, it is asked about again in 10, then after about 20 more.
      if (await follow(db, row)) return again(inMilliseconds(Math.max(3000, since)));
    } catch (error) {
      if (error instanceof AccessPointUnavailable) return wait(db, row);
      // A refusal is saved on the document and explained to people. Other errors pass on as they
      // are and leave the row alone.
      throw error instanceof Refusal ? fail(db, row, error) : error;
    }
  },
  { canStop: false, atOnce: 10, retryAfter: growingPauses, title: 'peppol.sendingJob' }
);

const inMilliseconds = (wait: number) => new Date(Date.now() + wait).toISOString();

function wait(db: Database, row: DocumentRow) {
  // `attempts` counts the earlier vain tries, so the first silence takes the first pause. Past the
  // end of the list there is no pause, which means giving up.
  const pause = growingPauses[row.attempts];
  const isGivenUp = pause === undefined;
  const at = new Date().toISOString();
  const isArrived = db.transaction(() => {
    noteReach(db, row.company_id, at, false);
    // `row` dates from before the call, and somebody may have refreshed the document since.
    // Writing 'sending' or 'failed' over a delivery would undo it.
    const now = findDocument(db, row.id);
    // Then only the receiver's answer is missing, and somebody may ask for it later.
    if (!now || now.status === 'delivered' || !canRefresh(now.status)) return true;
    const changes = { last_error_code: unavailable, attempts: row.attempts + 1 };
    changeDocument(db, now, { ...changes, status: isGivenUp ? 'failed' : 'sending' }, at);
  });
  // The document has arrived or is finished, so the job ends without an error.
  if (isArrived) return;
  if (!isGivenUp) return again(inMilliseconds(pause * 1000));
  throw givenUp(db, row, unavailable);
}

/**
 * Saves the failure and gives back the refusal for the caller to throw, so the status is on record
 * before the job ends. Setting `validation_errors` to null clears those of an earlier attempt.
 */
function fail(db: Database, row: DocumentRow, { code, details }: Refusal) {
  const changes = {
    status: 'failed',
    last_error_code: code,
    validation_errors: details.errors === undefined ? null : JSON.stringify(details.errors)
  } as const;
  db.transaction(() => changeDocument(db, row, changes, new Date().toISOString()));
  return givenUp(db, row, code);
}

const reasons: Partial<Record<string, Record<Language, string>>> = {
  [unavailable]: words.processing.givenUp,
  PEPPOL_NOT_CONFIGURED: words.errors.notConfigured,
  PEPPOL_RECIPIENT_UNSUPPORTED: words.processing.recipientUnsupported,
  PEPPOL_DOCUMENT_REFUSED: words.processing.documentRefused
};

/** People hear which invoice it is, and why. */
function givenUp(
  db: Database,
  { company_id: companyId, document_reference: number }: DocumentRow,
  code: string
) {
  // A code without a text of its own is shown itself: invoice 7/26 with the code X gives '7/26:
  // X'.
  const reason = reasons[code]?.[companyLanguageOf(db, companyId)] ?? code;
  return new Refusal(422, code, `${number}: ${reason}`);
}
