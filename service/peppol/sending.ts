import { canRefresh, type Participant } from '#domain/peppol.ts';
import type { Database } from '../core/database.ts';
import { again, defineJob, growingPauses, startJob } from '../core/jobs.ts';
import { Refusal } from '../core/refusal.ts';
import { sellerOf } from '../invoices/seller.ts';
import { readContents, type InvoiceRow } from '../invoices/store.ts';
import { writeInvoiceXml } from '../invoices/write-xml.ts';
import { AccessPointUnavailable, deliver } from './access-point.ts';
import { noteReach } from './connection.ts';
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

export const sendSoon = (db: Database, { id, company_id: companyId }: DocumentRow) =>
  startJob(db, job, { companyId }, { id });

/** Hands the document to the access point, or asks what has become of it. Answers whether more will be heard. */
export async function follow(db: Database, row: DocumentRow, at = new Date().toISOString()) {
  const delivery = await deliver(db, row);
  db.transaction(() => {
    const now = findDocument(db, row.id);
    if (!now || !canRefresh(now.status)) return;
    noteReach(db, now.company_id, at, true);
    const { status, message, evidence } = delivery;
    changeDocument(
      db,
      now,
      {
        status,
        status_message: message,
        evidence: evidence ? JSON.stringify(evidence) : null,
        last_error_code: '',
        attempts: 0
      },
      at
    );
  });
  return !delivery.isFinal;
}

defineJob<{ id: string }>(
  job,
  async ({ service: { db } }, { id }) => {
    const row = findDocument(db, id);
    if (!row || !canRefresh(row.status)) return;
    try {
      // Receivers answer within seconds or weeks: the longer it takes, the more seldom they are asked.
      const since = Date.now() - Date.parse(queuedAt(db, row));
      if (await follow(db, row)) return again(inMilliseconds(Math.max(3000, since)));
    } catch (error) {
      if (error instanceof AccessPointUnavailable) return wait(db, row);
      if (error instanceof Refusal) fail(db, row, error);
      throw error;
    }
  },
  { canStop: false, atOnce: 10, retryAfter: growingPauses, title: 'peppol.sendingJob' }
);

const inMilliseconds = (wait: number) => new Date(Date.now() + wait).toISOString();

function wait(db: Database, row: DocumentRow) {
  const pause = growingPauses[row.attempts];
  const isGivenUp = pause === undefined;
  const at = new Date().toISOString();
  const isArrived = db.transaction(() => {
    noteReach(db, row.company_id, at, false);
    const now = findDocument(db, row.id);
    // Then only the receiver's answer is missing, and somebody may ask for it later.
    if (!now || now.status === 'delivered' || !canRefresh(now.status)) return true;
    const changes = { last_error_code: unavailable, attempts: row.attempts + 1 };
    changeDocument(db, now, { ...changes, status: isGivenUp ? 'failed' : 'sending' }, at);
  });
  if (isArrived) return;
  if (!isGivenUp) return again(inMilliseconds(pause * 1000));
  throw new Refusal(503, unavailable, 'The access point does not answer');
}

function fail(db: Database, row: DocumentRow, { code, details }: Refusal) {
  const changes = {
    status: 'failed',
    last_error_code: code,
    validation_errors: details.errors === undefined ? null : JSON.stringify(details.errors)
  } as const;
  db.transaction(() => changeDocument(db, row, changes, new Date().toISOString()));
}
