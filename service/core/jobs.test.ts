import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { expect, test, vi } from 'vitest';
import { getJob, stopJob } from '#contract/jobs.ts';
import { listNotifications } from '#contract/notifications.ts';
import { lastTime, nextTime } from './clock.ts';
import { dayLength, localTimeOf } from './days.ts';
import { again, defineJob, findJob, forgetOldJobs, growingPauses, startJob, type Period } from './jobs.ts';
import { Refusal } from './refusal.ts';
import { Service } from './service.ts';
import { useService } from './service.double.ts';

const { db, person, soon, service, companyId } = useService();
const tried = (type: string) =>
  db().one<{ tries: number }>('SELECT tries FROM jobs WHERE type = :type', { type })!.tries;
const userId = (username: string) =>
  db().one<{ id: string }>('SELECT id FROM users WHERE username = :username', { username })!.id;
const statusOf = (id: string) => findJob(service(), id)!.job.status;

test('lines take turns and keep their order, and one that waits for an outside server holds up nobody', async () => {
  const order: string[] = [];
  const now: string[] = [];
  let most = 0;
  let answer = () => {};
  const silent = new Promise<void>((resolve) => (answer = resolve));
  defineJob<string>(
    'DELIVERY',
    async (_job, message) => {
      const [line = ''] = message;
      expect(now).not.toContain(line);
      order.push(message);
      most = Math.max(most, now.push(line));
      await (line === 'x' ? silent : pause(2));
      now.splice(now.indexOf(line), 1);
    },
    { atOnce: 3 }
  );
  const messages = (line: string, count: number) =>
    Array.from({ length: count }, (_, index) => `${line}${index}`);
  const ids = db().transaction(() =>
    [...messages('x', 40), ...messages('a', 40), ...messages('b', 2), ...messages('c', 2)].map((message) =>
      startJob(db(), 'DELIVERY', {}, message, { line: message[0] })
    )
  );
  await soon(() => expect(order).toHaveLength(45));
  expect(order.indexOf('c1')).toBeLessThan(12);
  expect(most).toBe(3);
  answer();
  await soon(() => expect(new Set(ids.map(statusOf))).toEqual(new Set(['completed'])));
  const byLine = Object.groupBy(order, ([line = '']) => line);
  expect(byLine).toEqual({
    x: messages('x', 40),
    a: messages('a', 40),
    b: messages('b', 2),
    c: messages('c', 2)
  });
});

test('work without an end lets others pass, and goes on as the same job', async () => {
  const order: string[] = [];
  const rest = { long: 3, short: 1 };
  const rows = () =>
    db().all<{ line: string; tries: number; start_at: string }>(
      "SELECT line, tries, start_at FROM jobs WHERE type = 'READING' AND status <> 'completed' ORDER BY line"
    );
  const later = new Date(Date.now() + 3_600_000).toISOString();
  defineJob<keyof typeof rest>(
    'READING',
    async (job, name) => {
      while (rest[name] > 0) {
        rest[name] -= 1;
        order.push(name);
        await pause(5);
        if (job.othersWait) return again();
      }
      return again(later);
    },
    { atOnce: 1 }
  );
  const begin = (name: string) => startJob(db(), 'READING', {}, name, { line: name, unlessWaiting: true });
  db().transaction(() => {
    expect(begin('long')).toBe(begin('long'));
    begin('short');
  });
  const waiting = ['long', 'short'].map((line) => ({ line, tries: 0, start_at: later }));
  await soon(() => expect(rows()).toEqual(waiting));
  expect(order).toEqual(['long', 'short', 'long', 'long']);

  // Somebody who doesn't want to wait that long starts no second row of such jobs.
  rest.long = 1;
  const extra = begin('long');
  await soon(() => expect(statusOf(extra)).toBe('completed'));
  expect([rest.long, rows()]).toEqual([0, waiting]);
});

test('a watched job fails at once with its reason, others are tried again until a person is told', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  const fail = async () => {
    throw new Error('The server is being repaired');
  };
  const refuse = async () => {
    throw new Refusal(422, 'ADDRESS_UNKNOWN', 'Nobody lives there');
  };
  defineJob('WATCHED', fail);
  defineJob('STUBBORN', fail, { retryAfter: [0, 0], title: 'common.save' });
  defineJob('REFUSED', refuse, { retryAfter: growingPauses, title: 'common.send' });
  const { call } = await person('nikola.djukic', 'Sava');
  const heard = async () =>
    (await call(listNotifications)).notifications
      .filter(({ notification_type: type }) => type === 'job_given_up')
      .map(({ subtitle, body }) => [subtitle, body]);
  const by = { companyId: companyId('Sava'), userId: userId('nikola.djukic') };

  const watched = startJob(db(), 'WATCHED', by, null);
  await soon(() => expect(statusOf(watched)).toBe('failed'));
  expect(await call(getJob, { params: { jobId: watched } })).toMatchObject({
    result: { code: 'INTERNAL_ERROR' }
  });
  expect(await heard()).toEqual([]);

  const ids = ['STUBBORN', 'REFUSED'].map((type) => startJob(db(), type, by, null));
  await soon(() => expect(ids.map(statusOf)).toEqual(['failed', 'failed']));
  expect([tried('WATCHED'), tried('STUBBORN'), tried('REFUSED')]).toEqual([1, 3, 1]);
  expect(findJob(service(), ids[1]!)!.job.result).toEqual({
    error: 'Nobody lives there',
    code: 'ADDRESS_UNKNOWN'
  });
  expect((await heard()).sort()).toEqual([
    ['common.save', ''],
    ['common.send', 'Nobody lives there']
  ]);
});

test('a job waits for its time, exists once for its key, and can be stopped before', async () => {
  const ran: { name: string; at: string }[] = [];
  defineJob<string>('LATER', async (_job, name) => ran.push({ name, at: at(0) }));
  const at = (milliseconds: number) => new Date(Date.now() + milliseconds).toISOString();
  const { call, companyId: company } = await person('milica.saric', 'Sava');
  const planned = at(600);
  const first = startJob(db(), 'LATER', {}, 'soon', { at: planned, key: 'reminder-1' });
  expect(startJob(db(), 'LATER', {}, 'twice', { at: at(0), key: 'reminder-1' })).toBe(first);
  const stopped = startJob(db(), 'LATER', { companyId: company }, 'never', { at: at(60_000) });
  await call(stopJob, { params: { jobId: stopped } });
  await soon(() => expect(ran).toMatchObject([{ name: 'soon' }]));
  expect(ran[0]!.at >= planned).toBe(true);
  expect(statusOf(stopped)).toBe('cancelled');
});

test.each([
  ['in winter', '2026-12-31T12:00:00.000Z', '2027-01-01T07:00:00.000Z', '2026-12-31T07:00:00.000Z'],
  ['at the hour itself', '2027-01-01T07:00:00.000Z', '2027-01-02T07:00:00.000Z', '2027-01-01T07:00:00.000Z'],
  [
    'over the change of clocks',
    '2027-03-27T12:00:00.000Z',
    '2027-03-28T06:00:00.000Z',
    '2027-03-27T07:00:00.000Z'
  ]
])('eight in the morning is the company’s, %s', (_case, now, next, last) => {
  expect([nextTime('0 8 * * *', now), lastTime('0 8 * * *', now)]).toEqual([next, last]);
});

test('what the clock had planned while the machine was off is made up for once', async () => {
  const periods: Period[] = [];
  const now = () => new Date().toISOString();
  // Half a day away, so that it doesn't strike meanwhile.
  const clock = `0 ${(Number(localTimeOf(now()).slice(11, 13)) + 12) % 24} * * *`;
  defineJob<Period>('DAILY', async (_job, period) => periods.push(period), {
    clock,
    title: 'common.send'
  });
  const planned = (data: Service['db']) =>
    data.all<{ start_at: string; input: string }>(
      "SELECT start_at, input FROM jobs WHERE type = 'DAILY' AND status = 'queued' ORDER BY start_at"
    );
  const folder = await mkdtemp(join(tmpdir(), 'velmora-clock-'));
  const run = async (work: (started: Service) => unknown) => {
    const started = new Service(folder);
    started.resume();
    await work(started);
    started.close();
  };

  const next = nextTime(clock, now());
  await run(({ db }) => expect(planned(db)).toMatchObject([{ start_at: next }]));
  // As if the clock had been ahead then, and was put right.
  const later = new Date(Date.now() + 3_600_000).toISOString();
  await run(({ db }) => db.run("UPDATE jobs SET created_at = :later WHERE type = 'DAILY'", { later }));
  await run(({ db }) => expect(planned(db)).toMatchObject([{ start_at: next }]));
  // As if it had been planned ten days ago, and the machine was off since.
  const missed = new Date(Date.parse(next) - 10 * dayLength).toISOString();
  await run(({ db }) => {
    db.run("UPDATE jobs SET start_at = :missed, once_key = :missed, input = :input WHERE type = 'DAILY'", {
      missed,
      input: JSON.stringify({ since: '2020-01-01T07:00:00.000Z' })
    });
  });
  for (let start = 0; start < 3; start += 1) {
    await run(({ db }) => soon(() => expect(planned(db)).toMatchObject([{ start_at: next }])));
  }
  expect(periods).toEqual([{ since: '2020-01-01T07:00:00.000Z', until: lastTime(clock, now()) }]);
  await rm(folder, { recursive: true });
});

test('old jobs are forgotten, but not those of people, nor when each kind has run last', async () => {
  const old = [
    ['2020-01-01', null],
    ['2020-01-02', userId('milica.saric')],
    ['2020-01-03', null]
  ] as const;
  for (const [day, user_id] of old) {
    const times = { created_at: day, finished_at: day };
    db().insert('jobs', { id: day, type: 'OLD', user_id, status: 'completed', input: 'null', ...times });
  }
  await forgetOldJobs(service(), '2021-01-01');
  expect(old.map(([id]) => Boolean(findJob(service(), id)))).toEqual([false, true, true]);
});
