import { fromDate, parseDateTime, toZoned } from '@internationalized/date';
import ICAL from 'ical.js';
import type { CalendarEventForm } from '#contract/calendar.ts';
import type { EmailInvitation, MailPerson } from '#contract/email.ts';
import { timeZone } from '../core/days.ts';

export type Invitation = Omit<EmailInvitation, 'event_id'>;

/** The event of an invitation, at its next time, or without `now` at its first; nothing where the file holds none. */
export function readInvitation({ text, now }: { text: string; now?: string }): Invitation | undefined {
  let calendar: ICAL.Component;
  try {
    calendar = new ICAL.Component(ICAL.parse(text.slice(0, 200_000)) as unknown[]);
  } catch {
    return;
  }
  const component = calendar.getFirstSubcomponent('vevent');
  if (!component) return;
  const event = new ICAL.Event(component);
  if (!event.startDate) return;
  const { startDate, endDate } = now && event.isRecurring() ? nextTime(event, now) : event;
  const zone = nameOfZone(event.startDate);
  const [startsAt, endsAt] = [momentOf(startDate, zone), momentOf(endDate ?? startDate, zone)];
  // No calendar goes beyond the year 9999.
  if (![startsAt, endsAt].every((moment) => /^\d{4}-/.test(moment))) return;
  const people = (name: string) =>
    component
      .getAllProperties(name)
      .slice(0, 200)
      .map(personOf)
      .filter(({ email }) => email);
  return {
    title: event.summary ?? '',
    location: event.location ?? '',
    description: (event.description ?? '').slice(0, 10_000),
    starts_at: startsAt,
    ends_at: endsAt < startsAt ? startsAt : endsAt,
    days: startDate.isDate ? daysOf(startDate, endDate ?? startDate) : null,
    organizer: people('organizer')[0] ?? { email: '', name: '' },
    attendees: people('attendee'),
    repeats: event.isRecurring(),
    is_cancelled:
      String(calendar.getFirstPropertyValue('method')).toUpperCase() === 'CANCEL' ||
      String(component.getFirstPropertyValue('status')).toUpperCase() === 'CANCELLED'
  };
}

type Times = Pick<ICAL.Event, 'startDate' | 'endDate'>;

/** The last one where all of them have passed. A rule without an end is followed for some years only. */
function nextTime(event: ICAL.Event, now: string): Times {
  const times = event.iterator();
  const zone = nameOfZone(event.startDate);
  let last: Times = event;
  for (let looked = 0; looked < 2000; looked += 1) {
    const start = times.next();
    if (!start) break;
    last = event.getOccurrenceDetails(start);
    if (momentOf(last.endDate, zone) > now) break;
  }
  return last;
}

/** A calendar file names the day after the last one. */
function daysOf(start: ICAL.Time, end: ICAL.Time) {
  const last = end.clone();
  last.adjust(-1, 0, 0, 0);
  const first = start.toString();
  return { first, last: last.toString() > first ? last.toString() : first };
}

function personOf(property: ICAL.Property): MailPerson {
  const email = String(property.getFirstValue()).replace(/^mailto:/i, '');
  const name = property.getFirstParameter('cn') ?? '';
  return { email: email.slice(0, 320), name: name.slice(0, 300) };
}

/** An hour without a zone that is described beside it is one of this name, else the company's. */
function momentOf(time: ICAL.Time, zone: string) {
  const isKnown = !time.isDate && time.zone && time.zone.tzid !== 'floating';
  if (isKnown) return time.toJSDate().toISOString();
  const day = parseDateTime(time.toString().slice(0, 19));
  return toZoned(day, zoneOf(nameOfZone(time) || zone))
    .toDate()
    .toISOString();
}

/** As it is written in the file. Times that the library has reckoned, as those of repeats, don't have it any more. */
const nameOfZone = (time: ICAL.Time & { timezone?: string }) => time.timezone ?? '';

function zoneOf(name: string) {
  try {
    new Intl.DateTimeFormat('en', { timeZone: name || timeZone });
    return name || timeZone;
  } catch {
    return timeZone;
  }
}

export function toCalendarForm(invitation: Invitation): CalendarEventForm {
  const { days, title, location, description, organizer, attendees } = invitation;
  const starts = fromDate(new Date(invitation.starts_at), timeZone).toString();
  const ends = fromDate(new Date(invitation.ends_at), timeZone).toString();
  const [startDay, endDay] = days ? [days.first, days.last] : [starts.slice(0, 10), ends.slice(0, 10)];
  return {
    title: title.trim().slice(0, 300) || organizer.name || organizer.email || '–',
    description: [location, description].filter(Boolean).join('\n\n').slice(0, 10_000),
    start_date: startDay,
    start_time: days ? '00:00' : starts.slice(11, 16),
    end_date: endDay < startDay ? startDay : endDay,
    end_time: days ? '00:00' : ends.slice(11, 16),
    all_day: days !== null,
    color: 'blue',
    drive_node_ids: [],
    links: [],
    participants: [organizer, ...attendees]
      .filter(({ email }) => email)
      .slice(0, 100)
      .map(({ name, email }) => name || email)
  };
}
