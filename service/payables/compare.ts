import type { ApMatch, ExceptionKind, MatchLine } from '#contract/payables.ts';
import {
  exact,
  isAbove,
  minus,
  moneyText,
  percentOf,
  plus,
  smaller,
  times,
  toCents,
  zero,
  type Exact
} from '#domain/money.ts';
import type { Database } from '../core/database.ts';
import { readContents, type InvoiceRow } from '../invoices/store.ts';
import {
  ByArticle,
  shareOut,
  toArticle,
  toPiles,
  unitPrice,
  type Charged,
  type Quantity
} from './articles.ts';
import { chargeOthers, findDeliveries, withoutCredited } from './deliveries.ts';
import type { CaseRow } from './store.ts';

/** What stands between an invoice and its posting. */
export type Finding = {
  kind: ExceptionKind;
  line: number | null;
  item_name: string;
  expected: string;
  actual: string;
  /** In cents. */
  difference: number | null;
};

/** Prices of up to a percent more are rounding and daily rates. */
const tolerated = exact('1');
/** How many earlier invoices are looked through for an article. */
const looksBack = 8;

/** Sets an invoice beside the deliveries that it names, and beside what the supplier charged for the same before. */
export function compareInvoice(db: Database, row: CaseRow): ApMatch & { findings: Finding[] } {
  const { invoice, items } = readArticles(db, row.invoice_id);
  const deliveries = findDeliveries(db, row, invoice.despatch_advices ?? []);
  // Notes and advances name amounts, not prices, and no goods of their own.
  const isInvoice = invoice.type === '380';
  const earlier = isInvoice ? findEarlier(db, row) : [];
  const findings: Finding[] = deliveries
    .filter(({ received }) => !received)
    .map(({ number }) => ({
      kind: 'receipt_missing',
      line: null,
      item_name: '',
      expected: number,
      actual: '',
      difference: null
    }));

  const isReceived = deliveries.every(({ received }) => received);
  const goods = isReceived ? deliveries.flatMap(({ received = [] }) => received) : [];
  const sentFor = shareGoods(
    deliveries.flatMap(({ sent }) => sent),
    items
  );
  const receivedFor = shareGoods(goods, items);
  const uncharged = toPiles(goods);
  const others = isInvoice ? chargeOthers(db, row, deliveries, uncharged) : [];
  const charged = isInvoice ? withoutCredited(db, row.invoice_id, items) : items;
  const unchargedFor = shareOut(uncharged, charged);
  const inAnyUnit = new ByArticle(
    toPiles(goods).map((pile) => ({ ...pile, unit: '', countedIn: pile.unit }))
  );

  const lines = items.map((item, place): MatchLine => {
    const price = unitPrice(item);
    const before = earlier.flatMap(({ number, items: known }) => {
      const same = known.find(item);
      return same ? [{ number, price: unitPrice(same) }] : [];
    })[0];
    const invoiced = exact(item.quantity);
    const sent = sentFor.get(item);
    const received = receivedFor.get(item);
    const found = (kind: ExceptionKind, expected: string, actual: string, cost?: Exact) =>
      findings.push({
        kind,
        line: place,
        item_name: item.name,
        expected,
        actual,
        difference: cost ? toCents(cost) : null
      });

    if (before && isAbove(price, plus(before.price, percentOf(before.price, tolerated)))) {
      const cost = times(minus(price, before.price), invoiced);
      found('price_differs', decimal(before.price), decimal(price), cost);
    }
    const kept = exact(charged[place]!.quantity);
    const left = unchargedFor.get(charged[place]!);
    // A credit note takes no goods.
    if (left && received && invoice.type !== '381' && isAbove(kept, left)) {
      const isBilledBefore = others.length > 0 && isAbove(smaller(kept, received), left);
      const kind = isBilledBefore ? 'billed_before' : 'quantity_differs';
      found(kind, decimal(left), decimal(kept), times(minus(kept, left), price));
    }
    // Whether five metres are two square kilometres only a person can say.
    const other = received || !isInvoice ? undefined : inAnyUnit.find({ ...item, unit: '' });
    if (other) {
      const [given, asked] = [
        `${decimal(other.left)} ${other.countedIn}`,
        `${decimal(invoiced)} ${item.unit}`
      ];
      found('quantity_differs', given, asked);
    }
    return {
      name: item.name,
      unit: item.jm,
      sent: sent ? decimal(sent) : null,
      received: received ? decimal(received) : null,
      invoiced: decimal(invoiced),
      earlier_price: before ? decimal(before.price) : null,
      earlier_invoice: before?.number ?? '',
      price: decimal(price),
      total: moneyText(item.total)
    };
  });
  return { lines, deliveries: deliveries.map(({ number }) => number), billed_on: others, findings };
}

/** An exact number as text, without zeros that say nothing beyond cents. */
function decimal({ units, scale }: Exact) {
  const digits = String(units < 0n ? -units : units).padStart(scale + 1, '0');
  const [whole, fraction] = [digits.slice(0, digits.length - scale), digits.slice(digits.length - scale)];
  const kept = fraction.replace(/0+$/, '');
  return `${units < 0n ? '-' : ''}${whole}${kept ? `.${kept}` : ''}`;
}

function readArticles(db: Database, invoiceId: string) {
  const { invoice, items } = readContents(db, invoiceId);
  return { invoice, items: items.map(toArticle) };
}

/** What was delivered for each line; the last line of an article shows what nobody has charged for, too. */
function shareGoods(goods: Quantity[], lines: Charged[]) {
  const piles = toPiles(goods);
  const shares = shareOut(piles, lines);
  const known = new ByArticle(lines);
  for (const pile of piles.filter(({ left }) => isAbove(left))) {
    const last = known.findLast(pile);
    if (last) shares.set(last, plus(shares.get(last) ?? zero, pile.left));
  }
  return shares;
}

/** The supplier's invoices before this one, the latest first. */
function findEarlier(db: Database, row: CaseRow) {
  const { invoice_date: date } = db.one<InvoiceRow>('SELECT invoice_date FROM invoices WHERE id = :id', {
    id: row.invoice_id
  })!;
  return db
    .all<{ id: string; invoice_number: string }>(
      `SELECT id, invoice_number FROM invoices
       WHERE company_id = :companyId AND sales_type = 'purchase' AND client_pib = :pib AND currency = :currency
         AND type = '380' AND e_invoice_status NOT IN ('Rejected', 'Storno')
         AND (invoice_date < :date OR invoice_date = :date AND id < :id)
       ORDER BY invoice_date DESC, id DESC LIMIT ${looksBack}`,
      {
        companyId: row.company_id,
        pib: row.supplier_pib,
        currency: row.currency,
        date,
        id: row.invoice_id
      }
    )
    .map(({ id, invoice_number: number }) => ({ number, items: new ByArticle(readArticles(db, id).items) }));
}
