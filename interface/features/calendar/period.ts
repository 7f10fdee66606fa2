import { getLocalTimeZone, parseDate, today } from '@internationalized/date';
import { weekOf } from './month-grid.ts';

export type CalendarView = 'month' | 'week' | 'day';

export const currentDay = () => today(getLocalTimeZone()).toString();

/** The day on which a view stands after one step back (-1) or forward (1). */
export function stepPeriod(view: CalendarView, day: string, steps: 1 | -1) {
  const step = { month: { months: steps }, week: { weeks: steps }, day: { days: steps } }[view];
  return parseDate(day).add(step).toString();
}

/** "maj 2025.", "26. maj - 1. jun, 2025" or "sreda, 28. maj 2025." */
export function periodLabel(view: CalendarView, day: string, locale: string) {
  if (view === 'month') return writeDay(day, locale, { month: 'long', year: 'numeric' });
  if (view === 'day') {
    return writeDay(day, locale, { weekday: 'long', month: 'long', day: 'numeric', year: 'numeric' });
  }
  const week = weekOf(day);
  const [first = day, last = day] = [week[0], week[6]];
  const short = { month: 'short', day: 'numeric' } as const;
  return `${writeDay(first, locale, short)} - ${writeDay(last, locale, short)}, ${last.slice(0, 4)}`;
}

export function writeDay(day: string, locale: string, parts: Intl.DateTimeFormatOptions) {
  return new Intl.DateTimeFormat(locale, parts).format(parseDate(day).toDate(getLocalTimeZone()));
}
