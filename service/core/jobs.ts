import { setImmediate as nextTurn } from 'node:timers/promises';
import { v7 as newId } from 'uuid';
import type { Job, JobStatus } from '#contract/jobs.ts';
import { lastTime, nextTime } from './clock.ts';
import type { Database } from './database.ts';
import { emit } from './events.ts';
import { inLineOf } from './places.ts';
import { Refusal } from './refusal.ts';
import type { Service } from './service.ts';

declare module './events.ts' {
  interface EventMap {
    /** Nobody watched this job, and it isn't tried again. A reason is there where somebody can do something about it. */
    'job.given-up': {
      type: string;
      title: string;
      reason: string;
      companyId: string | null;
      userId: string | null;
    };
  }
}

type JobRow = Omit<Job, 'counters' | 'logs' | 'can_stop' | 'result'> & {
  created_at: string;
  company_id: string | null;
  user_id: string | null;
  counters: string;
  logs: string;
  can_stop: number;
  input: string;
  result: string | null;
  start_at: string;
  finished_at: string | null;
  tries: number;
  line: string;
};

/** What a running job can say and ask. What it has written stays when it is stopped. */
export class RunningJob {
  readonly id: string;
  readonly service: Service;
  readonly companyId: string | null;
  readonly userId: string | null;
  readonly #line: Pick<JobRow, 'type' | 'line'>;

  constructor(service: Service, row: JobRow) {
    this.service = service;
    this.#line = row;
    this.id = row.id;
    this.companyId = row.company_id;
    this.userId = row.user_id;
  }

  get stopped() {
    // Its row goes too when its company is deleted.
    return this.service.closed || findRow(this.service.db, this.id)?.status !== 'running';
  }

  /** Whether jobs of other lines wait for a place. Work that can go on for hours lets them pass by `again()`. */
  get othersWait() {
    return queues.get(this.service.db)!.othersWait(this.#line.type, this.#line.line);
  }

  /**
   * From here on nobody can stop it: half of what it writes would be worse than nothing. Cut short by the end of the
   * service, it begins anew.
   */
  mustFinish() {
    noteJob(this.service.db, this.id, { can_stop: 0 });
  }

  /** What it does from here on, should it be cut short: for work that must not be done twice. */
  goOnWith(input: unknown) {
    noteJob(this.service.db, this.id, { input: JSON.stringify(input) });
  }

  progress(percent: number) {
    noteJob(this.service.db, this.id, { progress: Math.round(percent) });
  }

  /** What it has counted so far, also before the service was stopped and started again. */
  get counters() {
    return JSON.parse(this.#row().counters) as Job['counters'];
  }

  count(key: string, by = 1) {
    const { counters } = this;
    const counter = counters.find((known) => known.key === key);
    if (counter) counter.value += by;
    else counters.push({ key, value: by });
    noteJob(this.service.db, this.id, { counters: JSON.stringify(counters) });
  }

  log(message: string, level: Job['logs'][number]['level'] = 'info') {
    const logs = JSON.parse(this.#row().logs) as Job['logs'];
    logs.push({ created_at: new Date().toISOString(), message, level });
    noteJob(this.service.db, this.id, { logs: JSON.stringify(logs.slice(-500)) });
  }

  #row() {
    return findRow(this.service.db, this.id)!;
  }
}

type Limits = {
  canStop?: boolean;
  /** How many of this kind run side by side; the others wait. Those that mostly wait for outside servers can be many. */
  atOnce?: number;
  /** How many of one line run side by side. Only one by one do they keep their order. */
  inLine?: number;
};
/** Work that nobody watches. */
type Unwatched = {
  /**
   * It is tried again after so many seconds each time, such as `growingPauses`, and people hear when the last try has
   * failed. Without this it fails at once, and whoever has started it sees why. A refusal is never tried again.
   */
  retryAfter?: readonly number[];
  /** What people call it who are told that it was given up: a text of the page. */
  title: string;
  /**
   * When it starts by itself: minute, hour, day, month and weekday in the company's time, such as "0 8 * * *". What was
   * missed while the machine was off is made up for by one job. The work gets a `Period` as its input.
   */
  clock?: string;
};
type Options = Limits & (Unwatched | { [Key in keyof Unwatched]?: never });

/** What a job by the clock is for: everything since the last time, which it was for already, up to this one. */
export type Period = {
  since: string;
  until: string;
  /** What it has done before it was cut short: all up to this id. */
  after?: string;
};

/** For what depends on others, such as a server that is being repaired: the last try is a day later. */
export const growingPauses = [10, 60, 300, 1800, 7200, 21_600, 57_600] as const;

class Again {
  readonly at: string;

  constructor(at: string) {
    this.at = at;
  }
}
/**
 * What a job answers that isn't done for good: the same job goes back to the end of its line, and runs again at that
 * time. What is done every few minutes for one record thus leaves no heap of old jobs.
 */
export const again = (at = new Date().toISOString()) => new Again(at);

/** So often the work of a disabled company looks whether it may go on. */
const restMilliseconds = 10 * 60_000;
export const afterRest = () => again(new Date(Date.now() + restMilliseconds).toISOString());

type Work = (job: RunningJob, input: never) => Promise<unknown>;
type Kind = { work: Work } & Required<Limits> & Partial<Unwatched> & Required<Pick<Unwatched, 'retryAfter'>>;
const kinds = new Map<string, Kind>();

/** Declares what a kind of job does. A job cut short by the end of the service begins again at its next start. */
export function defineJob<Input>(
  type: string,
  work: (job: RunningJob, input: Input) => Promise<unknown>,
  options: Options = {}
) {
  kinds.set(type, { canStop: true, atOnce: 4, inLine: 1, retryAfter: [], ...options, work: work as Work });
}

type Plan = {
  /** It waits until then. */
  at?: string;
  /** With a key it exists only once, whoever asks again. */
  key?: string;
  /** Whom it may hold up: such as a mailbox, or the receiver of messages. Without this it is the company. */
  line?: string;
  /** Not if one of its line begins by then anyway, and will see all that is there. */
  unlessWaiting?: boolean;
};

/**
 * Puts a job into its line. Its row belongs to the change around this call, so the job starts once that is safe, and not
 * at all if it is undone. The lines of a kind take turns, so nobody waits for all that another has to do.
 */
export function startJob(
  place: Database | { db: Database },
  type: string,
  by: { companyId?: string | null; userId?: string | null },
  input: unknown,
  { at: startAt, key, line = by.companyId ?? '', unlessWaiting }: Plan = {}
) {
  const db = 'db' in place ? place.db : place;
  const kind = kinds.get(type);
  if (!kind) throw new Error(`There is no job "${type}"`);
  const now = new Date().toISOString();
  const at = startAt ?? now;
  const known = (key && findByKey(db, type, key)) || (unlessWaiting && findWaiting(db, type, line, at));
  if (known) return known.id;
  const id = newId();
  db.insert('jobs', {
    id,
    type,
    company_id: by.companyId,
    user_id: by.userId,
    status: 'queued',
    can_stop: kind.canStop,
    input: JSON.stringify(input ?? null),
    line,
    start_at: at,
    once_key: key,
    created_at: now
  });
  queues.get(db)?.expect(type, line, at);
  return id;
}

/** A job, the company that it works for, and who has started it. */
export function findJob({ db }: { db: Database }, id: string) {
  const row = findRow(db, id);
  return row && { job: toJob(row), companyId: row.company_id, userId: row.user_id };
}

export function stopJob({ db }: { db: Database }, { id, can_stop: canStop }: Job) {
  if (!canStop) throw new Refusal(409, 'JOB_CANT_STOP', "This job can't be stopped");
  db.run("UPDATE jobs SET status = 'cancelling' WHERE id = :id AND status = 'running'", { id });
  if (findRow(db, id)?.status === 'queued') finish(db, id, 'cancelled', null);
}

const queues = new WeakMap<Database, JobQueue>();
/** Timers stand still while a laptop sleeps, so the queue looks at the clock this often. */
const lookMilliseconds = 20_000;
/** A job during which the service ends again and again may be the cause, and would keep it from ever starting. */
const mostTries = 8;

/** The jobs of one kind: whose turn it is, and who is at work. */
class Turns {
  /** Lines in which a job may be due. The first has waited longest. */
  readonly waiting = new Set<string>();
  readonly running = new Map<string, JobRow>();

  inLine(line: string) {
    return [...this.running.values()].filter((row) => row.line === line).length;
  }
}

/** Runs the jobs of one data folder: of each kind only so many at once, one line after the other. */
export class JobQueue {
  readonly #service: Service;
  readonly #turns = new Map<string, Turns>();
  readonly #soon = new Set<string>();
  #timer?: NodeJS.Timeout;
  #looksAt = Infinity;
  #lookedAt = '';

  constructor(service: Service) {
    this.#service = service;
    queues.set(service.db, this);
  }

  /** Takes up what an earlier run left unfinished. */
  resume() {
    const { db } = this.#service;
    db.transaction(() => {
      const cutShort = db.all<JobRow>("SELECT * FROM jobs WHERE status IN ('running', 'cancelling')");
      for (const row of cutShort) {
        if (row.status === 'cancelling') finish(db, row.id, 'cancelled', null);
        else if (row.tries >= mostTries && kinds.has(row.type)) giveUp(db, row);
        else db.update('jobs', row.id, { status: 'queued' });
      }
    });
    this.#planAnew();
    this.#look();
  }

  /** A clock that was ahead has put work off to a time that is far away now. */
  #planAnew() {
    const { db } = this.#service;
    const now = new Date().toISOString();
    db.transaction(() => {
      db.run(
        `UPDATE jobs SET created_at = :now,
           start_at = strftime('%Y-%m-%dT%H:%M:%fZ', start_at, (julianday(:now) - julianday(created_at)) || ' days')
         WHERE status = 'queued' AND created_at > :now AND start_at IS NOT once_key`,
        { now }
      );
      // What strikes by the clock itself is planned anew.
      for (const [type, { clock }] of kinds) if (clock) keepTimetable(db, type, clock, now);
    });
  }

  /** A job of this line begins at that time. */
  expect(type: string, line: string, at: string) {
    const wait = Date.parse(at) - Date.now();
    if (wait > 0) return this.#lookIn(wait);
    this.#turnsOf(type).waiting.add(line);
    this.#beginSoon(type);
  }

  othersWait(type: string, line: string) {
    return [...this.#turnsOf(type).waiting].some((other) => other !== line);
  }

  /**
   * Once the change is safe that is being made now, and after those who wait for an answer of the service: however many
   * jobs there are, these get their turn between them.
   */
  #beginSoon(type: string) {
    if (this.#soon.has(type)) return;
    this.#soon.add(type);
    setImmediate(() => {
      this.#soon.delete(type);
      this.#begin(type);
    });
  }

  #begin(type: string) {
    const service = this.#service;
    const kind = kinds.get(type);
    const turns = this.#turnsOf(type);
    if (service.closed || !kind || turns.running.size >= kind.atOnce) return;
    const next = this.#findNext(type, kind, turns);
    if (!next) return;

    let input: unknown;
    try {
      input = takeUp(service.db, kind, next);
    } catch (error) {
      // As on a full disk. The next look at the clock tries again.
      return console.error('[jobs]', error);
    }
    turns.running.set(next.id, next);
    const standBehind = () => {
      turns.waiting.delete(next.line);
      turns.waiting.add(next.line);
      this.#beginSoon(type);
    };
    standBehind();
    runJob(service, kind, next, input)
      // What couldn't be written down begins again at the next start of the service.
      .catch((error) => service.closed || console.error('[jobs]', error))
      .finally(() => {
        turns.running.delete(next.id);
        standBehind();
      });
  }

  /** The oldest job of the line whose turn it is. */
  #findNext(type: string, kind: Kind, turns: Turns) {
    for (const line of turns.waiting) {
      if (turns.inLine(line) >= kind.inLine) continue;
      const first = this.#service.db.one<JobRow>(
        `SELECT * FROM jobs WHERE status = 'queued' AND type = :type AND line = :line
         ORDER BY start_at, id LIMIT 1`,
        { type, line }
      );
      const wait = first && Date.parse(first.start_at) - Date.now();
      if (wait !== undefined && wait <= 0) return first;
      turns.waiting.delete(line);
      if (wait) this.#lookIn(wait);
    }
  }

  /** What is cut short now hasn't failed, and has its tries before it. */
  close() {
    clearTimeout(this.#timer);
    for (const id of [...this.#turns.values()].flatMap(({ running }) => [...running.keys()])) {
      this.#service.db.run(
        "UPDATE jobs SET status = 'queued', tries = tries - 1 WHERE id = :id AND status = 'running'",
        { id }
      );
    }
  }

  #look() {
    const { db } = this.#service;
    const now = new Date().toISOString();
    if (now < this.#lookedAt) this.#planAnew();
    this.#lookedAt = now;
    this.#looksAt = Infinity;
    this.#lookIn(lookMilliseconds);
    const due = db.all<{ type: string; line: string }>(
      `SELECT type, line FROM jobs WHERE status = 'queued' AND start_at <= :now
       GROUP BY type, line ORDER BY min(start_at)`,
      { now }
    );
    for (const { type, line } of due) this.expect(type, line, now);
    const later = db.one<{ start_at: string }>(
      "SELECT start_at FROM jobs WHERE status = 'queued' AND start_at > :now ORDER BY start_at LIMIT 1",
      { now }
    );
    if (later) this.#lookIn(Date.parse(later.start_at) - Date.now());
  }

  #lookIn(milliseconds: number) {
    const wait = Math.max(0, Math.min(milliseconds, lookMilliseconds));
    const at = Date.now() + wait;
    if (at >= this.#looksAt || this.#service.closed) return;
    clearTimeout(this.#timer);
    this.#looksAt = at;
    this.#timer = setTimeout(() => this.#look(), wait).unref();
  }

  #turnsOf(type: string) {
    return this.#turns.get(type) ?? this.#turns.set(type, new Turns()).get(type)!;
  }
}

function takeUp(db: Database, { clock }: Kind, row: JobRow) {
  return db.withoutWaiting(() =>
    db.transaction(() => {
      db.update('jobs', row.id, { status: 'running', tries: row.tries + 1 });
      return clock ? takePeriod(db, clock, row) : (JSON.parse(row.input) as unknown);
    })
  );
}

async function runJob(service: Service, kind: Kind, row: JobRow, input: unknown) {
  const { db } = service;
  const { id, type } = row;
  const job = new RunningJob(service, row);
  const line = { line: `${type} ${row.line}`, holder: row.company_id ?? row.user_id ?? row.line };
  try {
    const result = await inLineOf(line, () => kind.work(job, input as never));
    // The service is closing: the job stays open and begins again at the next start.
    if (service.closed) return;
    if (result instanceof Again && !job.stopped) standAgain(db, row, result.at);
    else finish(db, id, job.stopped ? 'cancelled' : 'completed', result instanceof Again ? null : result);
  } catch (error) {
    if (service.closed) return;
    const refusal = error instanceof Refusal ? error : undefined;
    if (!refusal) console.error(`[jobs] ${type} failed:`, error);
    const pause = refusal || job.stopped ? undefined : kind.retryAfter[row.tries];
    db.withoutWaiting(() =>
      db.transaction(() => {
        job.log(refusal?.message ?? serviceFailed, pause === undefined ? 'error' : 'warning');
        if (pause === undefined) return giveUp(db, row, refusal);
        putOff(db, id, new Date(Date.now() + pause * 1000).toISOString());
      })
    );
  }
  // What is done must not be done again after a power cut.
  await db.saved();
}

/** How a job stands. All others would wait if it went to the disk at once. */
const noteJob = (db: Database, id: string, state: Partial<JobRow>) =>
  db.withoutWaiting(() => db.update('jobs', id, state));

/** One of its line that has the same to do, and begins by then, does it for both. */
function standAgain(db: Database, { id, type, line, input }: JobRow, at: string) {
  if (findWaiting(db, type, line, at, input)) return finish(db, id, 'completed', null);
  putOff(db, id, at, { tries: 0 });
}

/** Back into its line until then. Whether the clock was ahead shows by when that was written. */
const putOff = (db: Database, id: string, at: string, state: Partial<JobRow> = {}) =>
  noteJob(db, id, { ...state, status: 'queued', start_at: at, created_at: new Date().toISOString() });

const serviceFailed = 'The service has failed';

function giveUp(
  db: Database,
  { id, type, company_id: companyId, user_id: userId }: JobRow,
  refusal?: Refusal
) {
  finish(db, id, 'failed', {
    error: refusal?.message ?? serviceFailed,
    code: refusal?.code ?? 'INTERNAL_ERROR'
  });
  const { title } = kinds.get(type)!;
  if (!title) return;
  emit(db, 'job.given-up', { type, title, reason: refusal?.message ?? '', companyId, userId });
}

function finish(db: Database, id: string, status: JobStatus, result: unknown) {
  noteJob(db, id, {
    status,
    ...(status === 'completed' ? { progress: 100 } : {}),
    result: JSON.stringify(result ?? null),
    finished_at: new Date().toISOString()
  });
}

/** The next job by the clock waits in the line like all others. A newer version may want it at another time. */
function keepTimetable(db: Database, type: string, clock: string, now: string) {
  const waiting = db.one<{ id: string; input: string; once_key: string }>(
    `SELECT id, input, once_key FROM jobs
     WHERE status = 'queued' AND type = :type AND once_key IS NOT NULL ORDER BY once_key DESC LIMIT 1`,
    { type }
  );
  const at = nextTime(clock, now);
  // One that was missed begins now, and plans the next.
  if (waiting && (waiting.once_key <= now || waiting.once_key === at)) return;
  if (waiting) db.run('DELETE FROM jobs WHERE id = :id', { id: waiting.id });
  // The clock was ahead: what it has done for days to come is done again then.
  db.run('DELETE FROM jobs WHERE type = :type AND once_key > :now AND finished_at IS NOT NULL', {
    type,
    now
  });
  const { since = now } = waiting ? (JSON.parse(waiting.input) as { since?: string }) : {};
  startJob(db, type, {}, { since: since < now ? since : now }, { at, key: at });
}

/** It ends with the last time that has passed, however many were missed, and the next job's begins there. */
function takePeriod(db: Database, clock: string, { id, type, input, start_at: planned }: JobRow) {
  const known = JSON.parse(input) as { since: string; until?: string };
  // Begun before, and cut short.
  if (known.until) return known;
  const last = lastTime(clock, new Date().toISOString());
  const until = last > planned ? last : planned;
  const next = nextTime(clock, until);
  db.update('jobs', id, { input: JSON.stringify({ ...known, until }) });
  startJob(db, type, {}, { since: until }, { at: next, key: next });
  // What runs each minute would leave 43,200 of them a month.
  db.run('DELETE FROM jobs WHERE type = :type AND user_id IS NULL AND finished_at IS NOT NULL', { type });
  return { ...known, until };
}

/**
 * What the service did by itself long ago, but for the last of each kind in a company, since lists say when that was.
 * What people have started stays, as their records refer to it.
 */
export async function forgetOldJobs(service: Service, before: string) {
  const { db } = service;
  const findEnd = 'SELECT max(id) AS end FROM (SELECT id FROM jobs WHERE id > :start ORDER BY id LIMIT 2000)';
  for (let start: string | null = ''; !service.closed; await nextTurn()) {
    const { end }: { end: string | null } = db.one<{ end: string | null }>(findEnd, { start })!;
    if (end === null) return;
    db.withoutWaiting(() =>
      db.run(
        `DELETE FROM jobs WHERE id > :start AND id <= :end AND finished_at < :before AND user_id IS NULL AND EXISTS (
           SELECT 1 FROM jobs AS later
           WHERE later.company_id IS jobs.company_id AND later.type = jobs.type AND later.created_at > jobs.created_at
         )`,
        { start, end, before }
      )
    );
    start = end;
  }
}

function findByKey(db: Database, type: string, key: string) {
  return db.one<{ id: string }>('SELECT id FROM jobs WHERE type = :type AND once_key = :key', { type, key });
}

const findWaiting = (db: Database, type: string, line: string, by: string, input?: string) =>
  db.one<{ id: string }>(
    `SELECT id FROM jobs WHERE status = 'queued' AND type = :type AND line = :line AND start_at <= :by
       AND input = coalesce(:input, input) LIMIT 1`,
    { type, line, by, input }
  );

function findRow(db: Database, id: string) {
  return db.one<JobRow>('SELECT * FROM jobs WHERE id = :id', { id });
}

function toJob(row: JobRow): Job {
  return {
    id: row.id,
    type: row.type,
    status: row.status,
    progress: row.progress,
    counters: JSON.parse(row.counters) as Job['counters'],
    logs: JSON.parse(row.logs) as Job['logs'],
    can_stop: Boolean(row.can_stop),
    result: row.result === null ? null : (JSON.parse(row.result) as unknown)
  };
}
