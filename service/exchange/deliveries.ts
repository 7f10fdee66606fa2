import type { DespatchAdviceForm, DespatchItem } from '#contract/despatch-advices.ts';
import type { DespatchDocKind } from '#domain/despatch.ts';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { emit } from '../core/events.ts';
import { defineJob, startJob } from '../core/jobs.ts';
import { Refusal } from '../core/refusal.ts';
import type { reachExchange } from './exchange.ts';

type Party = { name: string; pib: string };

/** A dispatch or receipt advice as it travels from its issuer to the partner. */
export type DeliveryDocument = {
  number: string;
  issue_date: string;
  issuer: Party;
  partner: Party;
  items: DespatchItem[];
  /** Of a dispatch advice. */
  form?: DespatchAdviceForm;
  /** Of a receipt advice. */
  note?: string;
  delivered_on?: string;
};

export type DeliveryStatus =
  'New' | 'Sent' | 'Delivered' | 'DeliveryConfirmed' | 'Fulfilled' | 'Accepted' | 'Rejected' | 'Cancelled';

export type Delivery = {
  id: number;
  /** The issuer's own id of it. */
  request_id: string;
  kind: DespatchDocKind;
  issuer_pib: string;
  partner_pib: string;
  /** Of a receipt advice, the dispatch advice. */
  answers: number | null;
  status: DeliveryStatus;
  transport_started_at: string | null;
};

/** Who did it, in which company, and why. The exchange and companies elsewhere stay without a name. */
export type DeliveryCause = {
  at: string;
  /** When the goods really moved, where that is told afterwards. */
  happenedAt?: string;
  companyId?: string;
  userName?: string;
  reason?: string;
};

declare module '../core/events.ts' {
  interface EventMap {
    /** A dispatch or receipt advice has moved on at the exchange. */
    'exchange.delivery': { delivery: Delivery; cause: DeliveryCause };
  }
}

const columns = 'id, request_id, kind, issuer_pib, partner_pib, answers, status, transport_started_at';

export const findDelivery = (db: Database, id: number) =>
  db.one<Delivery>(`SELECT ${columns} FROM exchange_deliveries WHERE id = :id`, { id });

export function readDelivery(db: Database, id: number) {
  const row = db.one<{ document: string }>('SELECT document FROM exchange_deliveries WHERE id = :id', { id });
  return JSON.parse(row!.document) as DeliveryDocument;
}

type NewDelivery = {
  requestId: string;
  kind: DespatchDocKind;
  document: DeliveryDocument;
  answers?: number;
};

/**
 * Hands a document to the exchange, and with it to the partner. When the answer gets lost the exchange has it all the
 * same, and its next news tells the issuer.
 */
export function submitDelivery(
  db: Database,
  { requestId, kind, document, answers }: NewDelivery,
  cause: DeliveryCause,
  order?: Awaited<ReturnType<typeof reachExchange>>
) {
  if (order?.kind === 'unavailable') {
    throw new Refusal(503, 'EXCHANGE_UNAVAILABLE', 'Sistem e-otpremnica trenutno nije dostupan');
  }
  if (order?.kind === 'refuse') {
    throw new Refusal(422, 'EXCHANGE_REFUSED', order.reason || 'Sistem e-otpremnica je odbio dokument');
  }
  db.insert('exchange_deliveries', {
    request_id: requestId,
    kind,
    issuer_pib: document.issuer.pib,
    partner_pib: document.partner.pib,
    answers,
    document: JSON.stringify(document),
    status: 'New',
    changed_at: cause.at
  });
  const { id } = db.one<{ id: number }>('SELECT last_insert_rowid() AS id')!;
  const delivery = findDelivery(db, id)!;
  if (order?.kind === 'lose-answer') schedule(db, delivery, cause.at);
  else moveDelivery(db, delivery, { status: 'Sent' }, cause);
}

/** What becomes of a dispatch advice with its receipt advice. */
const answered: Partial<Record<DeliveryStatus, DeliveryStatus>> = {
  Sent: 'DeliveryConfirmed',
  Accepted: 'Fulfilled',
  Rejected: 'Delivered'
};

/** Brings a document to a new state; the companies that it concerns hear of it within the same change. */
export function moveDelivery(
  db: Database,
  delivery: Delivery,
  changes: Partial<Pick<Delivery, 'status' | 'transport_started_at'>>,
  cause: DeliveryCause
) {
  const moved = { ...delivery, ...changes };
  db.run(
    `UPDATE exchange_deliveries SET status = :status, transport_started_at = :started, changed_at = :at
     WHERE id = :id`,
    { id: delivery.id, status: moved.status, started: moved.transport_started_at, at: cause.at }
  );
  schedule(db, moved, cause.at);
  emit(db, 'exchange.delivery', { delivery: moved, cause });
  if (moved.status === 'Cancelled') return cancelOpenAnswer(db, moved, cause);
  const despatch = moved.answers && findDelivery(db, moved.answers);
  const next = answered[moved.status];
  if (despatch && next) moveDelivery(db, despatch, { status: next }, cause);
}

/** A receipt advice for goods that were taken back has nothing left to decide. */
function cancelOpenAnswer(db: Database, { id }: Delivery, cause: DeliveryCause) {
  const answer = db.one<Delivery>(
    `SELECT ${columns} FROM exchange_deliveries WHERE answers = :id AND status IN ('New', 'Sent')`,
    { id }
  );
  if (answer) moveDelivery(db, answer, { status: 'Cancelled' }, cause);
}

/** How a document goes on by itself, in seconds. Companies that work with this service decide for themselves. */
const seconds = { Sent: 3, Delivered: 20, DeliveryConfirmed: 40, Accepted: 40, Rejected: 40 };
type Step = keyof typeof seconds;

function nextStep(db: Database, { id, kind, partner_pib: pib, ...delivery }: Delivery): Step | undefined {
  if (delivery.status === 'New') return 'Sent';
  if (db.one(`SELECT 1 FROM companies WHERE pib = :pib AND region = 'rs'`, { pib })) return;
  if (kind === 'RECEIPT') {
    // One sender in ten counts differently.
    return delivery.status === 'Sent' ? (id % 10 === 0 ? 'Rejected' : 'Accepted') : undefined;
  }
  if (delivery.status === 'Sent' && delivery.transport_started_at) return 'Delivered';
  if (delivery.status === 'Delivered') return 'DeliveryConfirmed';
}

function schedule(db: Database, delivery: Delivery, at: string) {
  const next = nextStep(db, delivery);
  if (!next) return;
  const due = new Date(Date.parse(at) + seconds[next] * 1000).toISOString();
  startJob(db, stepJob, {}, { id: delivery.id, from: delivery.status, next }, { at: due });
}

const stepJob = 'DELIVERY_STEP';

/** A company that works with another program does its part, unless somebody was quicker. */
defineJob<{ id: number; from: DeliveryStatus; next: Step }>(
  stepJob,
  async ({ service: { db } }, { id, from, next }) =>
    db.transaction(() => {
      const delivery = findDelivery(db, id)!;
      const at = new Date().toISOString();
      if (delivery.status !== from) return;
      if (next === 'DeliveryConfirmed') return answerFromOutside(db, delivery, at);
      const reason = next === 'Rejected' ? 'Količine se ne slažu sa otpremljenim' : '';
      moveDelivery(db, delivery, { status: next }, { at, reason });
    }),
  { canStop: false, retryAfter: [5, 60, 600], title: 'notifications.jobs.deliveryStatus' }
);

function answerFromOutside(db: Database, despatch: Delivery, at: string) {
  const { issuer, partner, items, number } = readDelivery(db, despatch.id);
  const document = {
    number: `PR-${number}`,
    issue_date: dayOf(at),
    issuer: partner,
    partner: issuer,
    items: items.map((item) => ({ ...item, accepted: item.quantity, rejected: '0' })),
    note: '',
    delivered_on: dayOf(at)
  };
  submitDelivery(
    db,
    { requestId: `answer-${despatch.id}-${at}`, kind: 'RECEIPT', document, answers: despatch.id },
    { at }
  );
}

/** What partners have sent to a company, answered or taken back in a period: its own deeds are no news to it. */
export const countNewsOf = (db: Database, pib: string, period: { from: string; until: string }) =>
  db.one<{ all: number; received: number }>(
    `SELECT COUNT(*) AS "all", COUNT(*) FILTER (WHERE partner_pib = :pib) AS received FROM exchange_deliveries
     WHERE (issuer_pib = :pib OR partner_pib = :pib) AND changed_at >= :from AND changed_at < :until
       AND CASE WHEN status IN ('New', 'Sent', 'Fulfilled', 'Cancelled') THEN partner_pib ELSE issuer_pib END = :pib`,
    { pib, ...period }
  )!;
