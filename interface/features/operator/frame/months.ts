/*
 * Writes months and days in the current locale. The added T00:00 makes a date local midnight: a
 * bare "2026-06-01" is read as UTC and would show May west of Greenwich.
 */
import { getIntlLocale } from '#core/language.svelte.ts';

const write = (date: Date, parts: Intl.DateTimeFormatOptions) =>
  new Intl.DateTimeFormat(getIntlLocale(), parts).format(date);

/** "jun", the present month. */
export const monthNow = () => write(new Date(), { month: 'short' });

/** "jun" for "2026-06". */
export const shortMonthName = (month: string) => write(new Date(`${month}-01T00:00`), { month: 'short' });

/** "jun 2026." for "2026-06". */
export const monthName = (month: string) =>
  write(new Date(`${month}-01T00:00`), { month: 'long', year: 'numeric' });

/** "11. maj" for "2026-05-11". */
export const dayName = (day: string) => write(new Date(`${day}T00:00`), { day: 'numeric', month: 'short' });
