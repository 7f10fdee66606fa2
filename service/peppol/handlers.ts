import {
  activatePeppol,
  configurePeppol,
  disconnectPeppol,
  getPeppolContent,
  getPeppolDocument,
  getPeppolEvidence,
  getPeppolStatus,
  listOwnParticipants,
  listPeppolDocuments,
  listSendableInvoices,
  refreshPeppolDocument,
  retryPeppolDocument,
  sendPeppolInvoice,
  validateInvoiceRecipient,
  type PeppolDocumentDetail
} from '#contract/peppol.ts';
import { fromCents, moneyText } from '#domain/money.ts';
import { canRefresh, canRetry, readParticipant, type Participant } from '#domain/peppol.ts';
import { Conditions } from '../core/conditions.ts';
import type { Database } from '../core/database.ts';
import { FileAnswer, handle, handleSlowly } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import { findInvoice, type InvoiceRow } from '../invoices/store.ts';
import { AccessPointUnavailable, lookUp, unsupported } from './access-point.ts';
import { announce, fileNameOf } from './arrivals.ts';
import {
  activate,
  configure,
  disconnect,
  findSender,
  listOwn,
  notConfigured,
  readStatus
} from './connection.ts';
import { addSent, follow, sendSoon, unavailable, writeXml } from './sending.ts';
import { changeDocument, requireDocument, toDocument, type DocumentRow } from './store.ts';
import './tables.ts';

// ---- The connection

handle(getPeppolStatus, ({ db, company }) => readStatus(db, company.id));
handle(listOwnParticipants, ({ db, company }) => ({ participants: listOwn(db, company.id) }));

handle(configurePeppol, ({ db, company, body }) => {
  // At home the state's own exchange carries the invoices.
  if (company.region !== 'eu') throw notAvailable('Companies of this region do not take part');
  configure(db, company.id, { scheme: body.participant_scheme, id: body.participant_id });
  return readStatus(db, company.id);
});

handle(activatePeppol, ({ db, company }) => {
  activate(db, company.id);
  return readStatus(db, company.id);
});

handle(disconnectPeppol, ({ db, company }) => void disconnect(db, company.id));

// ---- Sending

const notAvailable = (why: string) => new Refusal(409, 'ACTION_NOT_AVAILABLE', why);

function requireParticipant(typed: Participant) {
  const participant = readParticipant(typed);
  if (participant) return participant;
  throw new Refusal(400, 'INVALID_INPUT', 'There can be no such identifier', {
    details: { field: 'receiver_id' }
  });
}

/** The access point's silence, as the page knows to explain it. */
async function reach<Answer>(work: Promise<Answer>) {
  try {
    return await work;
  } catch (error) {
    if (!(error instanceof AccessPointUnavailable)) throw error;
    throw new Refusal(503, unavailable, 'The access point does not answer');
  }
}

const isSame = (one: Participant, other: Participant | undefined) =>
  one.scheme === other?.scheme && one.id === other.id;
const takesInvoices = (capabilities: Awaited<ReturnType<typeof lookUp>>) =>
  capabilities?.some(({ process_id: process }) => process.includes(':billing:')) ?? false;

handleSlowly(validateInvoiceRecipient, async ({ db, company, query }) => {
  const participant = requireParticipant(query);
  const refuse = (reason: 'ownParticipant' | 'recipientUnavailable' | 'invoicesUnsupported') => ({
    can_receive: false,
    reason,
    capabilities: []
  });
  if (isSame(participant, findSender(db, company.id))) return refuse('ownParticipant');
  const capabilities = await reach(lookUp(db, participant));
  if (!capabilities) return refuse('recipientUnavailable');
  if (!takesInvoices(capabilities)) return refuse('invoicesUnsupported');
  return { can_receive: true, reason: '' as const, capabilities };
});

handleSlowly(sendPeppolInvoice, async ({ db, company, body, now, storeFile, change }) => {
  const receiver = requireParticipant({ scheme: body.receiver_scheme, id: body.receiver_id });
  const sender = findSender(db, company.id);
  if (!sender) throw notConfigured();
  const invoice = findInvoice(db, company.id, body.invoice_id);
  const route = { sender, receiver };
  const xml = await storeFile(writeXml(db, invoice, route));
  const recipient = await reach(lookUp(db, receiver)).then(
    (capabilities) => ({ capabilities }),
    (error: unknown) => ({ error })
  );
  // What was sent already answers as the first time, whatever has become of invoice and receiver since.
  return change(() => {
    if ('error' in recipient) throw recipient.error;
    if (isSame(receiver, sender) || !takesInvoices(recipient.capabilities)) throw unsupported();
    refuseUnsendable(db, invoice, receiver);
    const row = addSent(db, invoice, route, xml, now);
    sendSoon(db, row);
    return toDocument(row);
  });
});

/** A document that its receiver has, gets, or may have got without a word of it. */
const mayHaveArrived = `status <> 'rejected' AND NOT (status = 'failed' AND last_error_code <> '${unavailable}')`;

const mostOffered = 50;

handle(listSendableInvoices, ({ db, company, query }) => {
  const wanted = new Conditions()
    .add('company_id = ?', company.id)
    .add("sales_type = 'sales' AND type = '380' AND is_foreign AND status IN ('sent', 'not_sef')")
    .add(
      `id NOT IN (SELECT invoice_id FROM peppol_documents WHERE invoice_id IS NOT NULL AND ${mayHaveArrived})`
    )
    .addWords(query.q);
  const rows = db.all<InvoiceRow>(
    `SELECT * FROM invoices WHERE ${wanted.sql} ORDER BY invoice_date DESC, id DESC LIMIT ${mostOffered}`,
    wanted.values
  );
  return {
    invoices: rows.map((row) => ({
      id: row.id,
      invoice_number: row.invoice_number,
      client_firm_name: row.client_firm_name,
      client_country: row.client_country,
      client_pib: row.client_pib,
      amount: moneyText(fromCents(row.total_to_pay)),
      currency: row.currency
    }))
  };
});

function refuseUnsendable(db: Database, invoice: InvoiceRow, receiver: Participant) {
  const { sales_type: salesType, type, status, is_foreign: isForeign } = invoice;
  const isIssued = status === 'sent' || status === 'not_sef';
  if (salesType !== 'sales' || type !== '380' || !isForeign || !isIssued) {
    throw notAvailable('Only issued invoices to companies abroad are sent');
  }
  refuseDouble(db, { invoice_id: invoice.id, receiver_scheme: receiver.scheme, receiver_id: receiver.id });
}

/**
 * Two colleagues, or one after a reload, may want the same, and the receiver would have to pay twice. Where the access
 * point was silent to the end nobody knows whether he has the invoice: only its own document can safely be sent again.
 */
function refuseDouble(
  db: Database,
  { id = '', ...sent }: Pick<DocumentRow, 'invoice_id' | 'receiver_scheme' | 'receiver_id'> & { id?: string }
) {
  const other = db.one(
    `SELECT 1 FROM peppol_documents
     WHERE invoice_id = :invoice_id AND receiver_scheme = :receiver_scheme AND receiver_id = :receiver_id
       AND id <> :id AND ${mayHaveArrived}`,
    { ...sent, id }
  );
  if (other) throw notAvailable('This receiver has the invoice, or is about to get it');
}

// ---- Documents

handle(listPeppolDocuments, ({ db, company, query }) => {
  const { page = 1, per_page: perPage = 25, q, direction, status } = query;
  const { sql, values } = new Conditions({ companyId: company.id })
    .add('company_id = :companyId')
    .add('direction = ?', direction)
    .add('status = ?', status)
    .addWords(q);
  const { count } = db.one<{ count: number }>(
    `SELECT COUNT(*) AS count FROM peppol_documents WHERE ${sql}`,
    values
  )!;
  const rows = db.all<DocumentRow>(
    `SELECT * FROM peppol_documents WHERE ${sql} ORDER BY created_at DESC, id DESC LIMIT :limit OFFSET :offset`,
    { ...values, limit: perPage, offset: (page - 1) * perPage }
  );
  return { documents: rows.map(toDocument), total_items: count };
});

handle(getPeppolDocument, ({ db, company, params }) => {
  const row = requireDocument(db, company.id, params.peppolDocumentId);
  return {
    document: {
      ...toDocument(row),
      created_at: row.created_at,
      status_message: row.status_message,
      evidence_available: row.evidence !== null
    },
    processing: {
      last_error_code: row.last_error_code,
      validation_errors:
        row.validation_errors === null ? null : (JSON.parse(row.validation_errors) as unknown)
    },
    events: db.all<PeppolDocumentDetail['events'][number]>(
      'SELECT at, status, message FROM peppol_events WHERE document_id = :id ORDER BY id DESC',
      { id: row.id }
    )
  };
});

handle(retryPeppolDocument, ({ db, company, params, now }) => {
  const row = requireDocument(db, company.id, params.peppolDocumentId);
  if (!canRetry(row.status)) throw notAvailable('Only what has failed is tried again');
  if (row.direction === 'outbound' && !findSender(db, company.id)) throw notConfigured();
  const { id, invoice_id, receiver_scheme, receiver_id } = row;
  if (invoice_id) refuseDouble(db, { id, invoice_id, receiver_scheme, receiver_id });
  const status = row.direction === 'inbound' ? 'received' : 'queued';
  const fresh = { status_message: '', last_error_code: '', validation_errors: null, attempts: 0 };
  const begun = changeDocument(db, row, { status, ...fresh }, now);
  if (row.direction === 'inbound') announce(db, begun);
  else sendSoon(db, begun);
  return toDocument(requireDocument(db, company.id, row.id));
});

handleSlowly(refreshPeppolDocument, async ({ db, company, params }) => {
  const row = requireDocument(db, company.id, params.peppolDocumentId);
  if (!canRefresh(row.status)) throw notAvailable('There will be no more news of this document');
  await reach(follow(db, row));
  return toDocument(requireDocument(db, company.id, row.id));
});

handle(getPeppolContent, ({ db, company, params }) => {
  const row = requireDocument(db, company.id, params.peppolDocumentId);
  return new FileAnswer(`${fileNameOf(row)}.xml`, 'application/xml', { hash: row.file_hash });
});

handle(getPeppolEvidence, ({ db, company, params }) => {
  const row = requireDocument(db, company.id, params.peppolDocumentId);
  if (row.evidence === null) throw notAvailable('The document was not delivered yet');
  const text = JSON.stringify(JSON.parse(row.evidence), null, 2);
  return new FileAnswer(`${fileNameOf(row)}-evidence.json`, 'application/json', Buffer.from(text));
});
