import Type, { type Static } from 'typebox';
import { company, endpoint, Nothing } from './endpoint.ts';
import { cut, Day, Id, OperationId, seen } from './shapes.ts';

const TimeOfDay = Type.String({ pattern: '^([01]\\d|2[0-3]):[0-5]\\d$' });

const form = {
  title: Type.String({ pattern: '\\S', maxLength: 300 }),
  description: Type.String({ maxLength: 10_000 }),
  start_date: Day,
  start_time: TimeOfDay,
  /** The last day of the event, not the one after it. */
  end_date: Day,
  end_time: TimeOfDay,
  all_day: Type.Boolean(),
  color: Type.String({ maxLength: 30 }),
  drive_node_ids: Type.Array(Id, { maxItems: 100 }),
  /** As people typed them: only http and https may become links. */
  links: Type.Array(Type.String({ maxLength: 2000 }), { maxItems: 100 }),
  /** Names or e-mail addresses. */
  participants: Type.Array(Type.String({ maxLength: 300 }), { maxItems: 100 })
};

export const CalendarEventForm = Type.Object(form);
export type CalendarEventForm = Static<typeof CalendarEventForm>;

export const CalendarEvent = Type.Object({
  ...form,
  /** Longer than our own ids where the event comes from another calendar. */
  id: Type.String(),
  read_only: Type.Boolean(),
  version: Type.Integer(),
  ...cut
});
export type CalendarEvent = Static<typeof CalendarEvent>;

type Period = Pick<CalendarEventForm, 'start_date' | 'start_time' | 'end_date' | 'end_time' | 'all_day'>;

/** The service refuses such an event (422, END_BEFORE_START); the editor says so before. */
export function endsBeforeStart({ start_date, start_time, end_date, end_time, all_day }: Period) {
  if (all_day || start_date !== end_date) return end_date < start_date;
  return end_time < start_time;
}

/** Every event that touches the month, so one of several days can begin before it and end after it. */
export const listCalendarEvents = endpoint('GET', '/company/:companyId/calendar/events', {
  access: company(),
  query: Type.Object({ month: Type.String({ pattern: '^\\d{4}-(0[1-9]|1[0-2])$' }) }),
  answer: Type.Object({
    events: Type.Array(CalendarEvent),
    /** Names of linked calendars that can't be read now, so that their events are missing. */
    missing_calendars: Type.Array(Type.String())
  })
});

export const createCalendarEvent = endpoint('POST', '/company/:companyId/calendar/events', {
  access: company(),
  body: Type.Object({ ...form, operation_id: Type.Optional(OperationId) }),
  answer: CalendarEvent
});

export const getCalendarEvent = endpoint('GET', '/company/:companyId/calendar/events/:eventId', {
  access: company(),
  answer: CalendarEvent
});

export const updateCalendarEvent = endpoint('PUT', '/company/:companyId/calendar/events/:eventId', {
  access: company(),
  body: Type.Object({ ...form, ...seen }),
  answer: CalendarEvent
});

export const deleteCalendarEvent = endpoint('DELETE', '/company/:companyId/calendar/events/:eventId', {
  access: company(),
  answer: Nothing
});

export const GoogleAccount = Type.Object({ id: Id, google_email: Type.String() });
export type GoogleAccount = Static<typeof GoogleAccount>;

/** A calendar of a Google account; `id` is Google's. */
export const GoogleCalendar = Type.Object({
  id: Type.String({ minLength: 1, maxLength: 500 }),
  name: Type.String(),
  primary: Type.Boolean()
});
export type GoogleCalendar = Static<typeof GoogleCalendar>;

/** A Google calendar whose events the whole company sees. */
export const LinkedCalendar = Type.Object({
  id: Id,
  google_calendar_id: Type.String(),
  name: Type.String(),
  is_default: Type.Boolean()
});
export type LinkedCalendar = Static<typeof LinkedCalendar>;

/** Where the user lets us read his calendars. Google brings `state` back, together with a code. */
export const authorizeGoogleCalendar = endpoint('GET', '/oauth/google/calendar/authorize', {
  access: company(),
  query: Type.Object({ state: Type.String({ maxLength: 500 }) }),
  answer: Type.Object({ url: Type.String() })
});

export const connectGoogleCalendar = endpoint('POST', '/oauth/google/calendar/authorize', {
  access: company(),
  /** Both as Google has sent them back. */
  body: Type.Object({
    code: Type.String({ minLength: 1, maxLength: 2000 }),
    state: Type.String({ maxLength: 500 })
  }),
  answer: GoogleAccount
});

/** The accounts that the user himself has connected: nobody looks through a colleague's calendars. */
export const listGoogleAccounts = endpoint('GET', '/company/:companyId/calendar/google/accounts', {
  access: company(),
  answer: Type.Array(GoogleAccount)
});

export const listGoogleCalendars = endpoint(
  'GET',
  '/company/:companyId/calendar/google/accounts/:accountId/calendars',
  { access: company(), answer: Type.Array(GoogleCalendar) }
);

export const listLinkedCalendars = endpoint('GET', '/company/:companyId/calendar/google/calendars', {
  access: company(),
  answer: Type.Array(LinkedCalendar)
});

export const linkGoogleCalendar = endpoint('POST', '/company/:companyId/calendar/google/calendars', {
  access: company(),
  body: Type.Object({ account_id: Id, google_calendar_id: GoogleCalendar.properties.id }),
  answer: Nothing
});

export const unlinkGoogleCalendar = endpoint(
  'DELETE',
  '/company/:companyId/calendar/google/calendars/:calendarId',
  { access: company(), answer: Nothing }
);

export const makeGoogleCalendarDefault = endpoint(
  'PUT',
  '/company/:companyId/calendar/google/calendars/:calendarId/default',
  { access: company(), answer: Nothing }
);
