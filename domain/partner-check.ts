import { hasVatNumbers } from './company-identifiers.ts';

/** What a partner's record says about who he is. */
type PartnerIdentity = {
  firm_name?: string;
  client_type?: string;
  pib?: string;
  mb?: string;
  jmbg?: string;
  address?: string;
  city?: string;
  zip?: string;
  country?: string;
};

export type PartnerFault =
  | 'firm_name_required'
  | 'jmbg_required'
  | 'jmbg_length'
  | 'jmbg_digits'
  | 'pib_required'
  | 'pib_length'
  | 'vat_id_invalid'
  | 'mb_required'
  | 'address_required'
  | 'city_required'
  | 'zip_required';

/** Which numbers a partner must have. Countries outside of the Union write them in ways of their own. */
export type PartnerRules = 'rs' | 'eu' | 'abroad';

/** A domestic company also keeps the buyers abroad to whom it has written. */
export const partnerRules = (region: 'rs' | 'eu', country = ''): PartnerRules =>
  region === 'rs' && country !== '' && country !== 'RS' ? 'abroad' : region;

/** Two letters of the country and the number that it gave: "SI81234567", "ATU12345678". */
const vatId = /^[A-Z]{2}[A-Z0-9+*]{2,13}$/i;

/** All that is wrong with a partner, in the order in which a form tells it. */
export function findPartnerFaults(partner: PartnerIdentity, rules: PartnerRules): PartnerFault[] {
  const isMissing = (text = '') => text.trim() === '';
  return [
    isMissing(partner.firm_name) && ('firm_name_required' as const),
    ...(rules === 'rs' ? findDomesticFaults(partner) : [findForeignFault(partner, rules)]),
    isMissing(partner.address) && ('address_required' as const),
    isMissing(partner.city) && ('city_required' as const),
    isMissing(partner.zip) && ('zip_required' as const)
  ].filter((fault) => fault !== undefined && fault !== false);
}

export const findPartnerFault = (partner: PartnerIdentity, rules: PartnerRules) =>
  findPartnerFaults(partner, rules)[0];

function findForeignFault(
  { client_type: type, pib = '', country }: PartnerIdentity,
  rules: PartnerRules
): PartnerFault | undefined {
  if (!pib) return type === 'individual' ? undefined : 'pib_required';
  const needsVatId = rules === 'eu' && (!country || hasVatNumbers(country));
  if (needsVatId && !vatId.test(pib.replace(/[\s.-]/g, ''))) return 'vat_id_invalid';
}

function findDomesticFaults({
  client_type: type,
  pib = '',
  mb = '',
  jmbg = ''
}: PartnerIdentity): (PartnerFault | undefined)[] {
  const pibFault = pib && pib.length !== 9 && pib.length !== 12 ? ('pib_length' as const) : undefined;
  if (type === 'individual') return [findPersonalFault(jmbg), pibFault];
  return [pib ? pibFault : 'pib_required', mb ? undefined : 'mb_required'];
}

function findPersonalFault(jmbg: string): PartnerFault | undefined {
  if (!jmbg) return 'jmbg_required';
  if (jmbg.length !== 13) return 'jmbg_length';
  return /^\d+$/.test(jmbg) ? undefined : 'jmbg_digits';
}

/**
 * Whether two records mean the same buyer, for lists without repetitions. Private persons have no tax number;
 * they are told apart by their personal number, else by the record.
 */
export function isSamePartner(
  a: { id?: string | null; pib?: string; jmbg?: string },
  b: { id?: string | null; pib?: string; jmbg?: string }
) {
  if (a.pib || b.pib) return a.pib === b.pib;
  if (a.jmbg || b.jmbg) return a.jmbg === b.jmbg;
  return Boolean(a.id) && a.id === b.id;
}
