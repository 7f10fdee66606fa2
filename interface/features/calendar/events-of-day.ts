import type { CalendarEvent } from '#contract/calendar.ts';

/** The hour in which an event begins on a day; none where it takes the whole day or began on an earlier one. */
export function startingHour(event: CalendarEvent, day: string) {
  return event.all_day || event.start_date < day ? undefined : Number(event.start_time.slice(0, 2));
}

/** Where an event ends at midnight, the day that begins then has nothing of it. */
function isOn({ all_day, start_date, end_date, end_time }: CalendarEvent, day: string) {
  const endsBefore = !all_day && end_date === day && start_date < day && end_time === '00:00';
  return start_date <= day && day <= end_date && !endsBefore;
}

/** What is on at a day, whole days first. An event of several days is on at each of them. */
export function eventsOn(events: CalendarEvent[], day: string) {
  const time = (event: CalendarEvent) => (startingHour(event, day) === undefined ? '' : event.start_time);
  return events
    .filter((event) => isOn(event, day))
    .sort((a, b) => (time(a) < time(b) ? -1 : Number(time(a) > time(b))));
}

/** An event in the hours of one day: from and to in minutes, in one of the lanes that share the width. */
export type PlacedEvent = { event: CalendarEvent; from: number; to: number; lane: number; lanes: number };

/** Shorter ones are drawn as long as this, so that their title can be read. */
const leastMinutes = 25;
const minutesOf = (time: string) => Number(time.slice(0, 2)) * 60 + Number(time.slice(3, 5));

/** Places the events that begin on a day by the minute. Those at the same time stand beside each other. */
export function placeByMinute(events: CalendarEvent[], day: string): PlacedEvent[] {
  const placed: PlacedEvent[] = [];
  /** Those that overlap, one with the next, and when each of their lanes is free again. */
  let group: PlacedEvent[] = [];
  let free: number[] = [];
  for (const event of eventsOn(events, day)) {
    if (startingHour(event, day) === undefined) continue;
    const from = Math.min(minutesOf(event.start_time), 24 * 60 - leastMinutes);
    const end = event.end_date > day ? 24 * 60 : minutesOf(event.end_time);
    const to = Math.max(end, from + leastMinutes);
    if (free.every((minute) => minute <= from)) [group, free] = [[], []];
    const open = free.findIndex((minute) => minute <= from);
    const lane = open < 0 ? free.length : open;
    free[lane] = to;
    group.push({ event, from, to, lane, lanes: 1 });
    for (const member of group) member.lanes = free.length;
    placed.push(group.at(-1)!);
  }
  return placed;
}
