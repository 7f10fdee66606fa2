import { euCountries } from './countries.ts';
import { isAbove, readExact, toNumber, type Amount } from './money.ts';

/**
 * How the e-invoice exchange classifies the VAT of a line, each category with the rates that forms offer,
 * the usual one first. "S" is for the odd rates: that of farmers' compensation here, other countries' rates abroad.
 */
const ratesByCategory = {
  S20: ['20'],
  S10: ['10'],
  S: ['8'],
  E: ['0'],
  K: ['0'],
  N: ['0'],
  O: ['0'],
  OE: ['0'],
  R: ['0'],
  SS: ['0'],
  Z: ['0']
} as const satisfies Record<string, readonly string[]>;

export type TaxCategory = keyof typeof ratesByCategory;
export const taxCategories = Object.keys(ratesByCategory) as TaxCategory[];
export const defaultTaxCategory = 'S20' satisfies TaxCategory;

/** The category as stored, for a code in any letter case; nothing for an unknown one. */
export function readTaxCategory(code: string | null | undefined) {
  const written = code?.trim().toUpperCase();
  return taxCategories.find((category) => category === written);
}

/** The rates of a category, its default first; nothing for an unknown category. */
export function allowedTaxRates(category?: string | null): readonly string[] {
  const known = category ? readTaxCategory(category) : defaultTaxCategory;
  return known ? ratesByCategory[known] : [];
}

/** Rates travel as text, so "20" and "20.00" are the same. "S" takes any rate above zero. */
export function isRateOf(category: TaxCategory, rate: Amount) {
  const given = readExact(rate);
  if (!given) return false;
  return category === 'S' ? isAbove(given) : toNumber(given) === Number(ratesByCategory[category][0]);
}

/** The category that goes with a rate where each line has its own, as on invoices to and from abroad. */
export const categoryOfRate = (rate: Amount): TaxCategory => (isRateOf('S', rate) ? 'S' : 'Z');

type TaxPayer = { country: string; pib: string };

/** Why a delivery leaves the country untaxed: within the Union the buyer owes the tax (K), all else is an export (G). */
export function exemptionAbroad(seller: TaxPayer, buyer: TaxPayer): 'K' | 'G' | undefined {
  if (buyer.country === seller.country) return;
  return [seller, buyer].every(({ country, pib }) => pib && euCountries.includes(country)) ? 'K' : 'G';
}

/** The category of a received line, of which only the rate is certain: one without tax keeps its reason for that. */
export function taxCategoryForRate(rate: Amount, current?: string | null): TaxCategory {
  const positive = (['S20', 'S10', 'S'] as const).find((category) => isRateOf(category, rate));
  if (positive) return positive;
  const known = readTaxCategory(current);
  return known && allowedTaxRates(known)[0] === '0' ? known : 'Z';
}
