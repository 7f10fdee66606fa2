import {
  CalendarDateTime,
  endOfMonth,
  parseAbsolute,
  toCalendarDateTime,
  toZoned
} from '@internationalized/date';

type Schedule = {
  type: 'instant' | 'daily' | 'weekly' | 'monthly';
  weekdays: number[];
  day_of_month: number;
  hour: number;
};

/** When a delivery goes out next, after this moment; nothing for one that doesn't wait. Day 31 is the last of a short month. */
export function nextDelivery(schedule: Schedule, after: string, timeZone: string) {
  if (schedule.type === 'instant') return;
  const now = toCalendarDateTime(parseAbsolute(after, timeZone));
  const today = new CalendarDateTime(now.year, now.month, now.day, schedule.hour);
  for (let days = 0; days <= 62; days += 1) {
    const time = today.add({ days });
    const fits =
      schedule.type === 'daily' ||
      (schedule.type === 'weekly' && schedule.weekdays.includes(time.toDate('UTC').getUTCDay())) ||
      (schedule.type === 'monthly' && time.day === Math.min(schedule.day_of_month, endOfMonth(time).day));
    if (fits && time.compare(now) > 0) return toZoned(time, timeZone).toAbsoluteString();
  }
  return;
}
