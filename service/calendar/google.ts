import type { CalendarEvent, GoogleCalendar } from '#contract/calendar.ts';
import type { Database } from '../core/database.ts';
import { dayLength, timeZone } from '../core/days.ts';
import { Connection, googleServer } from '../core/oauth.ts';

const calendars = 'https://www.googleapis.com/calendar/v3';

export const google = new Connection({
  name: 'Google Calendar',
  server: googleServer,
  scope: 'openid email https://www.googleapis.com/auth/calendar.readonly',
  // Only with both does Google give a token that outlasts the hour.
  parameters: { access_type: 'offline', prompt: 'consent' },
  registration: () => ({
    id: process.env.GOOGLE_CALENDAR_CLIENT_ID,
    secret: process.env.GOOGLE_CALENDAR_CLIENT_SECRET
  }),
  accounts: 'google_accounts',
  codes: {
    notConfigured: 'GOOGLE_CALENDAR_NOT_CONFIGURED',
    unreachable: 'GOOGLE_CALENDAR_UNREACHABLE',
    refused: 'GOOGLE_ACCOUNT_REFUSED'
  }
});

export async function listCalendars(db: Database, accountId: string): Promise<GoogleCalendar[]> {
  const { items = [] } = await google.read<{ items?: CalendarEntry[] }>(
    db,
    accountId,
    `${calendars}/users/me/calendarList?maxResults=250`
  );
  return items.map(({ id, summary, summaryOverride, primary = false }) => ({
    id,
    name: summaryOverride ?? summary,
    primary
  }));
}

export async function listGoogleEvents(db: Database, accountId: string, calendarId: string, month: string) {
  const first = new Date(`${month}-01T00:00Z`);
  const next = new Date(first);
  next.setUTCMonth(next.getUTCMonth() + 1);
  const query = new URLSearchParams({
    // A day more on either side, since these are moments of another clock.
    timeMin: new Date(first.getTime() - dayLength).toISOString(),
    timeMax: new Date(next.getTime() + dayLength).toISOString(),
    timeZone,
    singleEvents: 'true',
    maxResults: '2500'
  });
  const { items = [] } = await google.read<{ items?: EventEntry[] }>(
    db,
    accountId,
    `${calendars}/calendars/${encodeURIComponent(calendarId)}/events?${query}`
  );
  return items
    .filter((item) => item.status !== 'cancelled')
    .map((item) => toCalendarEvent(item, calendarId))
    .filter((event) => event.end_date >= `${month}-01` && event.start_date <= `${month}-31`);
}

type CalendarEntry = { id: string; summary: string; summaryOverride?: string; primary?: boolean };
type Moment = { date?: string; dateTime?: string };
type EventEntry = {
  id: string;
  status?: string;
  summary?: string;
  description?: string;
  start: Moment;
  end: Moment;
  htmlLink?: string;
  hangoutLink?: string;
  attendees?: { email: string; displayName?: string }[];
};

function toCalendarEvent(item: EventEntry, calendarId: string): CalendarEvent {
  const { start, end } = item;
  const isWholeDay = Boolean(start.date);
  return {
    id: `google:${calendarId}:${item.id}`,
    title: item.summary?.trim() || '–',
    description: item.description ?? '',
    start_date: start.date ?? dayOf(start),
    start_time: isWholeDay ? '00:00' : timeOf(start),
    // Google names the day after the last one.
    end_date: end.date ? new Date(Date.parse(end.date) - dayLength).toISOString().slice(0, 10) : dayOf(end),
    end_time: isWholeDay ? '00:00' : timeOf(end),
    all_day: isWholeDay,
    color: 'gray',
    drive_node_ids: [],
    links: [item.htmlLink, item.hangoutLink].filter((link) => link !== undefined),
    participants: (item.attendees ?? []).map(({ email, displayName }) => displayName ?? email),
    read_only: true,
    version: 1
  };
}

const dayOf = ({ dateTime = '' }: Moment) => dateTime.slice(0, 10);
const timeOf = ({ dateTime = '' }: Moment) => dateTime.slice(11, 16);
