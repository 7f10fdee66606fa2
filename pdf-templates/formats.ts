import type { DocumentLanguage } from './words.ts';

const locales: Record<DocumentLanguage, string> = { sr: 'sr-Latn-RS', en: 'en-GB', de: 'de-DE', sl: 'sl-SI' };

const write = (format: Intl.NumberFormat) => (value: number) =>
  // A hyphen is in every font, and stands for the minus in numbers that are read again by machines.
  format.format(value).replace('−', '-');

function makeFormats(language: DocumentLanguage) {
  const locale = locales[language];
  const number = (least: number, most: number) =>
    write(
      new Intl.NumberFormat(locale, {
        minimumFractionDigits: least,
        maximumFractionDigits: most,
        // As on the screen: Slovenian would group only numbers from 10.000 on.
        useGrouping: 'always'
      })
    );
  const days = new Intl.DateTimeFormat(locale, {
    day: language === 'en' ? 'numeric' : '2-digit',
    month: language === 'en' ? 'short' : '2-digit',
    year: 'numeric',
    timeZone: 'UTC'
  });
  const countries = new Intl.DisplayNames(locale, { type: 'region', fallback: 'code' });
  return {
    money: number(2, 2),
    price: number(2, 6),
    plainNumber: number(0, 6),
    day(day: string | undefined) {
      const date = new Date(`${day?.slice(0, 10)}T00:00Z`);
      // A draft may still hold a day that there isn't.
      return Number.isNaN(date.getTime()) ? (day ?? '') : days.format(date);
    },
    country: (code: string | undefined) =>
      code && /^[A-Z]{2}$/.test(code) ? countries.of(code)! : (code ?? '')
  };
}
export type DocumentFormats = ReturnType<typeof makeFormats>;

/** Making the formats takes as long as drawing half an invoice. */
const made: Partial<Record<DocumentLanguage, DocumentFormats>> = {};
export const documentFormats = (language: DocumentLanguage) => (made[language] ??= makeFormats(language));
