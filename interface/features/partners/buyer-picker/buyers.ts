import type { Partner } from '#contract/partners.ts';
import { isValidTaxIdentifier } from '#domain/company-identifiers.ts';
import { isSamePartner } from '#domain/partner-check.ts';
import { foldLetters } from '#domain/search-text.ts';
import type { RegistryDiff } from '../registers/comparison.ts';

/** A partner, or what was kept of one among the favourite and recent buyers. */
export type KnownBuyer = Pick<
  Partner,
  | 'id'
  | 'firm_name'
  | 'pib'
  | 'mb'
  | 'address'
  | 'city'
  | 'zip'
  | 'client_type'
  | 'jmbg'
  | 'email'
  | 'contact_person'
> &
  Partial<Pick<Partner, 'jbkjs' | 'country'>>;

/** What the registers know of a chosen buyer; `partnerId` is null for who is no partner. */
export type BuyerEnrichment = { partnerId: string | null; pib: string } & Pick<
  RegistryDiff,
  'diff' | 'nbsMissed'
>;

const mostFound = 8;

/** The buyers that hold every word of the search, those whose name begins with it first. */
export function findBuyers(text: string, buyers: KnownBuyer[]): KnownBuyer[] {
  const search = foldLetters(text).trim();
  const words = search.split(/\s+/);
  const beginning: KnownBuyer[] = [];
  const others: KnownBuyer[] = [];
  for (const buyer of buyers) {
    const name = foldLetters(buyer.firm_name);
    const content = `${name} ${buyer.pib} ${buyer.mb} ${buyer.jmbg}`.toLowerCase();
    if (words.every((word) => content.includes(word))) {
      (name.startsWith(search) ? beginning : others).push(buyer);
    }
  }
  const found: KnownBuyer[] = [];
  for (const buyer of [...beginning, ...others]) {
    if (found.length === mostFound) break;
    if (!found.some((other) => isSamePartner(other, buyer))) found.push(buyer);
  }
  return found;
}

/** A whole tax number with a wrong digit, which no register can know. */
export const isWrongPib = (text: string) => {
  const number = text.replace(/\s/g, '');
  return /^\d{9}$/.test(number) && !isValidTaxIdentifier(number, 'RS');
};

/** What has been typed into the search, as the first data of a buyer whom nobody knows. */
export type TypedBuyer = { name: string; pib: string };
export function typedBuyer(text: string): TypedBuyer {
  const number = text.replace(/\s/g, '');
  return /\d{5}/.test(number) ? { name: '', pib: number } : { name: text.trim(), pib: '' };
}

/** What a typed text asks of the company register; nothing while it can't be a name or a whole number yet. */
export function registerQueryOf(text: string) {
  const search = text.trim();
  if (/^[\d\s]+$/.test(search)) {
    const number = search.replace(/\s/g, '');
    if (number.length === 8) return { mb: number };
    if (number.length === 9) return isWrongPib(number) ? undefined : { pib: number };
    return number.length === 12 ? { pib: number } : undefined;
  }
  return search.length < 3 ? undefined : { name: search };
}
