import type { CalendarEvent, CalendarEventForm } from '#contract/calendar.ts';

/** An hour of the given day, for the user to complete. */
export function newEventForm(day: string, hour = 9): CalendarEventForm {
  return {
    title: '',
    description: '',
    start_date: day,
    start_time: writeTime(hour),
    end_date: day,
    end_time: hour === 23 ? '23:59' : writeTime(hour + 1),
    all_day: false,
    color: 'blue',
    drive_node_ids: [],
    links: [],
    participants: []
  };
}

/** The editor's own copy of an event. What the service left out gets the values of a new one. */
export function formOf(event: Partial<CalendarEvent>): CalendarEventForm {
  const start = event.start_date ?? '';
  return {
    title: event.title ?? '',
    description: event.description ?? '',
    start_date: start,
    start_time: event.start_time || '09:00',
    end_date: event.end_date || start,
    end_time: event.end_time || '10:00',
    all_day: event.all_day ?? false,
    color: event.color || 'blue',
    drive_node_ids: [...(event.drive_node_ids ?? [])],
    links: [...(event.links ?? [])],
    participants: [...(event.participants ?? [])]
  };
}

type Start = Pick<CalendarEventForm, 'start_date' | 'start_time'>;
type Period = Start & Pick<CalendarEventForm, 'end_date' | 'end_time'>;

/** An event that begins at another time lasts as long as before. */
export function moveStart(period: Period, start: Partial<Start>): Partial<Period> {
  const [from, to, movedTo] = [
    minuteOf(period.start_date, period.start_time),
    minuteOf(period.end_date, period.end_time),
    minuteOf(start.start_date ?? period.start_date, start.start_time ?? period.start_time)
  ];
  // While a part is missing or wrong there is no length to keep, but no event ends on a day before it begins.
  if (!(from <= to) || Number.isNaN(movedTo)) {
    const day = start.start_date ?? '';
    return day > period.end_date ? { ...start, end_date: day } : start;
  }
  const end = new Date(movedTo + to - from).toISOString();
  return { ...start, end_date: end.slice(0, 10), end_time: end.slice(11, 16) };
}

/** Days and hours as the calendar shows them, in no time zone. */
const minuteOf = (day: string, time: string) => Date.parse(`${day}T${time}Z`);

/** The entries of a list with the one that stands in its input. */
export function withEntry(entries: string[], typed: string) {
  const entry = typed.trim();
  return entry && !entries.includes(entry) ? [...entries, entry] : entries;
}

const writeTime = (hour: number) => `${String(hour).padStart(2, '0')}:00`;
