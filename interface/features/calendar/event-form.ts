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

/** The entries of a list with the one that stands in its input. */
export function withEntry(entries: string[], typed: string) {
  const entry = typed.trim();
  return entry && !entries.includes(entry) ? [...entries, entry] : entries;
}

const writeTime = (hour: number) => `${String(hour).padStart(2, '0')}:00`;
