/** How companies are numbered: by the tax authority, and by the company register of their country. */

/** A Serbian tax number: nine digits, the last one computed from the others by ISO 7064, MOD 11,10. */
function isPib(text: string) {
  if (!/^\d{9}$/.test(text)) return false;
  let remainder = 10;
  for (const digit of text.slice(0, 8)) remainder = (((remainder + Number(digit)) % 10 || 10) * 2) % 11;
  return (11 - remainder) % 10 === Number(text[8]);
}

const registrationWeights = [2, 7, 6, 5, 4, 3, 2];

/** A Serbian registration number: eight digits, the last one computed from the others. */
export function isRegistrationNumber(text: string) {
  if (!/^\d{8}$/.test(text)) return false;
  const sum = registrationWeights.reduce((total, weight, place) => total + weight * Number(text[place]), 0);
  return ((11 - (sum % 11)) % 11) % 10 === Number(text[7]);
}

/** What follows the country's letters in a VAT number of the European Union. */
const vatNumbers: Record<string, RegExp> = {
  AT: /^U\d{8}$/,
  BE: /^[01]\d{9}$/,
  BG: /^\d{9,10}$/,
  CY: /^\d{8}[A-Z]$/,
  CZ: /^\d{8,10}$/,
  DE: /^\d{9}$/,
  DK: /^\d{8}$/,
  EE: /^\d{9}$/,
  ES: /^([A-Z]\d{7}[A-Z0-9]|\d{8}[A-Z])$/,
  FI: /^\d{8}$/,
  FR: /^[A-Z0-9]{2}\d{9}$/,
  GR: /^\d{9}$/,
  HR: /^\d{11}$/,
  HU: /^\d{8}$/,
  IE: /^\d[A-Z0-9+*]\d{5}[A-Z]{1,2}$/,
  IT: /^\d{11}$/,
  LT: /^(\d{9}|\d{12})$/,
  LU: /^\d{8}$/,
  LV: /^\d{11}$/,
  MT: /^\d{8}$/,
  NL: /^[A-Z0-9+*]{10}\d{2}$/,
  PL: /^\d{10}$/,
  PT: /^\d{9}$/,
  RO: /^\d{2,10}$/,
  SE: /^\d{12}$/,
  SI: /^\d{8}$/,
  SK: /^\d{10}$/
};

/** Whether companies there have VAT numbers of the European Union. */
export const hasVatNumbers = (country: string) => Object.hasOwn(vatNumbers, country);

/** What companies without a VAT number have, in countries where that is a number of another form. */
const taxNumbers: Record<string, RegExp> = {
  AT: /^\d{9}$/,
  DE: /^\d{10,13}$/,
  EE: /^\d{8}$/,
  FR: /^(\d{9}|\d{14})$/,
  HU: /^\d{11}$/,
  NL: /^\d{9}$/,
  SE: /^\d{10}$/
};

/** Neighbours outside the Union, whose numbers are written without the country. */
const neighbours: Record<string, RegExp> = {
  BA: /^\d{12,13}$/,
  ME: /^\d{8}$/,
  MK: /^\d{13}$/
};

/** Greek VAT numbers begin with the country's letters in its own language. */
const vatPrefix = (country: string) => (country === 'GR' ? 'EL' : country);

/** A tax number as it is kept: "81 234 567" of a Slovenian company becomes "SI81234567". */
export function normalizeTaxIdentifier(value: string, country: string) {
  const compact = value.toUpperCase().replace(/[\s./-]/g, '');
  const prefix = vatPrefix(country);
  const national = compact.startsWith(prefix) ? compact.slice(prefix.length) : compact;
  if (vatNumbers[country]) return vatNumbers[country].test(national) ? prefix + national : compact;
  const isNational = country === 'RS' ? isPib(national) : neighbours[country]?.test(national);
  return isNational ? national : compact;
}

/** Whether a normalised number can be a tax number of this country. */
export function isValidTaxIdentifier(identifier: string, country: string) {
  if (country === 'RS') return isPib(identifier);
  const vatNumber = vatNumbers[country];
  const prefix = vatPrefix(country);
  if (vatNumber) {
    const isVatNumber = identifier.startsWith(prefix) && vatNumber.test(identifier.slice(prefix.length));
    return isVatNumber || Boolean(taxNumbers[country]?.test(identifier));
  }
  return (neighbours[country] ?? /^[A-Z0-9]{4,20}$/).test(identifier);
}
