/*
 * Carries out what a company does with a dispatch or receipt advice. Each deed is first checked
 * against the state of the document and needs a delivery at the exchange. Simple deeds change that
 * delivery through perform, while answerDespatch makes a receipt advice of its own and submits it.
 * Both then read the advice from the books again, since the exchange may have changed it
 * meanwhile.
 */
import type { DespatchItem } from '#contract/despatch-advices.ts';
import { despatchDeeds, isReceivable, rejectedQuantity, type DespatchDeed } from '#domain/despatch.ts';
import { exact, isAbove, toNumber, type Amount } from '#domain/money.ts';
import type { Database } from '../core/database.ts';
import { dayOf } from '../core/days.ts';
import { Refusal } from '../core/refusal.ts';
import {
  findDelivery,
  moveDelivery,
  submitDelivery,
  type Delivery,
  type DeliveryCause
} from '../exchange/deliveries.ts';
import type { reachExchange } from '../exchange/exchange.ts';
import { addAdvice, findAdvice, readContent, type AdviceRow } from './store.ts';

/** What each deed makes of the document at the exchange. */
const outcomes = {
  storno: () => ({ status: 'Cancelled' }),
  // Starting sets the time of transport and leaves the status as it is.
  start: (startedAt?: string) => ({ transport_started_at: startedAt }),
  receive: () => ({ status: 'Delivered' }),
  accept: () => ({ status: 'Accepted' }),
  reject: () => ({ status: 'Rejected' })
} satisfies Partial<Record<DespatchDeed, (time?: string) => Partial<Delivery>>>;

/**
 * The deed 'confirm' has no outcome above and so can't be wished for here: it needs quantities,
 * and goes through answerDespatch.
 */
type Wish = { id: string; deed: keyof typeof outcomes; time?: string };

/** Moves a document on, if that is this company's to do now. */
export function perform(db: Database, companyId: string, { id, deed, time }: Wish, cause: DeliveryCause) {
  const row = findAdvice(db, companyId, id);
  const delivery = findAllowed(db, row, deed);
  moveDelivery(db, delivery, outcomes[deed](time), { ...cause, happenedAt: time });
  return findAdvice(db, companyId, row.id);
}

function findAllowed(db: Database, row: AdviceRow, deed: DespatchDeed) {
  const delivery = row.api_document_id === null ? undefined : findDelivery(db, row.api_document_id);
  // An advice without a document at the exchange is refused in the same way as one whose state
  // forbids the deed.
  if (!delivery || !despatchDeeds({ ...row, receipt_id: row.answer_id }).includes(deed)) {
    throw new Refusal(409, 'DESPATCH_MOVED_ON', 'This is no longer possible: the document has moved on');
  }
  return delivery;
}

type Receipt = {
  despatchId: string;
  number: string;
  note: string;
  deliveredOn: string;
  accepted: { id: string; accepted: Amount }[];
  exchange: Awaited<ReturnType<typeof reachExchange>>;
};

/** Answers a dispatch advice with what really came. */
export function answerDespatch(db: Database, companyId: string, receipt: Receipt, cause: DeliveryCause) {
  const despatch = findAdvice(db, companyId, receipt.despatchId);
  const { id: answers, issuer_pib: pib } = findAllowed(db, despatch, 'confirm');
  const items = readContent(despatch).items.map((item) => takeIn(item, receipt.accepted));
  // The days are compared as text, which needs the year first in both. Arrival on the day of issue
  // is allowed.
  if (receipt.deliveredOn < despatch.issue_date) {
    throw new Refusal(422, 'DELIVERED_TOO_EARLY', 'The goods can not have arrived before they were sent', {
      details: { field: 'actual_delivery_date' }
    });
  }
  const facts = { number: receipt.number.trim(), issue_date: dayOf(cause.at) };
  const content = { items, note: receipt.note.trim(), delivered_on: receipt.deliveredOn };
  const partner = { name: despatch.partner_name, pib };
  // The advice has to be in the books before it is submitted, because its id becomes the request
  // id by which news of the exchange finds it.
  const id = addAdvice(
    db,
    {
      ...facts,
      company_id: companyId,
      doc_kind: 'RECEIPT',
      direction: 'OUT',
      status: 'Created',
      partner_name: partner.name,
      partner_pib: partner.pib
    },
    content,
    cause
  );
  const issuer = db.one<{ name: string; pib: string }>(
    'SELECT name, pib FROM companies WHERE id = :companyId',
    {
      companyId
    }
  )!;
  const document = { ...facts, ...content, issuer, partner };
  submitDelivery(db, { requestId: id, kind: 'RECEIPT', document, answers }, cause, receipt.exchange);
  return findAdvice(db, companyId, id);
}

/** Nobody can receive more than was sent; what isn't named wasn't taken. */
function takeIn(item: DespatchItem, accepted: Receipt['accepted']): DespatchItem {
  const quantity = accepted.find(({ id }) => id === item.id)?.accepted ?? 0;
  if (!isReceivable(item.quantity, quantity)) {
    throw new Refusal(422, 'RECEIPT_QUANTITY_INVALID', `More of ${item.name} was accepted than sent`, {
      details: { field: `items.${item.id}` }
    });
  }
  // Of 10 sent and 7 accepted, 3 are rejected; an item that isn't named counts as 0 accepted and
  // is rejected whole.
  const rejected = rejectedQuantity(item.quantity, quantity);
  return {
    ...item,
    accepted: String(toNumber(exact(quantity))),
    rejected: isAbove(rejected) ? String(toNumber(rejected)) : '0'
  };
}
