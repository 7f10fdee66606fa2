/*
 * Carries each change of a delivery at the exchange into the dispatch and receipt advices kept
 * here. The issuer's row is brought up to date first, then the rows of those who received the
 * document; if it is sent and nobody has it yet, the companies with the partner's pib get a row of
 * their own. Receipt advices are tied to the dispatch advice that they answer. A company hears of
 * a step through an event, unless the step was its own deed.
 */
import type { DespatchStatus } from '#domain/despatch.ts';
import type { Database } from '../core/database.ts';
import { during, emit } from '../core/events.ts';
import { readDelivery, type Delivery, type DeliveryCause } from '../exchange/deliveries.ts';
import type { DespatchNews } from './events.ts';
import { addAdvice, changeAdvice, readContent, type AdviceRow } from './store.ts';

during('exchange.delivery', passOn);

/** Brings news of the exchange into the books of both companies, where they are kept here. */
function passOn(db: Database, { delivery, cause }: { delivery: Delivery; cause: DeliveryCause }) {
  // A new row may not know its id at the exchange yet, so it is also found by the id with which it
  // was submitted; follow then stores the other.
  const issued = db.one<AdviceRow>(
    `SELECT * FROM despatch_advices WHERE direction = 'OUT' AND (id = :requestId OR api_document_id = :id)`,
    { requestId: delivery.request_id, id: delivery.id }
  );
  if (issued) follow(db, issued, delivery, cause);

  const received = db.all<AdviceRow>(
    "SELECT * FROM despatch_advices WHERE direction = 'IN' AND api_document_id = :id",
    { id: delivery.id }
  );
  for (const row of received) follow(db, row, delivery, cause);
  // The check for existing rows keeps repeated news of a sent document from adding it twice.
  if (delivery.status === 'Sent' && received.length === 0) {
    const companies = db.all<{ id: string }>("SELECT id FROM companies WHERE pib = :pib AND region = 'rs'", {
      pib: delivery.partner_pib
    });
    for (const { id } of companies) receive(db, id, delivery, cause);
  }
}

function follow(db: Database, row: AdviceRow, delivery: Delivery, cause: DeliveryCause) {
  const status = statusFor(row, delivery);
  // News may come without a new status, for instance when transport starts. The row is still
  // updated then, but no event goes out.
  const isStep = status !== row.status;
  const ownDeed = cause.companyId === row.company_id;
  changeAdvice(
    db,
    row,
    {
      api_document_id: delivery.id,
      status,
      transport_start_date: delivery.transport_started_at,
      ...(isStep && status === 'Delivered' && becomeDelivered(row, cause, ownDeed))
    },
    { at: cause.at, reason: cause.reason, userName: ownDeed ? cause.userName : '' }
  );
  if (delivery.kind === 'RECEIPT' && row.answer_id === null) linkAnswer(db, row, delivery);
  const news = isStep && !ownDeed && newsOf(row, status);
  if (news) emit(db, news, { companyId: row.company_id, adviceId: row.id });
}

/** Puts another company's document into the books of its partner. */
function receive(db: Database, companyId: string, delivery: Delivery, { at }: DeliveryCause) {
  // These fields have columns of their own, so they are kept out of the content. The partner is
  // dropped, as it is the company whose books these are.
  const { number, issue_date: date, issuer, partner: _partner, ...content } = readDelivery(db, delivery.id);
  const id = addAdvice(
    db,
    {
      company_id: companyId,
      api_document_id: delivery.id,
      number,
      doc_kind: delivery.kind,
      direction: 'IN',
      status: 'Received',
      issue_date: date,
      partner_name: issuer.name,
      partner_pib: issuer.pib,
      transport_start_date: delivery.transport_started_at
    },
    content,
    { at }
  );
  if (delivery.kind === 'RECEIPT') linkAnswer(db, { id, company_id: companyId, direction: 'IN' }, delivery);
  const news = delivery.kind === 'RECEIPT' ? 'receipt.received' : 'despatch.received';
  emit(db, news, { companyId, adviceId: id });
}

/**
 * In each company's books, the receipt advice and the dispatch advice that it answers name each other. Who moves goods
 * between places of his own has both sides of both.
 */
function linkAnswer(
  db: Database,
  receipt: Pick<AdviceRow, 'id' | 'company_id' | 'direction'>,
  { answers }: Delivery
) {
  // A receipt that went out answers a dispatch that came in, and the reverse. The direction picks
  // the right row where a company holds both sides.
  const despatch = db.one<{ id: string }>(
    `SELECT id FROM despatch_advices
     WHERE api_document_id = :answers AND company_id = :companyId AND direction <> :direction`,
    { answers, companyId: receipt.company_id, direction: receipt.direction }
  );
  if (!despatch) return;
  db.update('despatch_advices', receipt.id, { answer_id: despatch.id });
  db.update('despatch_advices', despatch.id, { answer_id: receipt.id });
}

/** What the issuer has sent, the partner has received; from then on both say the same. */
const statusFor = ({ direction }: AdviceRow, { status }: Delivery): DespatchStatus =>
  status === 'New' ? 'Created' : status === 'Sent' && direction === 'IN' ? 'Received' : status;

/**
 * Returns the further fields to change when a dispatch becomes delivered: either a cleared answer
 * or the content with its arrival.
 */
function becomeDelivered(row: AdviceRow, { at, happenedAt = at, userName }: DeliveryCause, ownDeed: boolean) {
  // The goods were there before; their rejected receipt advice makes room for another one.
  if (row.status === 'DeliveryConfirmed') return { answer_id: null };
  // If another company reported the arrival, the name is undefined, and JSON.stringify leaves it
  // out.
  const arrival = { received_at: happenedAt, received_by: ownDeed ? userName : undefined };
  return { content: JSON.stringify({ ...readContent(row), ...arrival }) };
}

/**
 * The receiver of a dispatch hears of its cancellation, the sender of its delivery; other steps
 * give no event.
 */
function newsOf({ doc_kind: kind, direction }: AdviceRow, status: DespatchStatus): DespatchNews | undefined {
  if (kind === 'RECEIPT') {
    return status === 'Accepted'
      ? 'receipt.accepted'
      : status === 'Rejected'
        ? 'receipt.rejected'
        : undefined;
  }
  if (direction === 'IN') return status === 'Cancelled' ? 'despatch.cancelled' : undefined;
  return status === 'Delivered' ? 'despatch.delivered' : undefined;
}
