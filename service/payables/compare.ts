import type { InvoiceDraftData, InvoiceItem } from '#contract/invoices.ts';
import type { ApMatch, ExceptionKind, MatchLine } from '#contract/payables.ts';
import {
  exact,
  fromCents,
  isAbove,
  larger,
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
import { foldText } from '#domain/search-text.ts';
import type { Database } from '../core/database.ts';
import { readContent, type AdviceRow } from '../despatch/store.ts';
import { readContents, type InvoiceRow } from '../invoices/store.ts';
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
  // Notes and advances name amounts, not prices.
  const earlier = invoice.type === '380' ? findEarlier(db, row) : [];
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

  const isReceived = deliveries.length > 0 && deliveries.every(({ received }) => received);
  const sentFor = shareOut(
    deliveries.flatMap(({ sent }) => sent),
    items
  );
  const receivedFor = shareOut(isReceived ? deliveries.flatMap(({ received = [] }) => received) : [], items);

  const lines = items.map((item, place): MatchLine => {
    const price = unitPrice(item);
    const before = earlier.flatMap(({ number, items: charged }) => {
      const same = charged.find((known) => known.jm === item.jm && isSameArticle(known, item));
      return same ? [{ number, price: unitPrice(same) }] : [];
    })[0];
    const invoiced = exact(item.quantity);
    const sent = sentFor.get(item);
    const received = receivedFor.get(item);
    const found = (kind: ExceptionKind, expected: Exact, actual: Exact, cost: Exact) =>
      findings.push({
        kind,
        line: place,
        item_name: item.name,
        expected: decimal(expected),
        actual: decimal(actual),
        difference: toCents(cost)
      });

    if (before && isAbove(price, plus(before.price, percentOf(before.price, tolerated)))) {
      found('price_differs', before.price, price, times(minus(price, before.price), invoiced));
    }
    if (received && isAbove(invoiced, received)) {
      found('quantity_differs', received, invoiced, times(minus(invoiced, received), price));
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
  return { lines, deliveries: deliveries.map(({ number }) => number), findings };
}

/** Without tax and less its discount, in cents. */
function unitPrice({ total, quantity }: Pick<InvoiceItem, 'total' | 'quantity'>): Exact {
  const { units, scale } = exact(quantity);
  if (units === 0n) return exact(total);
  const wanted = BigInt(toCents(total)) * 10n ** BigInt(scale);
  return fromCents(Number((2n * wanted + units) / (2n * units)));
}

/** An exact number as text, without zeros that say nothing beyond cents. */
function decimal({ units, scale }: Exact) {
  const digits = String(units < 0n ? -units : units).padStart(scale + 1, '0');
  const [whole, fraction] = [digits.slice(0, digits.length - scale), digits.slice(digits.length - scale)];
  const kept = fraction.replace(/0+$/, '');
  return `${units < 0n ? '-' : ''}${whole}${kept ? `.${kept}` : ''}`;
}

/** `folded` is the name as it is compared. */
type Article = { folded: string; sifra?: string };
const toArticle = <Item extends { name: string }>(item: Item) => ({ ...item, folded: foldText(item.name) });

function readArticles(db: Database, invoiceId: string) {
  const { invoice, items } = readContents(db, invoiceId);
  return { invoice, items: items.map(toArticle) };
}

const hasSameCode = (one: Article, other: Article) => Boolean(one.sifra) && one.sifra === other.sifra;
const isSameArticle = (one: Article, other: Article) =>
  one.sifra && other.sifra ? hasSameCode(one, other) : one.folded === other.folded;

type Line = Article & Pick<InvoiceItem, 'quantity'>;
type Delivered = Article & { quantity: string };

/**
 * What was delivered for each line; a line whose article was in no delivery has nothing. Lines of one article share it
 * in their order, and the last of them shows what nobody has charged for.
 */
function shareOut(delivered: Delivered[], lines: Line[]) {
  const shares = new Map<Line, Exact>();
  const piles = delivered.map((article) => ({ ...article, left: exact(article.quantity) }));
  const give = (line: Line, pile: (typeof piles)[number], quantity: Exact) => {
    pile.left = minus(pile.left, quantity);
    shares.set(line, plus(shares.get(line) ?? zero, quantity));
  };
  // Several articles may have one name, so whoever names the code comes first.
  for (const isMeant of [hasSameCode, isSameArticle]) {
    for (const line of lines) {
      for (const pile of piles.filter((known) => isMeant(known, line))) {
        // A line below zero takes back money, and no goods.
        const wanted = larger(zero, minus(exact(line.quantity), shares.get(line) ?? zero));
        give(line, pile, smaller(pile.left, wanted));
      }
    }
  }
  for (const pile of piles.filter(({ left }) => isAbove(left))) {
    const last = lines.findLast((line) => isSameArticle(pile, line));
    if (last) give(last, pile, pile.left);
  }
  return shares;
}

/** The deliveries that an invoice names, as this company knows them. Unanswered ones lack what was received. */
function findDeliveries(
  db: Database,
  { company_id: companyId, supplier_pib: pib }: CaseRow,
  named: NonNullable<InvoiceDraftData['invoice']['despatch_advices']>
) {
  const found = named.map(({ number = '', doc_kind: kind }) => {
    const find = (condition: string, value: string) =>
      db.one<AdviceRow>(
        `SELECT * FROM despatch_advices
         WHERE company_id = :companyId AND partner_pib = :pib AND ${condition} AND status <> 'Cancelled'`,
        { companyId, pib, value }
      );
    const known = find(
      kind === 'RECEIPT'
        ? "doc_kind = 'RECEIPT' AND direction = 'OUT' AND number = :value"
        : "doc_kind = 'DESPATCH' AND direction = 'IN' AND number = :value",
      number
    );
    const answer = known?.answer_id ? find('id = :value', known.answer_id) : undefined;
    const [despatch, receipt] = kind === 'RECEIPT' ? [answer, known] : [known, answer];
    const itemsOf = (advice: AdviceRow, isReceipt: boolean): Delivered[] =>
      readContent(advice).items.map((item) => ({
        folded: foldText(item.name),
        sifra: item.SellersItemID,
        quantity: isReceipt ? (item.accepted ?? item.quantity) : item.quantity
      }));
    return {
      id: despatch?.id ?? receipt?.id ?? `${kind} ${number}`,
      number,
      sent: despatch ? itemsOf(despatch, false) : [],
      received: receipt && itemsOf(receipt, true)
    };
  });
  // An invoice may name a delivery by its dispatch advice and by its receipt advice.
  return [...new Map(found.map((delivery) => [delivery.id, delivery])).values()];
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
    .map(({ id, invoice_number: number }) => ({ number, items: readArticles(db, id).items }));
}
