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

/** The usual VAT rate, in percent, of the countries in which companies keep their books here. */
const usualRates: Record<string, string> = {
  ...{ AT: '20', BE: '21', BG: '20', CY: '19', CZ: '21', DE: '19', DK: '25', EE: '24', ES: '21', FI: '25.5' },
  ...{ FR: '20', GR: '24', HR: '25', HU: '27', IE: '23', IT: '22', LT: '21', LU: '17', LV: '21', MT: '18' },
  ...{ NL: '21', PL: '23', PT: '23', RO: '21', SE: '25', SI: '22', SK: '23' },
  ...{ AL: '20', BA: '17', CH: '8.1', GB: '20', ME: '21', MK: '18', NO: '25' }
};

/**
 * What a company abroad usually charges a buyer: its own country's rate at home, and to private people of the Union.
 * All others owe the tax themselves, or the goods are exported.
 */
export function usualRateFor(home: string, buyer: { client_country?: string; client_type?: string }) {
  const country = buyer.client_country || home;
  const isConsumer =
    buyer.client_type === 'individual' && [home, country].every((one) => euCountries.includes(one));
  return country === home || isConsumer ? (usualRates[home] ?? '0') : '0';
}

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
