import type { PeppolRecipientCheck } from '#contract/peppol.ts';
import type { Participant, PeppolDocumentStatus } from '#domain/peppol.ts';
import type { Database } from '../core/database.ts';
import { Refusal } from '../core/refusal.ts';
import { peppolProcess } from '../invoices/write-xml.ts';
import { receive } from './arrivals.ts';
import type { DocumentRow } from './store.ts';

/**
 * The door to the network. This one stands in for a provider's: it knows the companies of this service and some sample
 * ones, through which every answer that a real one can give can be had.
 */

/** Whether the access point has a document isn't known then, and sending it again is safe. */
export class AccessPointUnavailable extends Error {}

type Habit = {
  /** Its answer to an invoice; others take invoices without a word. */
  answers?: 'accepted' | 'rejected';
  /** What goes wrong with it. */
  trouble?: 'no-invoices' | 'unreachable' | 'loses-answer' | 'refuses';
};

/** Sample companies outside of this service. The German ones each have a trouble of their own. */
const outsiders: Record<string, Habit> = {
  '9914:ATU61847205': { answers: 'accepted' },
  '9934:HR30817426955': {},
  '9949:SI47120398': { answers: 'rejected' },
  '9930:DE811000010': { trouble: 'no-invoices' },
  '9930:DE811000029': { trouble: 'unreachable' },
  '9930:DE811000037': { trouble: 'loses-answer' },
  '9930:DE811000045': { trouble: 'refuses' }
};

const keyOf = ({ scheme, id }: Participant) => `${scheme}:${id}`;

const findInsider = (db: Database, { scheme, id }: Participant) =>
  db.one<{ company_id: string }>(
    `SELECT company_id FROM peppol_connections
     WHERE participant_scheme = :scheme AND participant_id = :id AND status = 'active'`,
    { scheme, id }
  )?.company_id;

const invoicing = { description: 'Peppol BIS Billing 3.0', process_id: peppolProcess };
const ordering = {
  description: 'Peppol BIS Ordering 3.0',
  process_id: 'urn:fdc:peppol.eu:poacc:bis:ordering:3'
};

type Capabilities = PeppolRecipientCheck['capabilities'];

/** What a participant can take, as the network's directory knows it; nothing for a number that nobody has there. */
export async function lookUp(db: Database, participant: Participant): Promise<Capabilities | undefined> {
  const habit = outsiders[keyOf(participant)];
  if (habit?.trouble === 'unreachable') throw new AccessPointUnavailable('The directory does not answer');
  if (habit?.trouble === 'no-invoices') return [ordering];
  return habit || findInsider(db, participant) ? [invoicing] : undefined;
}

type MessageRow = Pick<DocumentRow, 'id' | 'receiver_scheme' | 'receiver_id'> & {
  document_hash: string;
  taken_at: string;
};
export type Delivery = {
  status: Extract<PeppolDocumentStatus, 'sending' | 'delivered' | 'accepted' | 'rejected'>;
  message: string;
  /** What proves the delivery; nothing before that. */
  evidence?: object;
  /** Nothing more will be heard of it. */
  isFinal: boolean;
};

/** Hands a document over, or tells what has become of it: under one id it is delivered once. */
export async function deliver(db: Database, document: DocumentRow): Promise<Delivery> {
  const known = findMessage(db, document.id);
  if (known) return tell(db, known);
  const receiver = { scheme: document.receiver_scheme, id: document.receiver_id };
  const trouble = outsiders[keyOf(receiver)]?.trouble;
  if (trouble === 'unreachable') throw new AccessPointUnavailable('The receiver’s side does not answer');
  if (!(await lookUp(db, receiver))?.includes(invoicing)) throw unsupported();
  if (trouble === 'refuses') {
    throw new Refusal(422, 'PEPPOL_DOCUMENT_REFUSED', 'The receiver’s side has refused the document', {
      details: {
        errors: [{ message: 'The invoice has no purchase order.' }, 'It was not passed on to the buyer.']
      }
    });
  }
  const message = db.transaction(() => {
    const insider = findInsider(db, receiver);
    const at = new Date().toISOString();
    keepMessage(db, document, at);
    if (insider) receive(db, insider, document, at);
    return findMessage(db, document.id)!;
  });
  if (trouble === 'loses-answer') throw new AccessPointUnavailable('The answer was lost');
  return tell(db, message);
}

export const unsupported = () =>
  new Refusal(422, 'PEPPOL_RECIPIENT_UNSUPPORTED', 'This participant can not receive invoices');

const findMessage = (db: Database, id: string) =>
  db.one<MessageRow>('SELECT * FROM access_point_messages WHERE id = :id', { id });

/** Puts a document into the access point's books. */
export const keepMessage = (db: Database, document: DocumentRow, at: string) =>
  db.insert('access_point_messages', {
    id: document.id,
    receiver_scheme: document.receiver_scheme,
    receiver_id: document.receiver_id,
    document_hash: document.file_hash,
    taken_at: at
  });

/** After so many seconds outsiders have a document, and have looked at it. */
const [way, thought] = [2, 30];

function tell(db: Database, { id, taken_at: at, document_hash: hash, ...to }: MessageRow): Delivery {
  const receiver = { scheme: to.receiver_scheme, id: to.receiver_id };
  const habit = outsiders[keyOf(receiver)];
  const seconds = (Date.now() - Date.parse(at)) / 1000;
  if (habit && seconds < way) return { status: 'sending', message: '', isFinal: false };
  const evidence = {
    message_id: `${id}@access-point.example`,
    process_id: peppolProcess,
    receiver: keyOf(receiver),
    sha256: hash,
    delivered_at: new Date(Date.parse(at) + (habit ? way * 1000 : 0)).toISOString()
  };
  if (!habit?.answers) return { status: 'delivered', message: '', evidence, isFinal: true };
  if (seconds < thought) return { status: 'delivered', message: '', evidence, isFinal: false };
  const message = habit.answers === 'rejected' ? 'Številka naročila manjka.' : '';
  return { status: habit.answers, message, evidence, isFinal: true };
}
