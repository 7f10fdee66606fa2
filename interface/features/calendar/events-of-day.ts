import type { CalendarEvent } from '#contract/calendar.ts';

/** The hour in which an event begins on a day; none where it takes the whole day or began on an earlier one. */
export function startingHour(event: CalendarEvent, day: string) {
  return event.all_day || event.start_date < day ? undefined : Number(event.start_time.slice(0, 2));
}

/** What is on at a day, whole days first. An event of several days is on at each of them. */
export function eventsOn(events: CalendarEvent[], day: string) {
  const time = (event: CalendarEvent) => (startingHour(event, day) === undefined ? '' : event.start_time);
  return events
    .filter(({ start_date, end_date }) => start_date <= day && day <= end_date)
    .sort((a, b) => (time(a) < time(b) ? -1 : Number(time(a) > time(b))));
}
