import {
  computeLine,
  computeTotals,
  joinTaxGroups,
  mostRounded,
  type InvoiceTotals,
  type LineInput,
  type StatedTotals
} from './invoice-lines.ts';
import { exact, isAbove, larger, readExact, smaller, sumOf, toNumber, zero, type Amount } from './money.ts';
import { taxCategoryForRate } from './tax.ts';

/** A line of a supplier's invoice while it is reviewed; its discount is a percentage. */
type ReviewedLine = {
  name: string;
  quantity: Amount;
  jm_price: Amount;
  discount: Amount;
  tax: string;
  tax_category: string;
  total: number;
  pdv: number;
};

/** The line as invoices hold it. */
export const invoiceLineOf = ({
  jm_price,
  quantity,
  discount,
  tax,
  tax_category
}: Omit<ReviewedLine, 'name' | 'total' | 'pdv'>): LineInput => ({
  jm_price: toNumber(exact(jm_price)),
  quantity: toNumber(exact(quantity)),
  discount_pct: toNumber(larger(zero, smaller(exact(discount), exact(100)))),
  tax: toNumber(exact(tax)),
  tax_category
});

/** What follows from a line's quantity, price, discount and rate. */
export function recomputeCandidateLine<Line extends ReviewedLine>(line: Line): Line {
  const category = taxCategoryForRate(line.tax, line.tax_category);
  // Elsewhere a missing quantity is one; here it isn't typed yet.
  const { total, pdv } = isAbove(exact(line.quantity))
    ? computeLine(invoiceLineOf({ ...line, tax_category: category }), { isDomestic: false })
    : { total: 0, pdv: 0 };
  return { ...line, tax_category: category, total, pdv };
}

/** What a document says of its own sums, and what its lines came to when they were read. */
export type SourceTotals = StatedTotals & {
  lines: Pick<InvoiceTotals, 'total' | 'pdv'> & Partial<Pick<InvoiceTotals, 'groups'>>;
};

type ReviewedSums = { items: readonly ReviewedLine[]; stated?: SourceTotals };

export const totalsOfLines = (items: readonly ReviewedLine[]) =>
  computeTotals(items.filter(({ quantity }) => isAbove(exact(quantity))).map(invoiceLineOf), {
    isDomestic: false
  });

/** A document's own sums hold, and change by as much as its lines do. */
export function totalsOfReviewed({ items, stated }: ReviewedSums): StatedTotals {
  const reckoned = totalsOfLines(items);
  if (!stated) return { ...reckoned, prepaid: 0, payable: reckoned.total_to_pay };
  const { lines: read, ...own } = stated;
  const lackOf = ({ total, pdv }: typeof read) => Math.abs(sumOf([own.total_to_pay, -total, -pdv]));
  const isUnchanged = reckoned.total === read.total && reckoned.pdv === read.pdv;
  // Lines that weren't all read, and now are.
  const isCompleted = lackOf(read) >= mostRounded && lackOf(reckoned) < mostRounded;
  if (isUnchanged || isCompleted) return own;
  const total = sumOf([own.total, reckoned.total, -read.total]);
  const pdv = sumOf([own.pdv, reckoned.pdv, -read.pdv]);
  const total_to_pay = sumOf([total, pdv]);
  const before = (read.groups ?? own.groups).map((group) => ({
    ...group,
    base: -group.base,
    tax: -group.tax
  }));
  return {
    groups: joinTaxGroups([...own.groups, ...reckoned.groups, ...before]).filter(
      ({ base, tax }) => base || tax
    ),
    total,
    pdv,
    total_to_pay,
    prepaid: own.prepaid,
    payable: sumOf([own.payable, total_to_pay, -own.total_to_pay])
  };
}

type Reviewed = {
  client_firm_name: string;
  invoice_number: string;
  invoice_date: string;
  invoice_due_date: string;
  currency: string;
  items: readonly ReviewedLine[];
};

export type ReviewFault =
  | 'requiredField'
  | 'invalidCurrency'
  | 'foreignCurrencyOnly'
  | 'itemRequired'
  | 'validAmount'
  | 'invalidDate';

export const isInvoiceDay = (text: string) =>
  /^(19[89]|20\d)\d-\d\d-\d\d$/.test(text) && new Date(`${text}T00:00Z`).toJSON()?.slice(0, 10) === text;

/** ISO 4217 has three letters; the browser knows which of them are in use. */
const isCurrency = (code: string) => Intl.supportedValuesOf('currency').includes(code);

/** What keeps a reviewed invoice out of the books, by the field's name; lines are "items.0.quantity". */
export function findReviewFaults(invoice: Reviewed, region: 'rs' | 'eu' = 'rs'): Record<string, ReviewFault> {
  const faults: Record<string, ReviewFault> = {};
  for (const field of ['client_firm_name', 'invoice_number', 'invoice_date'] as const) {
    if (!invoice[field].trim()) faults[field] = 'requiredField';
  }
  for (const field of ['invoice_date', 'invoice_due_date'] as const) {
    if (invoice[field] && !isInvoiceDay(invoice[field])) faults[field] = 'invalidDate';
  }
  const currency = invoice.currency.trim().toUpperCase();
  if (!currency) faults.currency = 'requiredField';
  // In Serbia, what is charged in dinars comes by the exchange.
  else if (currency === 'RSD' && region === 'rs') faults.currency = 'foreignCurrencyOnly';
  else if (!isCurrency(currency)) faults.currency = 'invalidCurrency';

  if (invoice.items.length === 0) faults.items = 'itemRequired';
  for (const [index, { name, quantity, jm_price: price, discount, tax }] of invoice.items.entries()) {
    const fault = (field: string, kind: ReviewFault) => (faults[`items.${index}.${field}`] = kind);
    if (!name.trim()) fault('name', 'requiredField');
    if (!isAbove(readExact(quantity) ?? zero)) fault('quantity', 'validAmount');
    if (!isWithin(price)) fault('jm_price', 'validAmount');
    if (!isWithin(discount || 0, 100)) fault('discount', 'validAmount');
    if (!isWithin(tax || 0, 100)) fault('tax', 'validAmount');
  }
  return faults;
}

function isWithin(amount: Amount, most = 1e12) {
  const read = readExact(amount);
  return read !== undefined && !isAbove(zero, read) && !isAbove(read, exact(most));
}
