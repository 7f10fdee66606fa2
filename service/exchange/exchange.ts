import type { ExchangeBehaviour } from '#contract/exchange.ts';
import type { InvoiceDraftData, Seller } from '#contract/invoices.ts';
import type { ExchangeStatus } from '#domain/invoice-status.ts';
import type { Database } from '../core/database.ts';
import { beginningOf } from '../core/days.ts';
import { Refusal } from '../core/refusal.ts';

/** An invoice as it travels from seller to buyer. */
export type ExchangeDocument = InvoiceDraftData & {
  seller: Seller;
  /** In cents. */
  totalAmount: number;
  totalToPay: number;
  /** Other invoices at the exchange that this one refers to, by their ids there. */
  advances: { eInvoiceId: number; amount: number }[];
  corrects: number[];
};

export type ExchangeInvoice = {
  id: number;
  request_id: string;
  seller_pib: string;
  buyer_pib: string;
  status: ExchangeStatus;
  reason: string;
  changed_at: string;
};

/** What has happened to an invoice at the exchange. */
export type Move = ExchangeInvoice & { previous: ExchangeStatus };

const columns = 'id, request_id, seller_pib, buyer_pib, status, reason, changed_at';

/** How an invoice goes on by itself. Buyers who work with this service decide for themselves. */
const seconds = { Sending: 1, Sent: 2, Seen: 40, Approved: 120, Rejected: 120 };
type Step = keyof typeof seconds;

function nextStep(db: Database, { id, buyer_pib: pib, status }: ExchangeInvoice): Step | undefined {
  if (status === 'New') return 'Sending';
  if (status === 'Sending') return 'Sent';
  if (db.one(`SELECT 1 FROM companies WHERE pib = :pib AND region = 'rs'`, { pib })) return;
  if (status === 'Sent') return 'Seen';
  // One buyer in ten finds something wrong.
  if (status === 'Seen') return id % 10 === 0 ? 'Rejected' : 'Approved';
}

type Order = Required<Omit<ExchangeBehaviour, 'times'>>;

/**
 * Begins a conversation with the exchange, which may take its time. Answers how it will behave towards the next
 * invoice. This stands outside of the change that sends one: what a refusal undoes must not bring the order back.
 */
export async function reachExchange(db: Database): Promise<Order | undefined> {
  const order = takeOrder(db);
  if (order?.kind === 'slow') await new Promise((resolve) => setTimeout(resolve, order.milliseconds));
  return order;
}

/**
 * Hands an invoice to the exchange. Answers its id there, or nothing when the answer was lost: the exchange has the
 * invoice then, and its next news tells the id.
 */
export function submit(
  db: Database,
  requestId: string,
  document: ExchangeDocument,
  at: string,
  order?: Order
): number | undefined {
  if (order?.kind === 'unavailable') {
    throw new Refusal(503, 'EXCHANGE_UNAVAILABLE', 'Sistem e-faktura trenutno nije dostupan');
  }
  if (order?.kind === 'refuse') {
    throw new Refusal(422, 'EXCHANGE_REFUSED', order.reason || 'Sistem e-faktura je odbio fakturu');
  }
  const id = takeIn(db, requestId, document, 'New', at);
  schedule(db, findExchangeInvoice(db, id)!, at);
  return order?.kind === 'lose-answer' ? undefined : id;
}

/** Puts an invoice into the exchange's books as it stands. */
export function takeIn(
  db: Database,
  requestId: string,
  document: ExchangeDocument,
  status: ExchangeStatus,
  at: string
) {
  db.insert('exchange_invoices', {
    request_id: requestId,
    seller_pib: document.seller.pib,
    buyer_pib: document.invoice.client_pib,
    invoice_date: document.invoice.invoice_date,
    document: JSON.stringify(document),
    status,
    changed_at: at
  });
  return db.one<{ id: number }>('SELECT last_insert_rowid() AS id')!.id;
}

export const findExchangeInvoice = (db: Database, id: number) =>
  db.one<ExchangeInvoice>(`SELECT ${columns} FROM exchange_invoices WHERE id = :id`, { id });

/** A company's invoices that were written, or have changed, in a period. */
export const listInvoicesOf = (db: Database, pib: string, period: { from_date: string; to_date: string }) =>
  db.all<ExchangeInvoice>(
    `SELECT ${columns} FROM exchange_invoices
     WHERE (seller_pib = :pib OR buyer_pib = :pib)
       AND (invoice_date BETWEEN :from AND :to OR changed_at >= :beginning AND changed_at < :end)
       AND changed_at <= :now AND status NOT IN ('New', 'Sending')
     ORDER BY invoice_date, id`,
    {
      pib,
      from: period.from_date,
      to: period.to_date,
      beginning: beginningOf(period.from_date),
      end: beginningOf(period.to_date, 1),
      now: new Date().toISOString()
    }
  );

export function readDocument(db: Database, id: number) {
  const row = db.one<{ document: string }>('SELECT document FROM exchange_invoices WHERE id = :id', { id });
  return JSON.parse(row!.document) as ExchangeDocument;
}

/** Brings an invoice to a new status. Whoever calls passes the news on to the companies. */
export function move(
  db: Database,
  invoice: ExchangeInvoice,
  status: ExchangeStatus,
  at: string,
  reason = ''
): Move {
  const moved = { ...invoice, status, reason, changed_at: at };
  db.run('UPDATE exchange_invoices SET status = :status, reason = :reason, changed_at = :at WHERE id = :id', {
    id: invoice.id,
    status,
    reason,
    at
  });
  schedule(db, moved, at);
  return { ...moved, previous: invoice.status };
}

function schedule(db: Database, invoice: ExchangeInvoice, at: string) {
  const next = nextStep(db, invoice);
  db.run('UPDATE exchange_invoices SET next_status = :next, next_at = :nextAt WHERE id = :id', {
    id: invoice.id,
    next,
    nextAt: next && new Date(Date.parse(at) + seconds[next] * 1000).toISOString()
  });
}

/** The invoice that goes on next by itself, and when. */
export const findNextStep = (db: Database) =>
  db.one<ExchangeInvoice & { next_status: ExchangeStatus; next_at: string }>(
    `SELECT ${columns}, next_status, next_at FROM exchange_invoices
     WHERE next_at IS NOT NULL ORDER BY next_at LIMIT 1`
  );

export function orderBehaviour(
  db: Database,
  { kind, times = 1, reason = '', milliseconds = 5000 }: ExchangeBehaviour
) {
  db.insert('exchange_orders', { kind, times, reason, milliseconds });
}

function takeOrder(db: Database) {
  const order = db.one<Order & { id: number }>('SELECT * FROM exchange_orders ORDER BY id LIMIT 1');
  if (!order) return;
  db.run('UPDATE exchange_orders SET times = times - 1 WHERE id = :id', { id: order.id });
  db.run('DELETE FROM exchange_orders WHERE times <= 0');
  return order;
}
