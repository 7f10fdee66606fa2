import type { InvoiceDraftData, InvoiceItem } from '#contract/invoices.ts';
import type { ApMatch, ExceptionKind, MatchLine } from '#contract/payables.ts';
import {
  exact,
  fromCents,
  isAbove,
  minus,
  moneyText,
  percentOf,
  plus,
  times,
  toCents,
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
  const contents = readContents(db, row.invoice_id);
  const deliveries = findDeliveries(db, row, contents.invoice.despatch_advices ?? []);
  // Notes and advances name amounts, not prices.
  const earlier = contents.invoice.type === '380' ? findEarlier(db, row) : [];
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

  const lines = contents.items.map((item, place): MatchLine => {
    const price = unitPrice(item);
    const before = earlier.flatMap(({ number, items }) => {
      const same = items.find((known) => known.jm === item.jm && isSameArticle(known, item));
      return same ? [{ number, price: unitPrice(same) }] : [];
    })[0];
    const sent = sumOf(
      deliveries.map((delivery) => delivery.sent),
      item
    );
    const isReceived = deliveries.length > 0 && deliveries.every(({ received }) => received);
    const received = isReceived
      ? sumOf(
          deliveries.map((delivery) => delivery.received!),
          item
        )
      : undefined;
    const invoiced = exact(item.quantity);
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

type Article = { name: string; sifra?: string };
const isSameArticle = (one: Article, other: Article) =>
  one.sifra && other.sifra ? one.sifra === other.sifra : foldText(one.name) === foldText(other.name);

type Delivered = Article & { quantity: string };

function sumOf(documents: Delivered[][], item: Article) {
  const found = documents.flat().filter((delivered) => isSameArticle(delivered, item));
  return found.length > 0 ? plus(...found.map(({ quantity }) => exact(quantity))) : undefined;
}

/** The deliveries that an invoice names, as this company knows them. Unanswered ones lack what was received. */
function findDeliveries(
  db: Database,
  { company_id: companyId, supplier_pib: pib }: CaseRow,
  named: NonNullable<InvoiceDraftData['invoice']['despatch_advices']>
) {
  return named.flatMap(({ number = '', doc_kind: kind }) => {
    const find = (condition: string, value: string) =>
      db.one<AdviceRow>(
        `SELECT * FROM despatch_advices
         WHERE company_id = :companyId AND partner_pib = :pib AND ${condition} AND status <> 'Cancelled'`,
        { companyId, pib, value }
      );
    const known = find(
      kind === 'RECEIPT'
        ? "doc_kind = 'RECEIPT' AND number = :value"
        : "doc_kind = 'DESPATCH' AND number = :value",
      number
    );
    const answer = known?.answer_id ? find('id = :value', known.answer_id) : undefined;
    const [despatch, receipt] = kind === 'RECEIPT' ? [answer, known] : [known, answer];
    const itemsOf = (advice: AdviceRow, isReceipt: boolean): Delivered[] =>
      readContent(advice).items.map((item) => ({
        name: item.name,
        sifra: item.SellersItemID,
        quantity: isReceipt ? (item.accepted ?? item.quantity) : item.quantity
      }));
    return [
      {
        number,
        sent: despatch ? itemsOf(despatch, false) : [],
        received: receipt && itemsOf(receipt, true)
      }
    ];
  });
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
    .map(({ id, invoice_number: number }) => ({ number, items: readContents(db, id).items }));
}
