const isoDate = /^\d{4}-\d{2}-\d{2}/;
/** Also "28. 05. 2025, 11:40" and "28.05.2025. 11:40", as some of our languages write it. */
const dayFirst = /^(\d{1,2})[./-]\s?(\d{1,2})[./-]\s?(\d{4})(?:[.,]?\s+(\d{1,2}):(\d{2})(?::(\d{2}))?)?/;

/** Milliseconds since 1970 for a date in any form that a list shows; unreadable ones come before all others. */
export function dateSortKey(value: unknown): number {
  if (value === null || value === undefined) return -Infinity;
  if (value instanceof Date) return orFirst(value.getTime());
  const text = String(value).trim();
  if (isoDate.test(text)) return orFirst(Date.parse(text));

  const [found, day, month, year, hour = 0, minute = 0, second = 0] = dayFirst.exec(text) ?? [];
  if (found) {
    return new Date(
      Number(year),
      Number(month) - 1,
      Number(day),
      Number(hour),
      Number(minute),
      Number(second)
    ).getTime();
  }
  return orFirst(Date.parse(text));
}

/** The number in a text such as "1.248.300,00 RSD", read as people of the given locale write it. */
export function numberSortKey(value: unknown, locale: string): number {
  if (typeof value === 'number') return orFirst(value);
  const found = /[-−]?\d(?:[\d.,'’\s]*\d)?/.exec(String(value ?? ''))?.[0];
  if (!found) return -Infinity;
  const digits = found.replace(/['’\s]/g, '').replace('−', '-');
  const decimalMark = findDecimalMark(digits, locale);
  const [whole = '', fraction = ''] = decimalMark ? digits.split(decimalMark) : [digits];
  return Number(`${whole.replace(/[.,]/g, '')}.${fraction || 0}`);
}

function findDecimalMark(digits: string, locale: string) {
  const marks = digits.replace(/[^.,]/g, '');
  const last = marks.at(-1);
  if (!last || marks.indexOf(last) < marks.length - 1) return undefined;
  // "1.248" is a thousand and more in Serbian, but "0.85" and "1234.567" can only be fractions.
  const couldGroup = marks.length === 1 && /^-?[1-9]\d{0,2}[.,]\d{3}$/.test(digits);
  return couldGroup && last !== localDecimalMark(locale) ? undefined : last;
}

const decimalMarks = new Map<string, string>();

function localDecimalMark(locale: string) {
  const mark = decimalMarks.get(locale) ?? (new Intl.NumberFormat(locale).format(0.5)[1] as string);
  decimalMarks.set(locale, mark);
  return mark;
}

const orFirst = (key: number) => (Number.isNaN(key) ? -Infinity : key);
