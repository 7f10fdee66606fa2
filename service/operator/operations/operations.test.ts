/*
 * Drives a running service as sample people, strangers and an operator, then reads what was
 * recorded back through the admin endpoints or straight from the tables. Deeds are collected in
 * memory first, so writeCollected has to run before a result is read, and jobsDone where a job
 * does the work. Where the database may already hold rows, a test compares with a number taken
 * before, or looks only at rows with its own code or id. The helper heard does this for events by
 * remembering the highest row number.
 */
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { getActivityEvent, getOverview, listActivity, listActivityGroups } from '#contract/admin-activity.ts';
import { getActiveUsers, getCohortRetention, getGuidedOnboarding } from '#contract/admin-analytics.ts';
import { getAiUsage, getOcrUsage } from '#contract/admin-usage.ts';
import { saveCompanySettings } from '#contract/company-settings.ts';
import { saveNodeContent } from '#contract/drive-files.ts';
import { askDrive } from '#contract/drive-search.ts';
import { listDriveWorkspaces } from '#contract/drive.ts';
import { fillPath } from '#contract/endpoint.ts';
import { createNote, updateNote } from '#contract/notes.ts';
import { listNotifications } from '#contract/notifications.ts';
import { listCompanyAccess } from '#contract/user.ts';
import { writeCollected } from '../../core/counting.ts';
import { beginningOf, dayLength, dayOf } from '../../core/days.ts';
import { emit } from '../../core/events.ts';
import { registered } from '../../core/handle.ts';
import { startJob } from '../../core/jobs.ts';
import { useService } from '../../core/service.double.ts';
import { pdfFile } from '../../drive/sample-files.ts';
import { signSample } from '../../signing/sample-signature.ts';
import { openTestIdentity } from '../../signing/test-certificates.ts';
import { keepEvent } from './events.ts';
import { monthsOf } from './months.ts';
import { keepPresence } from './presence.ts';

const { db, service, person, callWith, stranger, companyId, jobsDone, lastMail } = useService();
const operator = () => person('operator', 'Sava');
const now = () => new Date().toISOString();

/** What the console hears of the deeds in between. */
async function heard(work: () => Promise<unknown>) {
  // Gives back the events noted while work ran, in the order of the list, which is newest first.
  const { call } = await operator();
  const list = () => call(listActivity, { query: { limit: 100 } });
  // What earlier calls left waiting is written first, or it would get a number above the mark and
  // pass for part of the work.
  writeCollected(db());
  // There has to be at least one event already: on an empty table max(number) is NULL, "number >
  // NULL" holds for no row, and nothing would be heard.
  const last = db().one<{ number: number }>('SELECT max(number) AS number FROM activity_events')!.number;
  await work();
  // An answer is noted once it has gone out, which is before the next one.
  await list();
  writeCollected(db());
  // The upper mark is read before the list is asked again, so that whatever is noted later stays
  // out.
  const { number: until } = db().one<{ number: number }>(
    'SELECT max(number) AS number FROM activity_events'
  )!;
  const { data } = await list();
  const fresh = db().all<{ id: string }>(
    'SELECT id FROM activity_events WHERE number > :last AND number <= :until',
    { last, until }
  );
  // The list shows one row for like failures, so a row of the table that a later one stands for
  // drops out here. Only the first 100 entries are searched.
  return data.filter(({ id }) => fresh.some((event) => event.id === id));
}

test('nobody but operators gets anything below "/admin"', async () => {
  // The endpoints come from the registry itself, so a new one below "/admin" is covered without
  // being named here.
  const console = registered.filter(({ endpoint }) => endpoint.path.startsWith('/admin'));
  expect(console.length).toBeGreaterThan(8);
  // Comparing with an empty list instead of a length makes a failure print the endpoints that have
  // the wrong access.
  expect(console.filter(({ endpoint }) => endpoint.access.kind !== 'operator')).toEqual([]);
  const owner = await person('milica.saric', 'Sava');
  for (const { endpoint } of console) {
    // Each parameter becomes "x", an id that need not exist. The 403 must come nevertheless, so
    // access is decided before the record is looked for.
    const path = endpoint.path.replace(/:\w+/g, 'x');
    const { status } = await owner.send(endpoint.method, path, endpoint.method === 'GET' ? undefined : {});
    // The path stands beside the status only so that a failure tells which endpoint answered
    // otherwise.
    expect([path, status]).toEqual([path, 403]);
  }
});

test('a change is told with its name, and with what was sent in its own record', async () => {
  const { call, companyId: company } = await person('milica.saric', 'Sava');
  const note = { title: 'Pozvati Termo Plus', text: 'Do petka', color: 'yellow' };
  // Taking the rest apart as well proves that one change makes one event, not a second for the
  // call beneath it.
  const [event, ...others] = await heard(() => call(createNote, { body: note }));
  expect(others).toEqual([]);
  expect(event).toMatchObject({
    ...{ outcome: 'success', category: 'DOCUMENT', action: 'created', subject: 'note' },
    ...{ company_id: company, username: 'Milica Šarić', http_path: '', entity_label: note.title }
  });
  // The list leaves http_path empty and only the single event carries it, with the real company id
  // in place of the parameter, together with the fields that were sent.
  const detail = await (await operator()).call(getActivityEvent, { params: { eventId: event!.id } });
  expect(detail).toMatchObject({ http_status: 200, http_path: `/company/${company}/notes`, changes: note });
});

test('what was refused is told to operators, but not the end of a token', async () => {
  const colleague = await person('nikola.djukic', 'Sava');
  const events = await heard(async () => {
    // Neither the old token nor the two calls without one may show up in the expectation below,
    // and the same goes for the plain reading of the access list that succeeds.
    await callWith({ Authorization: 'Bearer old', company_id: colleague.companyId })('GET', '/user/access');
    await stranger('GET', '/user/access');
    await stranger('POST', '/user/refresh-tokens');
    await colleague.call(listCompanyAccess);
    for (let times = 0; times < 3; times += 1)
      await colleague.call(saveCompanySettings, { body: { name: 'Moja firma' } as never });
    // Writing after each attempt puts the two refusals of petar.ilic into separate writes, and
    // they must still become one row with the number 2. The attempt for milica.saric stays a row
    // of its own, so sign-ins are told apart by the name that was tried.
    for (const login of ['petar.ilic', 'petar.ilic', 'milica.saric']) {
      await stranger('POST', '/user/login', { login, password: 'nije ova' });
      writeCollected(db());
    }
    // Nothing is there, and nobody has to mend that.
    await stranger('GET', '/share/public/nobody');
    await colleague.send('GET', `/company/${colleague.companyId}/logo`);
    // A change to a note that isn't there is told, unlike the two readings above that find
    // nothing.
    await colleague.call(updateNote, {
      params: { noteId: 'nobody' },
      body: { title: 'A', text: '', color: '' }
    });
  });
  // Newest first: the missing note, then milica.saric once, petar.ilic twice, and last the refused
  // settings, whose number is left open.
  expect(events.map((event) => [event.outcome, event.http_status, event.subject, event.event_count])).toEqual(
    [
      ['failure', 404, 'note', 1],
      ['denied', 401, 'signIn', 1],
      ['denied', 401, 'signIn', 2],
      ['denied', 403, 'company', expect.any(Number)]
    ]
  );
  expect(events[3]).toMatchObject({
    company_id: colleague.companyId,
    username: 'Nikola Đukić',
    code: 'FORBIDDEN'
  });
  // Place 1 is the attempt for milica.saric. The login is kept among the changes and serves as the
  // label.
  const detail = await (await operator()).call(getActivityEvent, { params: { eventId: events[1]!.id } });
  expect(detail).toMatchObject({ entity_label: 'milica.saric', changes: { login: 'milica.saric' } });
  // The whole answer is searched as text, so the password would be found in whichever field it
  // turned up.
  expect(JSON.stringify(detail)).not.toContain('nije ova');
});

test('equal failures of a day are one row, with their number', async () => {
  const fault = {
    outcome: 'failure',
    action: 'POST /company/:companyId/notes',
    path: '/company/x/notes',
    status: 507,
    code: 'STORAGE_FULL'
  } as const;
  const [sava, vrsac] = [companyId('Sava'), companyId('Vršac')];
  // Counts hours from the beginning of a day, not back from now, so before(2, 10) and before(2,
  // 12) share a day at whatever hour the test runs.
  const before = (days: number, hours: number) =>
    new Date(Date.parse(beginningOf(dayOf(now()), -days)) + hours * 3_600_000).toISOString();
  for (const [company, at, count] of [
    [sava, before(2, 10), 5],
    [sava, before(2, 12), 2],
    [vrsac, now(), 1],
    [sava, now(), 2],
    [sava, now(), 3]
  ] as const)
    keepEvent(db(), { ...fault, id: randomUUID(), at, companyId: company, count });
  const { call } = await operator();
  // Only today's rows make up the group: 2 + 3 of Sava and 1 of Vršac are 6 from two companies,
  // while the 7 of two days ago stay out. Sava is named as the company with more of them, and the
  // summary comes in the language asked for.
  const { failures } = await call(listActivityGroups, { query: { language: 'de' } });
  expect(failures.find(({ code }) => code === fault.code)).toMatchObject({
    ...{ event_count: 6, company_count: 2, company_id: sava },
    ...{ sample_summary: 'Notiz: Erstellen', sample_action: 'NOTE_CREATED', http_path: '/company/{id}/notes' }
  });
  // The rows of two days ago may lie beyond the first hundred, so the next page is joined on
  // before searching.
  const first = await call(listActivity, { query: { limit: 100 } });
  const second = await call(listActivity, { query: { limit: 100, after: first.next! } });
  const shown = [...first.data, ...second.data].filter(({ code }) => code === fault.code);
  // Each company and day has one row, placed by its newest event: Sava today 2 + 3 = 5, Vršac 1,
  // then Sava two days ago 5 + 2 = 7.
  expect(shown.map(({ company_id: id, event_count: count }) => [id, count])).toEqual([
    [sava, 5],
    [vrsac, 1],
    [sava, 7]
  ]);
});

test('strangers who tried many names count by their machines', async () => {
  const refused = {
    outcome: 'denied',
    action: 'POST /user/login',
    path: '/user/login',
    status: 401,
    code: 'MANY_NAMES'
  } as const;
  // Nobody is signed in here, so the machine is all that tells the rows apart: 4 + 2 = 6 for the
  // first and 3 for the second. The first also has the latest event and therefore leads.
  for (const [ip, count] of [
    ['10.0.0.1', 4],
    ['10.0.0.2', 3],
    ['10.0.0.1', 2]
  ] as const)
    keepEvent(db(), { ...refused, id: randomUUID(), at: now(), ip, count });
  const { data } = await (await operator()).call(listActivity, { query: { limit: 100 } });
  const shown = data.filter(({ code }) => code === refused.code);
  expect(shown.map(({ event_count: count }) => count)).toEqual([6, 3]);
});

test('a password is no sign-in until its code has come', async () => {
  const login = { login: 'petar.ilic', password: 'velmora2026' };
  const signIn = async () => (await stranger('POST', '/user/login', login)).body as { challenge: string };
  // The right password alone brings a challenge and must leave no event, neither a success nor a
  // refusal.
  expect(await heard(signIn)).toEqual([]);
  // A second sign-in is needed because heard hands back events and not the answer with the
  // challenge.
  const { challenge } = await signIn();
  // Takes the first number of exactly six digits in the latest mail. Without a match the code is
  // undefined, and the confirmation below fails.
  const [code] = /\b\d{6}\b/.exec(lastMail('petar.ilic@vrsacmetal.rs')) ?? [];
  const confirm = { challenge, method_type: 'email', code };
  expect(await heard(() => stranger('POST', '/user/login/two-factor', confirm))).toMatchObject([
    { outcome: 'success', subject: 'signIn', username: 'Petar Ilić' }
  ]);
});

test('the list goes on where it ended', async () => {
  const { call } = await operator();
  // One page of 40 has to equal pages of 15 and 25 joined together, with no entry twice or left
  // out at the seam. That holds only while the three readings themselves add no row to the list.
  const all = await call(listActivity, { query: { limit: 40 } });
  const first = await call(listActivity, { query: { limit: 15 } });
  const second = await call(listActivity, { query: { limit: 25, after: first.next! } });
  expect([...first.data, ...second.data].map(({ id }) => id)).toEqual(all.data.map(({ id }) => id));
});

test('whoever works is counted once a day, wherever he works, and operators are not', async () => {
  const { call } = await operator();
  const count = async () => {
    writeCollected(db());
    const { sparkline, dau } = await call(getActiveUsers);
    // The last point of the line need not be today's; when its date is another day, nobody has
    // been counted today and 0 stands in.
    return [sparkline.at(-1)?.date === dayOf(now()) ? sparkline.at(-1)!.count : 0, dau];
  };
  const marko = db().one<{ id: string }>("SELECT id FROM users WHERE username = 'marko.stojic'")!.id;
  const [people = 0, dau = 0] = await count();
  // Never in the same millisecond, or nobody could say where he was last.
  for (const [place, name] of ['Sava', 'Vršac', 'Sava'].entries()) {
    const at = new Date(Date.now() + place).toISOString();
    keepPresence(db(), { userId: marko, companyId: companyId(name), at });
  }
  // Three visits in two companies raise both numbers by one only, since the person is counted and
  // not the places.
  expect(await count()).toEqual([people + 1, dau + 1]);
  const overview = await call(getOverview);
  // The third visit, 2 ms after the first, was to Sava again, so the later stamp on an existing
  // row has to win over Vršac.
  expect(overview.latest_users[0]).toMatchObject({ id: marko, company_name: 'Sava Oprema d.o.o.' });
  expect(overview.latest_users.map(({ name }) => name)).not.toContain('Vesna Operator');
});

test('newcomers are followed by their week and by what brought them', async () => {
  const { call } = await operator();
  const id = randomUUID();
  const at = (days: number) => new Date(Date.now() - days * dayLength).toISOString();
  // The attribution is stored as JSON in URI encoding, the form in which addSampleActivity writes
  // it too.
  db().insert('users', {
    ...{ id, username: id, email: 'a@primer.rs', first_name: 'A', last_name: 'B', created_at: at(21) },
    attribution: encodeURIComponent(JSON.stringify({ utm_source: 'Sajam', ad_id: '7' }))
  });
  // Days 21, 14 and 0 share a weekday and fall into weeks one, two and four after joining. Day 13
  // is the day after day 14 and may already begin a new calendar week, which is why the third
  // number below stays open.
  for (const days of [21, 14, 13, 0]) keepPresence(db(), { userId: id, companyId: '', at: at(days) });
  const { rows, totals } = await call(getGuidedOnboarding, { query: { days: 30 } });
  const nothingMore = { companies: 0, configured: 0, drafts: 0, active: 0 };
  expect(rows).toContainEqual({ source: 'Sajam', ad_id: '7', registered: 1, ...nothingMore });
  expect(totals.registered).toBe(rows.reduce((sum, row) => sum + row.registered, 0));

  // Everybody else is moved 400 days back, far outside the six weeks asked for, so that exactly
  // one cohort with one person remains. It must come after the onboarding figures, which read the
  // same created_at.
  db().run('UPDATE users SET created_at = :old WHERE id <> :id', { old: at(400), id });
  const { cohorts } = await call(getCohortRetention, { query: { weeks: 6 } });
  expect(cohorts).toHaveLength(1);
  expect(cohorts[0]).toMatchObject({ size: 1 });
  expect(cohorts[0]!.retention.map(({ count }) => count)).toEqual([1, 1, expect.any(Number), 1]);
});

test('it is known who has asked the AI, and never what', async () => {
  const { call } = await person('milica.saric', 'Sava');
  const ask = (await operator()).call;
  const before = await ask(getAiUsage);
  await call(askDrive, { body: { query: 'tajni ugovor' } });
  // This answer is thrown away. The call only gives the question before it time to be noted, as in
  // heard.
  await ask(getAiUsage);
  writeCollected(db());
  expect((await ask(getAiUsage)).calls).toBe(before.calls + 1);
  // Looks for a word of the question in the stored changes, so not even a part of it may have been
  // kept.
  expect(db().all("SELECT 1 FROM activity_events WHERE changes LIKE '%tajni%'")).toEqual([]);
});

test('a month knows the pages that were recognised, the new signatures and the storage at its end', async () => {
  const owner = await person('milica.saric', 'Sava');
  const months = () => {
    writeCollected(db());
    return monthsOf(db(), owner.companyId, now());
  };
  // The job closes the month that ends at "until": the beginning of March gives the row 2026-02,
  // with the storage filled in.
  startJob(db(), 'MONTH_END', {}, { since: '', until: beginningOf('2026-03-01') });
  await jobsDone();
  // Asks for 99 months so that February 2026 is still within reach; the oldest comes first.
  expect(monthsOf(db(), owner.companyId, now(), 99)[0]).toMatchObject({
    ...{ month: '2026-02', signatures: 0, drive_bytes: expect.any(Number), mail_bytes: expect.any(Number) }
  });
  const before = months().at(-1)!;
  emit(db(), 'pages.recognised', { companyId: owner.companyId, pages: 4 });
  // A reading without pages must pass without harm and add nothing, so the sum stays at 4.
  emit(db(), 'pages.recognised', { companyId: owner.companyId, pages: 0 });

  const drives = await owner.call(listDriveWorkspaces);
  const drive = drives.find(({ name }) => name === 'Disk firme');
  const send = (method: string, path: string, bytes: Uint8Array, name: string, fields: object = {}) => {
    const form = new FormData();
    for (const [field, value] of Object.entries(fields)) form.set(field, String(value));
    form.set('file', new Blob([bytes as BlobPart]), name);
    return owner.send(method, path, form);
  };
  // The signature is made with a certificate from the service's own data folder.
  const identity = await openTestIdentity(join(service().dataFolder, 'certificates'), 'djordje-curcic');
  const plain = (await pdfFile(['Ugovor'])).bytes;
  const signed = await signSample(plain, identity, new Date());
  // What comes signed was signed elsewhere.
  await send('POST', `/drive/nodes/${drive!.root_node_id}/upload`, signed, 'tuđ.pdf');
  const { body } = await send('POST', `/drive/nodes/${drive!.root_node_id}/upload`, plain, 'naš.pdf');
  const { id } = (body as { node: { id: string } }).node;
  await jobsDone();
  // The same file gets signed content in place of the plain one, and this is the one signature
  // that counts. The revision expected is 1, so nothing may have changed the file since its
  // upload.
  await send('PUT', fillPath(saveNodeContent.path, { nodeId: id }), signed, 'naš.pdf', {
    expected_revision: 1,
    operation_id: randomUUID()
  });
  await jobsDone();
  const after = months().at(-1)!;
  // Of the two signed files sent, only the one that was here unsigned before raises the number,
  // hence + 1 and not + 2.
  expect(after).toMatchObject({ ocr_pages: before.ocr_pages + 4, signatures: before.signatures + 1 });
  // For the month that still lasts, monthsOf gives a size too, so the uploads show at once.
  expect(after.drive_bytes).toBeGreaterThan(before.drive_bytes!);
  const { data } = await (await operator()).call(getOcrUsage);
  expect(data.find(({ company_id: company }) => company === owner.companyId)?.pages).toBe(after.ocr_pages);
});

test('a service that fails says so in the events', async () => {
  // The fault is made on purpose; its error output would only clutter the run.
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const { call } = await person('milica.saric', 'Sava');
  const [event] = await heard(async () => {
    // Makes the next reading of this path fail. A reading that breaks with 500 is told, while
    // those that merely found nothing were not.
    await stranger('POST', '/test/faults', { path: '/user/access', kind: 'error' });
    await call(listCompanyAccess);
  });
  expect(event).toMatchObject({
    outcome: 'failure',
    http_status: 500,
    code: 'INTERNAL_ERROR',
    action: 'viewed'
  });
});

test('events are kept for 90 days, and tell of work that was given up', async () => {
  const old = { id: randomUUID(), outcome: 'success', action: 'POST /company/partner' } as const;
  // One day past the limit, so the tidying has to remove it. The job started next gets its time
  // when jobsDone is awaited.
  keepEvent(db(), { ...old, at: new Date(Date.now() - 91 * dayLength).toISOString() });
  startJob(db(), 'ACTIVITY_TIDYING', {}, { since: '', until: now() });
  const title = 'notifications.jobs.fileReading';
  const [event] = await heard(async () => {
    emit(db(), 'job.given-up', { type: 'X', title, reason: '', companyId: null, userId: null });
    await jobsDone();
  });
  // A job has no call behind it, so the method and the label are empty and its title stands under
  // "job".
  expect(event).toMatchObject({ outcome: 'failure', job: title, http_method: '', entity_label: '' });
  const { call } = await operator();
  const { notifications } = await call(listNotifications);
  expect(notifications[0]).toMatchObject({ subtitle: title, data: { path: '/admin' } });
  // The call hands back the body of a refusal instead of throwing, so the code can be compared
  // directly.
  expect(await call(getActivityEvent, { params: { eventId: old.id } })).toMatchObject({ code: 'NOT_FOUND' });
});
