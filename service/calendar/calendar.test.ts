/*
 * Drives the calendar through its HTTP routes, as two colleagues of one company and, once, as a
 * stranger from another. The callers sign in once for all tests, so each test mostly keeps to
 * months of its own. Google is replaced by a stubbed fetch that answers by path, which lets the
 * last test go through consent, linking, reading, an outage and unlinking in one sequence.
 */
import { createHash } from 'node:crypto';
import { afterEach, beforeAll, expect, test, vi } from 'vitest';
import type { CalendarEventForm } from '#contract/calendar.ts';
import { useService } from '../core/service.double.ts';

const { person, db } = useService();
let milica: Caller;
let nikola: Caller;

beforeAll(async () => {
  milica = await signIn('milica.saric', 'Sava');
  nikola = await signIn('nikola.djukic', 'Sava');
});
// Keeps the Google keys and the stubbed fetch of one test out of the others.
afterEach(() => {
  vi.unstubAllEnvs();
  vi.unstubAllGlobals();
});

type Caller = Awaited<ReturnType<typeof signIn>>;

async function signIn(login: string, companyName: string) {
  const { send, companyId } = await person(login, companyName);
  // eslint-disable-next-line @typescript-eslint/no-explicit-any
  const call = async (method: string, path: string, body?: object): Promise<any> => {
    const { status, body: answer } = await send(method, path, body);
    // Objects are merged with the HTTP status so that one assertion can check both. A list is
    // returned bare, without its status.
    return Array.isArray(answer) ? answer : { status, ...(answer as object) };
  };
  // Calendar routes lie below the company, but those of the Google consent don't; at serves the
  // first, call the second.
  const base = `/company/${companyId}/calendar`;
  return { call, at: (method: string, path: string, body?: object) => call(method, base + path, body) };
}

/**
 * A form that is valid as it stands, so that a test names only what it is about. Changes replace
 * whole fields, and extra ones such as operation_id are sent along.
 */
const meeting = (changes: Partial<CalendarEventForm> & { operation_id?: string } = {}) => ({
  title: 'Sastanak',
  description: '',
  start_date: '2031-01-30',
  start_time: '09:00',
  end_date: '2031-01-30',
  end_time: '10:00',
  all_day: false,
  color: 'blue',
  drive_node_ids: [],
  links: [],
  participants: [],
  ...changes
});
const titlesIn = async (month: string) =>
  (await milica.at('GET', `/events?month=${month}`)).events.map(({ title }: { title: string }) => title);

// February holds neither the start nor the end of this event, so a query that looks at only one of
// the two dates would miss it. December and April guard both edges.
test('an event of several days stands in every month that it touches', async () => {
  await milica.at('POST', '/events', meeting({ title: 'Odmor', end_date: '2031-03-02', all_day: true }));
  expect(await titlesIn('2030-12')).toEqual([]);
  for (const month of ['2031-01', '2031-02', '2031-03']) expect(await titlesIn(month)).toEqual(['Odmor']);
  expect(await titlesIn('2031-04')).toEqual([]);
});

// The 422 cases are well-formed but in the wrong order, which toRow refuses. The 400 cases are
// wrong in themselves: 2031-02-30 even sorts after the start, so a check of the order alone would
// let it pass.
test.each([
  ['that ends a day before its start', { end_date: '2031-01-29' }, 422],
  ['that ends an hour before its start', { end_time: '08:59' }, 422],
  ['on a day that there isn’t', { end_date: '2031-02-30' }, 400],
  ['without a title', { title: '  ' }, 400]
])('an event %s is refused', async (_case, changes, status) => {
  expect(await milica.at('POST', '/events', meeting(changes))).toMatchObject({ status });
});

// The whole answers are compared, so the second save must return the same id and version, and the
// month must still list one title.
test('a repeated save makes one event', async () => {
  const form = meeting({ start_date: '2032-05-01', end_date: '2032-05-01', operation_id: 'once' });
  const first = await milica.at('POST', '/events', form);
  expect(await milica.at('POST', '/events', form)).toEqual(first);
  expect(await titlesIn('2032-05')).toEqual(['Sastanak']);
});

// Both changes carry the version from the creation. The first raises it by one, so the second no
// longer matches and gets 409 instead of overwriting a colleague's change.
test('of two changes to one version, the second is refused', async () => {
  const { id, version } = await milica.at('POST', '/events', meeting());
  const change = (caller: Caller, title: string) =>
    caller.at('PUT', `/events/${id}`, { ...meeting({ title }), version });
  expect(await change(nikola, 'Pomeren')).toMatchObject({ title: 'Pomeren', version: version + 1 });
  expect(await change(milica, 'Otkazan')).toMatchObject({ status: 409, code: 'VERSION_CONFLICT' });
});

// The stranger gets 404, the same as for an event that doesn't exist. The owner's delete at the
// end shows that the event had outlived both attempts.
test('another company can neither change nor delete an event', async () => {
  const { id } = await milica.at('POST', '/events', meeting());
  const stranger = await signIn('vrsac.prodaja', 'Vršac');
  expect(await stranger.at('PUT', `/events/${id}`, meeting())).toMatchObject({ status: 404 });
  expect(await stranger.at('DELETE', `/events/${id}`)).toMatchObject({ status: 404 });
  expect(await milica.at('DELETE', `/events/${id}`)).toMatchObject({ status: 200 });
});

// Needs an environment without the Google keys; the next test sets them only for itself.
test('Google Calendar says that it is not configured', async () => {
  const answer = await milica.call('GET', '/oauth/google/calendar/authorize?state=x');
  expect(answer).toMatchObject({ status: 503, code: 'GOOGLE_CALENDAR_NOT_CONFIGURED' });
});

test('events of a linked Google calendar are shown to the company, to be read only', async () => {
  vi.stubEnv('GOOGLE_CALENDAR_CLIENT_ID', 'velmora');
  vi.stubEnv('GOOGLE_CALENDAR_CLIENT_SECRET', 'secret');
  const encode = (part: object) => Buffer.from(JSON.stringify(part)).toString('base64url');
  const seconds = Math.floor(Date.now() / 1000);
  // The audience is the client id stubbed above, and the times are taken from the clock, so the
  // token is current whenever the test runs.
  const idToken = `${encode({ alg: 'RS256' })}.${encode({
    iss: 'https://accounts.google.com',
    aud: 'velmora',
    sub: '1',
    iat: seconds,
    exp: seconds + 3600,
    email: 'milica@gmail.example'
  })}.x`;
  // Looked up by path alone, so query parameters play no part. The @ of the calendar's id stays
  // encoded as %40 in a pathname. Google's end date for whole days is exclusive: the fair that
  // ends on 2033-03-01 lasts through 28 February. The third event begins in March and must not
  // show up in February.
  const answers: Record<string, unknown> = {
    '/token': {
      access_token: 'a',
      token_type: 'Bearer',
      expires_in: 3600,
      refresh_token: 'lasting-token',
      id_token: idToken
    },
    '/calendar/v3/users/me/calendarList': { items: [{ id: 'm@g', summary: 'Milica', primary: true }] },
    '/calendar/v3/calendars/m%40g/events': {
      items: [
        { id: '1', summary: 'Sajam', start: { date: '2033-02-27' }, end: { date: '2033-03-01' } },
        {
          id: '2',
          summary: 'Let',
          start: { dateTime: '2033-02-10T23:30:00+01:00' },
          end: { dateTime: '2033-02-11T01:00:00+01:00' }
        },
        { id: '3', summary: 'Mart', start: { date: '2033-03-01' }, end: { date: '2033-03-02' } }
      ]
    }
  };
  // A path without an entry makes Response.json throw, so an unexpected request doesn't pass
  // unnoticed. The second parameter is there for its type, as the body sent is read from the
  // recorded calls below.
  const google = vi.fn(async (address: string | URL, _request?: RequestInit) =>
    Response.json(answers[new URL(address).pathname])
  );
  vi.stubGlobal('fetch', google);

  const consent = URL.parse(
    (await milica.call('GET', '/oauth/google/calendar/authorize?state=its-state')).url
  )!;
  const account = await milica.call('POST', '/oauth/google/calendar/authorize', {
    code: 'c',
    state: 'its-state'
  });
  expect(account).toMatchObject({ google_email: 'milica@gmail.example' });
  // The first request to Google is the exchange of the code. Its verifier, hashed with SHA-256,
  // must give the challenge from the consent address. A missing verifier becomes an empty text,
  // whose hash doesn't match.
  const { code_verifier = '' } = Object.fromEntries(
    new URLSearchParams(String(google.mock.calls[0]![1]!.body))
  );
  expect(createHash('sha256').update(code_verifier).digest('base64url')).toBe(
    consent.searchParams.get('code_challenge')
  );
  // The token must not be readable in the table as it was received.
  const kept = db().all('SELECT refresh_token FROM google_accounts');
  expect(JSON.stringify(kept)).not.toContain('lasting-token');
  const list = `/google/accounts/${account.id}/calendars`;
  expect(await milica.at('GET', list)).toEqual([{ id: 'm@g', name: 'Milica', primary: true }]);
  // The account belongs to the one who linked it, although the events of its calendars are shown
  // to colleagues.
  expect(await nikola.at('GET', list), 'a colleague').toMatchObject({ status: 404 });
  await milica.at('POST', '/google/calendars', { account_id: account.id, google_calendar_id: 'm@g' });

  // The array must match in length too, which proves that the March event is left out. The flight
  // keeps its local times and ends on the following day.
  expect(await nikola.at('GET', '/events?month=2033-02')).toMatchObject({
    events: [
      { title: 'Sajam', start_date: '2033-02-27', end_date: '2033-02-28', all_day: true, read_only: true },
      {
        title: 'Let',
        start_date: '2033-02-10',
        start_time: '23:30',
        end_date: '2033-02-11',
        end_time: '01:00'
      }
    ],
    missing_calendars: []
  });

  // From here on each request to Google fails. The month must still answer with the company's own
  // event and name the calendar that is missing, rather than fail as a whole.
  google.mockRejectedValue(new Error('offline'));
  const own = await milica.at(
    'POST',
    '/events',
    meeting({ start_date: '2033-02-01', end_date: '2033-02-01' })
  );
  expect(await milica.at('GET', '/events?month=2033-02')).toMatchObject({
    events: [{ id: own.id }],
    missing_calendars: ['Milica']
  });

  // A colleague may unlink the calendar, and it is then gone for the one who linked it as well.
  const [linked] = await nikola.at('GET', '/google/calendars');
  expect(linked).toMatchObject({ name: 'Milica', is_default: true });
  await nikola.at('DELETE', `/google/calendars/${linked.id}`);
  expect(await milica.at('GET', '/google/calendars')).toEqual([]);
});
