import { computeAdvanceDeduction, remainingGroups } from '#domain/advances.ts';
import {
  computeLine,
  computeTotals,
  shownRounding,
  type InvoiceTotals,
  type StatedTotals
} from '#domain/invoice-lines.ts';
import { exact, isAbove, minus, rounded, sumOf, toNumber, zero, type Amount } from '#domain/money.ts';
import { normalizeUnitCode } from '#domain/units.ts';
import { factsOf, type Column, type Line } from './content.ts';
import type { DocumentFormats } from './formats.ts';
import type { PrintedInvoice, PrintedItem } from './printed-invoice.ts';
import type { DocumentWords } from './words.ts';

type Texts = { words: DocumentWords; formats: DocumentFormats };

/** The lines as the domain computes them, or as another program has, and the way from them to the amount. */
export function readAmounts(
  { invoice, items, stated, isDomestic }: PrintedInvoice,
  { words, formats }: Texts
) {
  const { money } = formats;
  const lines = items.map((item) => {
    const computed = computeLine(item, { isDomestic });
    return stated ? { ...computed, ...item, quantity: toNumber(exact(item.quantity)) } : computed;
  });
  const averageDiscount = invoice.is_foreign ? exact(invoice.average_discount) : zero;
  const totals = stated ?? computeTotals(items, { isDomestic, averageDiscount });
  const { payable, rows } = stated
    ? restOfStated(stated, invoice, { words, formats })
    : restAfterAdvances(invoice, totals, { words, formats });
  const sumOfLines = sumOf(lines.map((line) => line.total));
  const rateOf = (rate: Amount) => percentText(rate, formats);

  return {
    ...readLines(lines, { words, formats }),
    taxGroups: totals.groups.map(({ rate, base, tax }) => ({
      rate: rateOf(rate),
      base: money(base),
      tax: money(tax)
    })),
    sums: factsOf([
      ...(isAbove(averageDiscount)
        ? ([
            [words.lines, money(sumOfLines)],
            [
              `${words.discount} ${rateOf(averageDiscount)}`,
              money(rounded(minus(exact(totals.total), exact(sumOfLines))))
            ]
          ] as Row[])
        : []),
      [words.net, money(totals.total)],
      ...totals.groups.map(({ rate, base, tax }): Row => [
        `${words.tax} ${rateOf(rate)}${totals.groups.length > 1 ? ` (${money(base)})` : ''}`,
        money(tax)
      ]),
      [words.total, rows.length > 0 ? money(totals.total_to_pay) : ''],
      ...rows
    ]),
    payableAmount: payable,
    /** Some of it carries no tax, and the law wants to know why. */
    isExempt: totals.groups.some(({ rate }) => rate === 0)
  };
}

type Row = [label: string, amount: string];
type Rest = { payable: number; rows: Row[] };

/** What leads from the total to what is left to pay. */
function restAfterAdvances(
  { applied_advances: advances = [] }: PrintedInvoice['invoice'],
  totals: InvoiceTotals,
  { words, formats }: Texts
): Rest {
  const deduction = computeAdvanceDeduction(
    totals.total_to_pay,
    totals.groups,
    advances.map((advance) => ({ price: 0, tax: 0, ...advance }))
  );
  const { applied, payable } = deduction;
  if (applied.length === 0) return { payable, rows: [] };
  const rows = [
    ...applied.map((advance): Row => [
      `${words.advance} ${advance.invoice_number ?? ''}`.trim(),
      formats.money(rounded(minus(zero, exact(advance.total))))
    ]),
    // What the advances have not taxed yet.
    ...remainingGroups(deduction).flatMap(({ rate, base, tax }): Row[] => [
      [`${words.remaining} ${words.net} ${percentText(rate, formats)}`, formats.money(base)],
      [`${words.remaining} ${words.tax} ${percentText(rate, formats)}`, formats.money(tax)]
    ])
  ];
  return { payable, rows };
}

function restOfStated(
  stated: StatedTotals,
  { currency, applied_advances: advances = [] }: PrintedInvoice['invoice'],
  { words, formats: { money } }: Texts
): Rest {
  const deducted = sumOf(advances.map(({ total }) => total));
  const amounts: [string, number][] = [
    [words.advance, -deducted],
    [words.alreadyPaid, sumOf([deducted, -stated.prepaid])],
    [words.rounding, shownRounding(stated, currency)]
  ];
  const rows = amounts
    .filter(([, amount]) => amount !== 0)
    .map(([label, amount]): Row => [label, money(amount)]);
  return { payable: stated.payable, rows };
}

type ComputedItem = ReturnType<typeof computeLine<PrintedItem>>;

function readLines(items: ComputedItem[], { words, formats }: Texts): { columns: Column[]; lines: Line[] } {
  const { money, price, plainNumber } = formats;
  const hasDiscounts = items.some(({ discount }) => discount > 0);
  const columns: (Column & { of: (item: ComputedItem, index: number) => string })[] = [
    { title: words.place, of: (_, index) => String(index + 1) },
    { title: words.item, isText: true, isName: true, of: ({ name }) => name },
    { title: words.quantity, of: ({ quantity }) => plainNumber(quantity) },
    { title: words.unit, isText: true, of: ({ jm }) => words.units[normalizeUnitCode(jm)] ?? jm },
    { title: words.price, of: ({ jm_price: amount }) => price(toNumber(exact(amount))) },
    ...(hasDiscounts
      ? [{ title: words.discount, of: (item: ComputedItem) => discountText(item, formats) }]
      : []),
    { title: words.tax, of: ({ tax }) => percentText(tax, formats) },
    { title: words.net, of: ({ total }) => money(total) },
    { title: words.taxAmount, isDetail: true, of: ({ pdv }) => money(pdv) },
    { title: words.gross, isDetail: true, of: ({ total_with_pdv: total }) => money(total) }
  ];
  return {
    columns,
    lines: items.map((item, index) => ({
      cells: columns.map((column) => column.of(item, index)),
      details: detailsText(words, item.buyers_item_id, item.description)
    }))
  };
}

export const detailsText = ({ code: label }: DocumentWords, code = '', description = '') =>
  [code.trim() && `${label} ${code.trim()}`, description.trim()].filter(Boolean).join('\n');

const percentText = (rate: Amount, { plainNumber }: DocumentFormats) =>
  `${plainNumber(toNumber(exact(rate)))}%`;

/** As it was given: in percent or in money. */
function discountText({ discount, discount_pct: percent, ...item }: ComputedItem, formats: DocumentFormats) {
  if (discount === 0) return '';
  return isAbove(exact(item.allowance_charge_amount))
    ? formats.money(discount)
    : percentText(percent, formats);
}
