import { foldLetters } from '#domain/search-text.ts';

const codes = 'RSD|EUR|USD|GBP|CHF|BAM|HRK|CZK|HUF|PLN|RON|BGN|MKD|INR|SEK|NOK|DKK|CAD|AUD|JPY|CNY|TRY|RUB';
export const currencyCode = new RegExp(`\\b(${codes})\\b`);
export const currencyMarks = new RegExp(
  `${codes}|[€$£₹]|\\bdin\\.?|\\bkn\\b|\\bkm\\b|^(kr|rs)\\.?(?=\\d)|\\be$`,
  'gi'
);

const symbols: Record<string, string> = {
  '€': 'EUR',
  $: 'USD',
  '£': 'GBP',
  '₹': 'INR',
  eur: 'EUR',
  evr: 'EUR',
  din: 'RSD',
  kn: 'HRK',
  kc: 'CZK',
  ft: 'HUF',
  zł: 'PLN',
  km: 'BAM'
};

/** The code of the first currency that a text names, by code, sign or short form. */
export function currencyIn(text: string): string | undefined {
  const folded = foldLetters(text);
  const code = currencyCode.exec(folded.toUpperCase())?.[1];
  if (code) return code;
  // Bosnian marks have cents, or they are kilometres.
  const mark =
    /[€$£₹]|\b(eur|evr)(?=[aeio])|\bdin(?=ar)|(?<=\d ?)(din\b|kn\b|kc\b|ft\b|zł)|(?<=[.,]\d\d ?)km\b/.exec(
      folded
    )?.[0];
  return mark && symbols[mark];
}

/** What parts the cents of a paper; undefined where none are written. */
export function usualDecimalMark(text: string): ',' | '.' | undefined {
  const count = (form: RegExp) => text.match(form)?.length ?? 0;
  const [commas, dots] = [count(/\d,\d\d\b(?![.,]\d)/g), count(/\d\.\d\d\b(?![.,]\d)/g)];
  if (commas + dots > 0) return commas >= dots ? ',' : '.';
}

/** No amount of money is longer; a stranger's word can be a megabyte. */
const longestNumber = 40;

/**
 * The last mark parts the decimals when it differs from the others, or when no three digits follow it. Three digits
 * behind a single mark are thousands, unless the paper parts its cents by it.
 */
export function readAmount(text: string, decimalMark?: string): number | undefined {
  if (text.length > longestNumber) return;
  const digits = text
    .replace(currencyMarks, '')
    .replace(/^[:+=]|[:;*]$/g, '')
    .replace('−', '-')
    .trim();
  if (!/^-?(\d{1,3}([\s.,'’]\d{3})*|\d{1,9})([.,]\d{1,4})?-?$/.test(digits)) return;
  const marks = digits.match(/[.,]/g) ?? [];
  const behindLast = /[.,](\d+)-?$/.exec(digits)?.[1]?.length;
  const isPart = behindLast !== 3 || marks[0] === decimalMark || /^-?0[.,]/.test(digits);
  const hasDecimals = new Set(marks).size > 1 || (marks.length === 1 && isPart);
  const at = hasDecimals ? digits.search(/[.,]\d+-?$/) : digits.length;
  const value = Number(`${digits.slice(0, at).replace(/\D/g, '')}.${digits.slice(at).replace(/\D/g, '')}`);
  return digits.includes('-') ? -value : value;
}

const figures = String.raw`(?<![\d.,/-])(?:\d{1,3}(?:[\s.,'’]\d{3}){1,4}|\d{1,9})(?:[.,]\d{1,2})?(?!\d|[.,/-]\d)`;
const currency = String.raw`(?:\b(?:${codes}|din(?:ar[a-z]*)?|eur[aoi]s?|evr[aeio]v?)\b|[€$£₹])`;
const sums = new RegExp(`(${currency} ?)?(${figures})(?:,[-–]+)?( ?${currency})?`, 'gi');

/** The sums of money in running text: they have cents or a currency. */
export function* sumsIn(text: string, decimalMark = usualDecimalMark(text)) {
  for (const { index, 0: written, 1: before, 2: number = '', 3: behind } of text.matchAll(sums)) {
    const value = before || behind || /[.,]\d\d$/.test(number) ? readAmount(number, decimalMark) : undefined;
    if (value !== undefined) yield { value, currency: currencyIn(written), index, text: written };
  }
}
