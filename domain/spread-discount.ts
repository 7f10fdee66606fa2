import { exact, fromCents, percentOf, toCents, type Amount } from './money.ts';

/**
 * What remains of amounts, in cents, after a discount on all of them. One in percent lowers each of them alike, and what
 * rounding leaves goes to the dearest; a sum lowers the dearest ones.
 */
export function spreadDiscount(amounts: readonly number[], discount: number, percent?: Amount): number[] {
  const remaining = [...amounts];
  const dearest = [...amounts.keys()].sort((one, other) => amounts[other]! - amounts[one]!);
  const shares = amounts.map((amount) => toCents(percentOf(fromCents(amount), exact(percent))));
  const rest = shares.reduce((left, share) => left - share, discount);
  const [first] = dearest;
  // The percentage may be of something else.
  if (first !== undefined && exact(percent).units > 0n && Math.abs(rest) <= amounts.length) {
    shares[first]! += rest;
    return amounts.map((amount, index) => amount - shares[index]!);
  }
  let left = discount;
  for (const index of dearest) {
    const taken = Math.max(0, Math.min(remaining[index]!, left));
    remaining[index]! -= taken;
    left -= taken;
  }
  return remaining;
}
