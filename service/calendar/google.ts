import { decodeJwt } from 'jose';
import type { CalendarEvent, GoogleCalendar } from '#contract/calendar.ts';
import { dayLength, timeZone } from '../core/days.ts';
import { Refusal } from '../core/refusal.ts';

const calendars = 'https://www.googleapis.com/calendar/v3';
const scope = 'openid email https://www.googleapis.com/auth/calendar.readonly';

/** Under which name this system is registered with Google. Without it nothing can be connected. */
function settings() {
  const id = process.env.GOOGLE_CALENDAR_CLIENT_ID;
  const secret = process.env.GOOGLE_CALENDAR_CLIENT_SECRET;
  if (!id || !secret) {
    throw new Refusal(503, 'GOOGLE_CALENDAR_NOT_CONFIGURED', 'Google Calendar is not configured here');
  }
  return { id, secret };
}

export function authorizationAddress(redirectUri: string, state: string) {
  const address = new URL('https://accounts.google.com/o/oauth2/v2/auth');
  address.search = new URLSearchParams({
    client_id: settings().id,
    redirect_uri: redirectUri,
    response_type: 'code',
    scope,
    state,
    // Only with both does Google give a token that outlasts the hour.
    access_type: 'offline',
    prompt: 'consent'
  }).toString();
  return address.href;
}

/** Trades the code of a consent for a lasting token. */
export async function redeemCode(code: string, redirectUri: string) {
  const answer = await requestToken({ grant_type: 'authorization_code', code, redirect_uri: redirectUri });
  // The token came from Google itself just now, so its signature proves nothing more.
  const { email } = decodeJwt<{ email?: string }>(answer.id_token ?? '');
  if (!answer.refresh_token || !email) throw unreachable();
  return { email, refreshToken: answer.refresh_token };
}

export async function listCalendars(refreshToken: string): Promise<GoogleCalendar[]> {
  const { items = [] } = await read<{ items?: CalendarEntry[] }>(
    `${calendars}/users/me/calendarList?maxResults=250`,
    refreshToken
  );
  return items.map(({ id, summary, summaryOverride, primary = false }) => ({
    id,
    name: summaryOverride ?? summary,
    primary
  }));
}

export async function listGoogleEvents(refreshToken: string, calendarId: string, month: string) {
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
  const { items = [] } = await read<{ items?: EventEntry[] }>(
    `${calendars}/calendars/${encodeURIComponent(calendarId)}/events?${query}`,
    refreshToken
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

type TokenAnswer = { access_token: string; expires_in: number; refresh_token?: string; id_token?: string };
const accessTokens = new Map<string, { token: string; until: number }>();

async function read<Answer>(address: string, refreshToken: string) {
  const known = accessTokens.get(refreshToken);
  let token = known && known.until > Date.now() ? known.token : undefined;
  if (!token) {
    const answer = await requestToken({ grant_type: 'refresh_token', refresh_token: refreshToken });
    token = answer.access_token;
    accessTokens.set(refreshToken, { token, until: Date.now() + (answer.expires_in - 60) * 1000 });
  }
  return ask<Answer>(address, { headers: { Authorization: `Bearer ${token}` } });
}

function requestToken(fields: Record<string, string>) {
  const { id, secret } = settings();
  const body = new URLSearchParams({ ...fields, client_id: id, client_secret: secret });
  return ask<TokenAnswer>('https://oauth2.googleapis.com/token', { method: 'POST', body });
}

async function ask<Answer>(address: string, request: RequestInit) {
  const response = await fetch(address, { ...request, signal: AbortSignal.timeout(8000) }).catch(() => {
    throw unreachable();
  });
  if (response.ok) return (await response.json()) as Answer;
  console.error(`[calendar] Google answered ${response.status}:`, await response.text());
  if (response.status >= 500 || response.status === 429) throw unreachable();
  throw new Refusal(
    409,
    'GOOGLE_ACCOUNT_REFUSED',
    'Google no longer lets us read this account. Connect it again.'
  );
}

const unreachable = () => new Refusal(502, 'GOOGLE_CALENDAR_UNREACHABLE', "Google Calendar can't be reached");
