import { getDayOfWeek, parseDate, startOfMonth } from '@internationalized/date';

/** A day of the month shown, or of a neighbouring one that fills the first or last week. */
type MonthCell = { date: string; currentMonth: boolean };

/** The weeks of a day's month, from Monday to Sunday: six where the month needs them, else five. */
export function buildMonthGrid(day: string): MonthCell[][] {
  const first = startOfMonth(parseDate(day));
  const leadingDays = getDayOfWeek(first, 'sr', 'mon');
  const weeks = leadingDays + first.calendar.getDaysInMonth(first) > 35 ? 6 : 5;
  return Array.from({ length: weeks }, (_, week) =>
    Array.from({ length: 7 }, (_, weekday) => {
      const date = first.add({ days: week * 7 + weekday - leadingDays });
      return { date: date.toString(), currentMonth: date.month === first.month };
    })
  );
}

/** The seven days of a day's week, Monday first. */
export function weekOf(day: string) {
  const date = parseDate(day);
  const monday = date.subtract({ days: getDayOfWeek(date, 'sr', 'mon') });
  return Array.from({ length: 7 }, (_, index) => monday.add({ days: index }).toString());
}
