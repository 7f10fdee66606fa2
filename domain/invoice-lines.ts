import {
  exact,
  isAbove,
  larger,
  minus,
  percentOf,
  plus,
  readExact,
  rounded,
  smaller,
  sumOf,
  times,
  toNumber,
  zero,
  type Amount,
  type Exact
} from './money.ts';

/** What the arithmetic reads of an invoice line; the records of forms, templates and service hold more. */
export type LineInput = {
  jm_price: Amount;
  quantity: Amount;
  tax_category: string;
  tax: Amount;
  discount_pct?: Amount;
  allowance_charge_amount?: Amount;
};

/** The amounts that follow from a line, each rounded once. */
export type LineAmounts = { discount: number; total: number; pdv: number; total_with_pdv: number };

/** What an invoice charges at one tax category and rate. */
export type TaxGroup = { category: string; rate: number; base: number; tax: number };

export type InvoiceTotals = {
  groups: TaxGroup[];
  /** Without tax. */
  total: number;
  pdv: number;
  /** With tax, before any advance. */
  total_to_pay: number;
};

/** What an invoice comes to by its own word: whoever wrote it has rounded in his way, and nothing is computed anew. */
export type StatedTotals = InvoiceTotals & {
  /** Of that, what the buyer has paid before. */
  prepaid: number;
  /** What is left of it, rounded to whole coins where that is usual. */
  payable: number;
};

type LineRules = {
  /** On domestic invoices category "N" corrects: its lines count once, negatively, without any discount. */
  isDomestic?: boolean;
};

/** A line of category "N" takes back what was charged before. */
export const isCorrection = (category: string, { isDomestic = true }: LineRules = {}) =>
  isDomestic && category === 'N';

/** A quantity that a line can't have becomes 1, and a correction's is always -1. */
function lineQuantity(line: Pick<LineInput, 'quantity' | 'tax_category'>, rules?: LineRules): Exact {
  if (isCorrection(line.tax_category, rules)) return exact(-1);
  const quantity = exact(line.quantity);
  return quantity.units === 0n ? exact(1) : quantity;
}

function lineShares(line: LineInput, rules?: LineRules) {
  const base = times(exact(line.jm_price), lineQuantity(line, rules));
  const allowance = isCorrection(line.tax_category, rules) ? zero : lineAllowance(line, base);
  const net = isCorrection(line.tax_category, rules) ? base : larger(zero, minus(base, allowance));
  return { allowance, net, vat: percentOf(net, exact(line.tax)) };
}

/** A discount in money counts before one in percent, and neither takes more than the line is worth. */
function lineAllowance(line: LineInput, base: Exact) {
  const amount = exact(line.allowance_charge_amount);
  const allowance = isAbove(amount) ? amount : percentOf(base, exact(line.discount_pct));
  return larger(zero, smaller(allowance, base));
}

/** The line with its quantity put right and its amounts written in. */
export function computeLine<Line extends LineInput>(line: Line, rules?: LineRules) {
  const { allowance, net, vat } = lineShares(line, rules);
  const amounts: LineAmounts = {
    discount: rounded(allowance),
    total: rounded(net),
    pdv: rounded(vat),
    total_with_pdv: rounded(plus(net, vat))
  };
  return { ...line, quantity: toNumber(lineQuantity(line, rules)), ...amounts };
}

export type PlainLineFault =
  | 'name_required'
  | 'price_negative'
  | 'quantity_positive'
  | 'discount_range'
  | 'allowance_too_large'
  | 'tax_range';

const isPercentage = (value: Amount) => {
  const percent = readExact(value);
  return percent !== undefined && !isAbove(zero, percent) && !isAbove(percent, exact(100));
};

/** What no invoice line can be, at home or abroad. The national exchange asks for more. */
export function findLineFault(
  line: LineInput & { name: string },
  rules?: LineRules
): PlainLineFault | undefined {
  if (!line.name.trim()) return 'name_required';
  const price = readExact(line.jm_price);
  if (!price || isAbove(zero, price)) return 'price_negative';
  if (isCorrection(line.tax_category, rules)) return;
  const quantity = exact(line.quantity);
  if (!isAbove(quantity)) return 'quantity_positive';
  if (!isPercentage(line.discount_pct || 0)) return 'discount_range';
  if (isAbove(exact(line.allowance_charge_amount), times(price, quantity))) return 'allowance_too_large';
  if (!isPercentage(line.tax)) return 'tax_range';
}

/**
 * What the lines come to, as every reader of the invoice can work it out again: the base from the shown lines, the tax
 * from the base. A discount over the whole invoice lowers every tax group alike.
 */
export function computeTotals(
  lines: readonly LineInput[],
  { averageDiscount, ...rules }: LineRules & { averageDiscount?: Amount } = {}
): InvoiceTotals {
  const remaining = minus(exact(100), exact(averageDiscount));
  const sums = new Map<string, { category: string; rate: Exact; net: Exact }>();
  for (const line of lines) {
    const rate = exact(line.tax);
    const key = `${line.tax_category} ${toNumber(rate)}`;
    const group = sums.get(key) ?? { category: line.tax_category, rate, net: zero };
    group.net = plus(group.net, exact(rounded(lineShares(line, rules).net)));
    sums.set(key, group);
  }
  const groups = [...sums.values()].map(({ category, rate, net }) => {
    const base = rounded(percentOf(net, remaining));
    return { category, rate: toNumber(rate), base, tax: rounded(percentOf(exact(base), rate)) };
  });
  const total = sumOf(groups.map(({ base }) => base));
  const pdv = sumOf(groups.map(({ tax }) => tax));
  return { groups, total, pdv, total_to_pay: sumOf([total, pdv]) };
}

/** The line after a category was chosen for the whole invoice: it takes that category and its rate. */
export function withTaxCategory<Line extends LineInput>(
  line: Line,
  category: string,
  rate: string,
  rules?: LineRules
) {
  const changed = { ...line, tax_category: category, tax: rate };
  if (isCorrection(category, rules)) {
    return computeLine({ ...changed, quantity: -1, discount_pct: '', allowance_charge_amount: '' }, rules);
  }
  // Below zero it was a correction until now.
  const isUsable = isAbove(readExact(line.quantity) ?? zero);
  return computeLine({ ...changed, quantity: isUsable ? line.quantity : 1 }, rules);
}

/** Sums of one invoice that differ by less are the same: programs round line by line, or the whole. */
export const mostRounded = 0.05;

/** What rounds the rest to whole coins. */
export const roundingOf = ({ total_to_pay: total, prepaid, payable }: StatedTotals) =>
  sumOf([minus(exact(payable), exact(total)), prepaid]);

/** An amount to pay that the rest of the invoice doesn't lead to: only what is less than the smallest coin is rounding. */
export const isContradictory = (stated: StatedTotals, currency = '') =>
  Math.abs(roundingOf(stated)) >= (smallestCoins[currency] ?? 1);

/** Where it isn't one. */
const smallestCoins: Record<string, number> = { HUF: 5 };

/** As readers are told: whatever is more than rounding isn't called so. */
export const shownRounding = (stated: StatedTotals, currency: string) =>
  isContradictory(stated, currency) ? 0 : roundingOf(stated);

/** One group for each category and rate, also where an invoice tells them in several. */
export function joinTaxGroups(groups: readonly TaxGroup[]) {
  const joined = new Map<string, TaxGroup>();
  for (const group of groups) {
    const key = `${group.category} ${group.rate}`;
    const { base = 0, tax = 0 } = joined.get(key) ?? {};
    joined.set(key, { ...group, base: sumOf([base, group.base]), tax: sumOf([tax, group.tax]) });
  }
  return [...joined.values()];
}
