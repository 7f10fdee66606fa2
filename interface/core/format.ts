import { getIntlLocale } from './language.svelte.ts';

export { cyrillicToLatin } from '#domain/transliteration.ts';

/** A day (2025-05-28) or a moment with its offset. */
type DateValue = string | Date | null | undefined;

const numbers = remember(
  (locale, options: Intl.NumberFormatOptions) => new Intl.NumberFormat(locale, options)
);
const dates = remember(
  (locale, options: Intl.DateTimeFormatOptions) => new Intl.DateTimeFormat(locale, options)
);

const day = { day: '2-digit', month: '2-digit', year: 'numeric' } as const;
const time = { hour: '2-digit', minute: '2-digit' } as const;
/** Slovenian groups only numbers from 10.000 on, which looks like a mistake in a column. */
const grouped = { useGrouping: 'always' } as const;
/** Browsers leave out the paras of a dinar, since nobody has such coins any more; invoices count them. */
const money = { minimumFractionDigits: 2, maximumFractionDigits: 2, ...grouped } as const;

export function formatNumber(value: number, options: Intl.NumberFormatOptions = {}) {
  return numbers({ ...grouped, ...options }).format(value);
}

/** "1.248.300,00 RSD", or null for what is no amount of money. */
export function formatMoney(value: unknown, locale?: string) {
  if (typeof value !== 'object' || value === null || Array.isArray(value)) return null;
  const { amount, currency } = value as { amount?: unknown; currency?: unknown };
  const exact = readAmount(amount);
  if (exact === null || typeof currency !== 'string' || !/^[a-z]{3}$/i.test(currency)) return null;
  return numbers({ style: 'currency', currency: currency.toUpperCase(), ...money }, locale).format(exact);
}

/** "1.248.300,00": for columns whose head names the currency. */
export function formatAmount(amount: string | number | null | undefined) {
  const exact = readAmount(amount);
  return exact === null ? '' : numbers(money).format(exact);
}

/** "5.632,00 EUR": lists and invoices name a currency by its code, as the exchange does. */
export const writeMoney = (amount: string | number, currency: string) =>
  `${formatAmount(amount)}\u00A0${currency || 'RSD'}`;

/** "0,125": what one piece costs may be less than a cent. */
export const formatPrice = (price: number) =>
  formatNumber(price, { minimumFractionDigits: 2, maximumFractionDigits: 6 });
export const writePrice = (price: number, currency: string) =>
  `${formatPrice(price)}\u00A0${currency || 'RSD'}`;

/** "20%", or "20 %" as German writes it. */
export const formatPercent = (percent: number) =>
  formatNumber(percent / 100, { style: 'percent', maximumFractionDigits: 2 });

/** Amounts that are text stay text, because a binary fraction would lose digits. */
function readAmount(amount: unknown) {
  const text = typeof amount === 'number' ? String(amount) : typeof amount === 'string' ? amount.trim() : '';
  return text && Number.isFinite(Number(text)) ? (text as Intl.StringNumericLiteral) : null;
}

export const formatDate = (value: DateValue) => writeDate(value, day);
export const formatTime = (value: DateValue) => writeDate(value, time);
export const formatDateTime = (value: DateValue) => writeDate(value, { ...day, ...time });

function writeDate(value: DateValue, parts: Intl.DateTimeFormatOptions) {
  const date = readDate(value);
  return date ? dates(parts).format(date) : '';
}

const isDay = (value: DateValue) => typeof value === 'string' && /^\d{4}-\d\d-\d\d$/.test(value);

function readDate(value: DateValue) {
  // Without a time of its own, a day would be read as midnight in London: the day before, west of it.
  const date = new Date(isDay(value) ? `${value}T00:00` : (value ?? NaN));
  return Number.isNaN(date.getTime()) ? undefined : date;
}

/** The day that the clock on this machine shows, as 2025-05-28. */
export function localDay(now = new Date()) {
  const [year, month, date] = [now.getFullYear(), now.getMonth() + 1, now.getDate()];
  return [year, month, date].map((part) => String(part).padStart(2, '0')).join('-');
}

const agoUnits: [Intl.RelativeTimeFormatUnit, number][] = [
  ['year', 31_536_000],
  ['month', 2_592_000],
  ['day', 86_400],
  ['hour', 3600],
  ['minute', 60],
  ['second', 1]
];

/** "pre 5 minuta", "juče"; with the style "short" as in lists: "pre 5 min". */
export function formatAgo(
  value: DateValue,
  { locale, style = 'long' }: { locale?: string; style?: Intl.RelativeTimeFormatStyle } = {}
) {
  const date = readDate(value);
  if (!date) return '';
  const seconds = Math.round((date.getTime() - Date.now()) / 1000);
  const [unit, size] = agoUnits.find(([, length]) => Math.abs(seconds) >= length) ?? ['second', 1];
  try {
    const format = new Intl.RelativeTimeFormat(locale ?? getIntlLocale(), { numeric: 'auto', style });
    return format.format(Math.round(seconds / size), unit);
  } catch {
    return date.toLocaleString();
  }
}

const sizeUnits = ['B', 'KB', 'MB', 'GB', 'TB'];

/** "1,4 MB". */
export function formatSize(bytes: number | null | undefined, locale?: string) {
  if (bytes === null || bytes === undefined || !Number.isFinite(Number(bytes))) return '';
  let size = Number(bytes);
  let unit = 0;
  while (Math.round(size) >= 1024 && unit < sizeUnits.length - 1) {
    size /= 1024;
    unit += 1;
  }
  const number = numbers({ maximumFractionDigits: size < 100 ? 1 : 0 }, locale).format(size);
  return `${number}\u00a0${sizeUnits[unit]}`;
}

/** JSON with sorted keys: equal values give equal texts. */
export function stableStringify(value: unknown) {
  return JSON.stringify(value, (_, member: unknown) =>
    typeof member === 'object' && member !== null && !Array.isArray(member)
      ? Object.fromEntries(Object.entries(member).sort(([a], [b]) => (a < b ? -1 : 1)))
      : member
  );
}

/** Making a format takes far longer than using it, and a list uses the same one thousands of times. */
function remember<Options, Format>(make: (locale: string, options: Options) => Format) {
  const made = new Map<string, Format>();
  return (options: Options, locale: string = getIntlLocale()) => {
    const key = locale + JSON.stringify(options);
    let format = made.get(key);
    if (!format) made.set(key, (format = make(locale, options)));
    return format;
  };
}

/** A headline has no full stop; the same text may also stand inside a page, where it has one. */
export function asHeadline(text: string) {
  const hasMoreSentences = /[.!?]\s+\p{Lu}/u.test(text);
  // The dot of "d.o.o." or of a date belongs to the word.
  return hasMoreSentences ? text : text.replace(/((?:^|\s)[^\s.]+)\.$/u, '$1');
}

/** What happened, as a headline, and what there is to say about it. */
export function splitHeadline(text: string) {
  const [what = '', ...others] = text.split(/(?<=[.!?])\s+/);
  return { headline: asHeadline(what), advice: others.join(' ') };
}
