import { joinTaxGroups, type StatedTotals, type TaxGroup } from './invoice-lines.ts';
import {
  exact,
  isAbove,
  larger,
  minus,
  rounded,
  smaller,
  sumOf,
  withoutTax,
  zero,
  type Amount
} from './money.ts';

/** What an invoice takes of an advance that the buyer has paid. */
export type AppliedAdvance = {
  /** With tax. */
  total: Amount;
  /** Without tax. */
  price: Amount;
  tax_category?: string;
  tax: Amount;
};

type DeductedGroup<Group extends TaxGroup = TaxGroup> = Group & {
  remainingBase: number;
  remainingVat: number;
};

export type AdvanceDeduction<
  Advance extends AppliedAdvance = AppliedAdvance,
  Group extends TaxGroup = TaxGroup
> = {
  applied: Advance[];
  deducted: number;
  payable: number;
  groups: DeductedGroup<Group>[];
};

const categoryOf = ({ tax_category: category }: AppliedAdvance) => category || 'S';

export const isTaxedIn = ({ category, rate }: Pick<TaxGroup, 'category' | 'rate'>, advance: AppliedAdvance) =>
  categoryOf(advance) === category && rounded(advance.tax) === rounded(rate);

const difference = (from: Amount, amount: Amount) => rounded(minus(exact(from), exact(amount)));

/** What stays to pay and to tax once the advances are taken off. */
export function computeAdvanceDeduction<Advance extends AppliedAdvance, Group extends TaxGroup = TaxGroup>(
  totalToPay: Amount,
  groups: readonly Group[] = [],
  advances: readonly Advance[] | null = []
): AdvanceDeduction<Advance, Group> {
  const applied = (Array.isArray(advances) ? (advances as Advance[]) : []).filter(({ total }) =>
    isAbove(exact(total))
  );
  const deducted = sumOf(applied.map(({ total }) => total));
  return {
    applied,
    deducted,
    payable: difference(totalToPay, deducted),
    groups: groups.map((group) => {
      const own = applied.filter((advance) => isTaxedIn(group, advance));
      const usedBase = sumOf(own.map(({ price }) => price));
      const usedVat = sumOf(own.map(({ total, price }) => difference(total, price)));
      return {
        ...group,
        remainingBase: difference(group.base, usedBase),
        remainingVat: difference(group.tax, usedVat)
      };
    })
  };
}

/** What is left to tax. An advance at a rate that the invoice lacks lowers none of its groups, but stands beside them. */
export function remainingGroups({ groups, applied }: AdvanceDeduction): TaxGroup[] {
  const beside = applied.filter((advance) => !groups.some((group) => isTaxedIn(group, advance)));
  return joinTaxGroups([
    ...groups.map(({ category, rate, remainingBase, remainingVat }) => ({
      category,
      rate,
      base: remainingBase,
      tax: remainingVat
    })),
    ...beside.map((advance) => ({
      category: categoryOf(advance),
      rate: rounded(advance.tax),
      base: difference(zero, advance.price),
      tax: difference(advance.price, advance.total)
    }))
  ]);
}

/** An invoice can take no more of an advance than is left of it, nor more than it charges itself. */
export function largestDeduction(balance: Amount, invoiceTotal: Amount) {
  return rounded(larger(zero, smaller(exact(balance), exact(invoiceTotal))));
}

type TakenFrom<Rate> = {
  tax_category: string;
  tax: Rate;
  /** What others have left of it, with tax and without. */
  remaining_amount?: Amount;
  remaining_net?: Amount;
};

/**
 * The part of an advance that an invoice takes, split into base and tax at the advance's own rate. The last part is what
 * is left of both: parts that are rounded by themselves seldom come to the whole.
 */
export function takeFromAdvance<Rate extends Amount>(total: Amount, advance: TakenFrom<Rate>) {
  const { tax_category, tax, remaining_amount: left, remaining_net: net } = advance;
  const isLast = net !== undefined && rounded(total) === rounded(left);
  return { total: rounded(total), price: rounded(isLast ? net : withoutTax(total, tax)), tax_category, tax };
}

/**
 * What an invoice of another program tells of the advances that it has taken, each at its own tax. Which of the books they
 * are, is still to be found. Where they don't come to what was paid before, its sum alone can be relied on.
 */
export function advancesTold(told: readonly (TaxGroup & { number: string })[] = [], prepaid: Amount = 0) {
  const advances = told.map(({ number, category, rate, base, tax }) => ({
    id: '',
    invoice_number: number,
    total: sumOf([base, tax]),
    price: base,
    tax_category: category,
    tax: String(rate),
    is_told: true
  }));
  return sumOf(advances.map(({ total }) => total)) === rounded(prepaid) ? advances : [];
}

/** What was paid before an invoice, by its own word or by the advances that it takes. */
export const prepaidOf = (stated?: StatedTotals, advances: readonly { total: Amount }[] = []) =>
  stated?.prepaid ?? sumOf(advances.map(({ total }) => total));

/** By the list of the standards: in cash, by card, or by an online service. */
const paidOnTheSpot = ['10', '48', '54', '55', '68'];

/** An invoice that was paid while it was written, as in a hotel: what it calls prepaid is no advance, unless it names one. */
export const isPaidOnTheSpot = (paymentMeans: string | null | undefined, payable: Amount) =>
  paidOnTheSpot.includes(paymentMeans ?? '') && exact(payable).units === 0n;

/** What an invoice says was paid before, beyond the known advances. It names the sum alone, which is split as its own. */
export function splitPrepaid(
  { groups, total_to_pay: charged, prepaid: all }: StatedTotals,
  known: readonly { total: Amount }[] = []
) {
  const prepaid = difference(all, sumOf(known.map(({ total }) => total)));
  let left = exact(prepaid);
  return groups.map(({ category, rate, base, tax }, index) => {
    const share = charged ? (prepaid * (base + tax)) / charged : 0;
    const total = index === groups.length - 1 ? rounded(left) : rounded(share);
    left = minus(left, exact(total));
    const whole = { remaining_amount: sumOf([base, tax]), remaining_net: base };
    return takeFromAdvance(total, { tax_category: category, tax: rate, ...whole });
  });
}
