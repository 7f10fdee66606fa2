import { parseAbsolute, parseDate, toCalendarDate, toCalendarDateTime } from '@internationalized/date';

/** Companies work by the clock of their offices, wherever this service runs. */
export const timeZone = 'Europe/Belgrade';

/** In milliseconds. */
export const dayLength = 86_400_000;

/** The day of a moment: shortly after midnight it is no longer the one that UTC still has. */
export const dayOf = (moment: string) => toCalendarDate(parseAbsolute(moment, timeZone)).toString();

/** The moment at which a day begins, or one that lies so many days later. */
export const beginningOf = (day: string, daysLater = 0) =>
  parseDate(day).add({ days: daysLater }).toDate(timeZone).toISOString();

/** A moment by that clock, as spreadsheets read it: "2026-04-30 09:15:00". */
export const localTimeOf = (moment: string) =>
  toCalendarDateTime(parseAbsolute(moment, timeZone)).toString().slice(0, 19).replace('T', ' ');
