import { type CalendarDate, getLocalTimeZone, parseDate, today } from '@internationalized/date';

/** A day as people write it in a language, for instance "28.05.2025."; "" for what is no day. */
export function writeDay(day: string, locale: string) {
  const date = toDay(day)?.toDate(getLocalTimeZone());
  const parts = { day: '2-digit', month: '2-digit', year: 'numeric' } as const;
  return date ? new Intl.DateTimeFormat(locale, parts).format(date) : '';
}

/**
 * The day (2025-05-28) that a typed text means. All our languages write the day first. Separators,
 * century and the current year may be left out: "28/5/25", "28.5." and "2805" are understood.
 */
export function readDay(text: string, currentYear = today(getLocalTimeZone()).year) {
  const typed = text.trim();
  const [, day = '', month = '', year = ''] =
    /^(\d\d)(\d\d)(\d{4}|\d\d)?$/.exec(typed) ??
    /^(\d{1,2})[\s./-]+(\d{1,2})(?:[\s./-]+(\d{4}|\d\d))?[\s./-]*$/.exec(typed) ??
    [];
  const fullYear = year.length === 2 ? `20${year}` : year || currentYear;
  return (toDay(typed) ?? toDay(`${fullYear}-${month.padStart(2, '0')}-${day.padStart(2, '0')}`))?.toString();
}

/** Reads "28.05.2025. 11:40". Only a colon makes a time, because dots and blanks part dates too. */
export function readDayAndTime(text: string, currentYear?: number) {
  const [found = '', hour = '', minute] =
    /(?:^|[\sT,]+)([01]?\d|2[0-3]):([0-5]\d)(?::\d\d)?\s*$/.exec(text) ?? [];
  const day = readDay(text.slice(0, text.length - found.length), currentYear);
  return day ? { day, time: found && `${hour.padStart(2, '0')}:${minute}` } : undefined;
}

/** The day as the calendar knows it; none for a text that isn't an existing day. */
export function toDay(day: string): CalendarDate | undefined {
  try {
    return parseDate(day);
  } catch {
    return undefined;
  }
}
