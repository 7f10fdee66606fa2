import type { InvoiceDraftData } from '#contract/invoices.ts';
import { exact, isAbove, minus, percentOf, zero } from '#domain/money.ts';
import { foldText } from '#domain/search-text.ts';
import type { Database } from '../core/database.ts';
import { during } from '../core/events.ts';
import '../invoices/events.ts';
import { readContent, type AdviceRow } from '../despatch/store.ts';
import { readContents } from '../invoices/store.ts';
import {
  ByArticle,
  comparedUnit,
  shareOut,
  toArticle,
  toPiles,
  unitPrice,
  type Charged,
  type Pile,
  type Quantity
} from './articles.ts';
import type { CaseRow } from './store.ts';

type Named = NonNullable<InvoiceDraftData['invoice']['despatch_advices']>;
type Supplied = Pick<CaseRow, 'company_id' | 'supplier_pib'>;

/** More invoices over the same goods aren't looked through. */
const mostInvoices = 50;
/** Nobody pays the others. */
const stands = "status NOT IN ('void', 'storno') AND e_invoice_status NOT IN ('Rejected', 'Storno')";

/** By which deliveries invoices are found again, whether they have a case or were decided on long ago. */
export const keepNamed = (which: string) =>
  `INSERT INTO ap_named_deliveries (invoice_id, company_id, supplier_pib, kind, number)
   SELECT invoices.id, company_id, client_pib, advice.value ->> 'doc_kind', advice.value ->> 'number'
   FROM invoices JOIN invoice_contents ON invoice_id = invoices.id,
     json_each(request_data, '$.invoice.despatch_advices') AS advice
   WHERE ${which} AND sales_type = 'purchase' AND invoices.type = '380' AND advice.value ->> 'number' <> ''
   ON CONFLICT DO NOTHING`;
export const keepNamedOf = (db: Database, invoiceId: string) =>
  db.run(keepNamed('invoices.id = :invoiceId'), { invoiceId });

during('invoice.received', (db, { invoiceId }) => void keepNamedOf(db, invoiceId));
during('invoice.caught-up', (db, { invoiceId }) => void keepNamedOf(db, invoiceId));

/** The deliveries that an invoice names, as this company knows them. Unanswered ones lack what was received. */
export function findDeliveries(
  db: Database,
  { company_id: companyId, supplier_pib: pib }: Supplied,
  named: Named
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
    const itemsOf = (advice: AdviceRow, isReceipt: boolean): Quantity[] =>
      readContent(advice).items.map((item) => ({
        folded: foldText(item.name),
        unit: comparedUnit(item.unit),
        sifra: item.SellersItemID,
        quantity: isReceipt ? (item.accepted ?? item.quantity) : item.quantity
      }));
    return {
      id: despatch?.id ?? receipt?.id ?? `${kind} ${number}`,
      number,
      /** By which other invoices may name it. */
      names: [
        { kind, number },
        ...(despatch ? [{ kind: 'DESPATCH', number: despatch.number }] : []),
        ...(receipt ? [{ kind: 'RECEIPT', number: receipt.number }] : [])
      ],
      sent: despatch ? itemsOf(despatch, false) : [],
      received: receipt && itemsOf(receipt, true)
    };
  });
  // An invoice may name a delivery by its dispatch advice and by its receipt advice.
  return [...new Map(found.map((delivery) => [delivery.id, delivery])).values()];
}
type Delivery = ReturnType<typeof findDeliveries>[number];

/**
 * Takes from the received goods what other invoices charge for, and answers the numbers of those that do. Whoever came
 * first has the goods, or was approved first.
 */
export function chargeOthers(db: Database, row: CaseRow, deliveries: Delivery[], goods: Pile[]) {
  if (goods.length === 0) return [];
  const others = db.all<{ id: string; invoice_number: string }>(
    `SELECT DISTINCT invoices.id, invoices.invoice_number
     FROM json_each(:names) AS name CROSS JOIN ap_named_deliveries AS named
       ON named.company_id = :companyId AND named.supplier_pib = :pib
         AND named.kind = name.value ->> 'kind' AND named.number = name.value ->> 'number'
     JOIN invoices ON invoices.id = named.invoice_id
     LEFT JOIN ap_cases ON ap_cases.invoice_id = invoices.id
     WHERE invoices.id <> :id AND ${stands}
       AND (ap_cases.state IN ('posting', 'posted')
         OR (invoices.created_at, invoices.id) < (SELECT created_at, id FROM invoices WHERE id = :id))
     ORDER BY invoices.created_at, invoices.id LIMIT ${mostInvoices}`,
    {
      names: JSON.stringify(deliveries.flatMap(({ names }) => names)),
      companyId: row.company_id,
      pib: row.supplier_pib,
      id: row.invoice_id
    }
  );
  const charging = others.filter(({ id }) => {
    const { invoice, items } = readContents(db, id);
    const elsewhere = findDeliveries(db, row, invoice.despatch_advices ?? []).filter(
      (delivery) => !deliveries.some((known) => known.id === delivery.id)
    );
    // What only the other invoice names is what it charges for first.
    const lines = withoutCredited(db, id, items.map(toArticle));
    const found = shareOut(toPiles(elsewhere.flatMap(({ sent, received = sent }) => received)), lines);
    const taken = shareOut(
      goods,
      lines.map((line) => lessBy(line, found.get(line)))
    );
    return [...taken.values()].some((share) => isAbove(share));
  });
  return charging.map(({ invoice_number: number }) => number);
}

const lessBy = <Line extends Quantity>(line: Line, share = zero) => ({
  ...line,
  quantity: minus(exact(line.quantity), share)
});

/** The lines of an invoice less the goods that its credit notes give back. One that only lowers prices gives back none. */
export function withoutCredited(db: Database, invoiceId: string, lines: Charged[]): Quantity[] {
  // A note over several invoices counts for the first of them.
  const notes = db.all<{ id: string }>(
    `SELECT invoices.id FROM invoice_links AS link JOIN invoices ON invoices.id = invoice_id
     WHERE target_id = :invoiceId AND link_type = 'corrects' AND type = '381' AND ${stands}
       AND link.id = (SELECT MIN(id) FROM invoice_links WHERE invoice_id = invoices.id AND link_type = 'corrects')`,
    { invoiceId }
  );
  if (notes.length === 0) return lines;
  const charged = new ByArticle(lines);
  const returned = notes
    .flatMap(({ id }) => readContents(db, id).items.map(toArticle))
    .filter((item) => {
      const line = charged.find(item);
      return line && !isAbove(percentOf(unitPrice(line), exact(99)), unitPrice(item));
    });
  const shares = shareOut(toPiles(returned), lines);
  return lines.map((line) => lessBy(line, shares.get(line)));
}
