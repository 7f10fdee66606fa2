import { countryCodes } from '#domain/countries.ts';

/** Where companies of our market trade most, the nearest first. */
const frequentCountries = ['RS', 'BA', 'ME', 'HR', 'SI', 'MK', 'HU', 'RO', 'BG', 'AT', 'DE', 'IT'];

export type Country = { code: string; name: string };

/** Older records may hold something else than a code; it stands for itself. */
export function countryName(code: string, locale: string) {
  if (!/^[a-z]{2}$/i.test(code)) return code;
  return new Intl.DisplayNames(locale, { type: 'region' }).of(code) ?? code;
}

/** Every country once: the frequent ones in their own order, the others by name. */
export function listCountries(locale: string, frequent = frequentCountries) {
  const names = new Intl.DisplayNames(locale, { type: 'region' });
  const toCountry = (code: string): Country => ({ code, name: names.of(code) ?? code });
  const { compare } = new Intl.Collator(locale);
  return {
    frequent: frequent.map(toCountry),
    others: countryCodes
      .filter((code) => !frequent.includes(code))
      .map(toCountry)
      .sort((a, b) => compare(a.name, b.name))
  };
}
