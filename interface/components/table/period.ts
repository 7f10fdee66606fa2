import { fromDate, getLocalTimeZone, toCalendarDate } from '@internationalized/date';
import { dateSortKey } from './sort-keys.ts';

/** Days as 2025-05-28, both of them within the period; "" leaves an end open. */
export type Period = { from: string; to: string };

export function liesWithin({ from, to }: Period, value: unknown) {
  const day = dayOf(value);
  return day !== '' && (!from || day >= from) && (!to || day <= to);
}

/** The day that a user reads in the value, in whatever form it is written. */
function dayOf(value: unknown) {
  const text = String(value ?? '').trim();
  // A day alone is that day everywhere, so it must not pass through a time.
  if (/^\d{4}-\d{2}-\d{2}$/.test(text)) return text;
  const time = dateSortKey(value);
  if (!Number.isFinite(time)) return '';
  return toCalendarDate(fromDate(new Date(time), getLocalTimeZone())).toString();
}
