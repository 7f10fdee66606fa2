import { v7 as newId } from 'uuid';
import type { Job, JobStatus } from '#contract/jobs.ts';
import { lastTime, nextTime } from './clock.ts';
import type { Database } from './database.ts';
import { emit } from './events.ts';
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
  company_id: string | null;
  user_id: string | null;
  counters: string;
  logs: string;
  can_stop: number;
  input: string;
  result: string | null;
  start_at: string;
  tries: number;
};

/** What a running job can say and ask. What it has written stays when it is stopped. */
export class RunningJob {
  readonly id: string;
  readonly service: Service;
  readonly companyId: string | null;
  readonly userId: string | null;

  constructor(service: Service, row: JobRow) {
    this.service = service;
    this.id = row.id;
    this.companyId = row.company_id;
    this.userId = row.user_id;
  }

  get stopped() {
    return this.service.closed || this.#row().status === 'cancelling';
  }

  progress(percent: number) {
    this.service.db.update('jobs', this.id, { progress: Math.round(percent) });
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
    this.service.db.update('jobs', this.id, { counters: JSON.stringify(counters) });
  }

  log(message: string, level: Job['logs'][number]['level'] = 'info') {
    const logs = JSON.parse(this.#row().logs) as Job['logs'];
    logs.push({ created_at: new Date().toISOString(), message, level });
    this.service.db.update('jobs', this.id, { logs: JSON.stringify(logs.slice(-500)) });
  }

  #row() {
    return findRow(this.service.db, this.id)!;
  }
}

type Limits = {
  canStop?: boolean;
  /** How many of this kind run side by side; the others wait. */
  atOnce?: number;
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
export type Period = { since: string; until: string };

/** For what depends on others, such as a server that is being repaired: the last try is a day later. */
export const growingPauses = [10, 60, 300, 1800, 7200, 21_600, 57_600] as const;

type Work = (job: RunningJob, input: never) => Promise<unknown>;
type Kind = { work: Work } & Required<Limits> & Partial<Unwatched> & Required<Pick<Unwatched, 'retryAfter'>>;
const kinds = new Map<string, Kind>();

/** Declares what a kind of job does. A job cut short by the end of the service begins again at its next start. */
export function defineJob<Input>(
  type: string,
  work: (job: RunningJob, input: Input) => Promise<unknown>,
  options: Options = {}
) {
  kinds.set(type, { canStop: true, atOnce: 4, retryAfter: [], ...options, work: work as Work });
}

/**
 * Puts a job into the line. Its row belongs to the change around this call, so the job starts once that is safe, and
 * not at all if it is undone. `at` lets it wait until then. With a `key` it exists only once, whoever asks again.
 */
export function startJob(
  at: Database | { db: Database },
  type: string,
  by: { companyId?: string | null; userId?: string | null },
  input: unknown,
  plan: { at?: string; key?: string } = {}
) {
  const db = 'db' in at ? at.db : at;
  const kind = kinds.get(type);
  if (!kind) throw new Error(`There is no job "${type}"`);
  const known = plan.key && findByKey(db, type, plan.key);
  if (known) return known.id;
  const id = newId();
  const now = new Date().toISOString();
  db.insert('jobs', {
    id,
    type,
    company_id: by.companyId,
    user_id: by.userId,
    status: 'queued',
    can_stop: kind.canStop,
    input: JSON.stringify(input ?? null),
    start_at: plan.at ?? now,
    once_key: plan.key,
    created_at: now
  });
  queues.get(db)?.beginSoon(type);
  return id;
}

/** Whether one of this kind begins by then anyway, and will see all that is there. */
export const isJobWaiting = (db: Database, type: string, by = new Date().toISOString()) =>
  Boolean(
    db.one("SELECT 1 FROM jobs WHERE status = 'queued' AND type = :type AND start_at <= :by", { type, by })
  );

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

/** Runs the jobs of one data folder: the oldest first, of each kind only so many at once. */
export class JobQueue {
  readonly #service: Service;
  readonly #running = new Map<string, Set<string>>();
  readonly #soon = new Set<string>();
  #timer?: NodeJS.Timeout;
  #looksAt = Infinity;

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
      const now = new Date().toISOString();
      for (const [type, { clock }] of kinds) if (clock) keepTimetable(db, type, clock, now);
    });
    this.#look();
  }

  /**
   * Once the change is safe that is being made now, and after those who wait for an answer of the service: however many
   * jobs there are, these get their turn between them.
   */
  beginSoon(type: string) {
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
    if (service.closed || !kind) return;
    const running = this.#running.get(type) ?? new Set();
    this.#running.set(type, running);
    if (running.size >= kind.atOnce) return;
    const next = service.db.one<JobRow>(
      "SELECT * FROM jobs WHERE status = 'queued' AND type = :type ORDER BY start_at, id LIMIT 1",
      { type }
    );
    if (!next) return;
    const wait = Date.parse(next.start_at) - Date.now();
    if (wait > 0) return this.#lookIn(wait);

    let input: unknown;
    try {
      input = takeUp(service.db, kind, next);
    } catch (error) {
      // As on a full disk. The next look at the clock tries again.
      return console.error('[jobs]', error);
    }
    running.add(next.id);
    runJob(service, kind, next, input)
      .then(() => this.beginSoon(type))
      // What couldn't be written down begins again at the next start of the service.
      .catch((error) => console.error('[jobs]', error))
      .finally(() => running.delete(next.id));
    this.beginSoon(type);
  }

  /** What is cut short now hasn't failed, and has its tries before it. */
  close() {
    clearTimeout(this.#timer);
    for (const id of [...this.#running.values()].flatMap((running) => [...running])) {
      this.#service.db.run(
        "UPDATE jobs SET status = 'queued', tries = tries - 1 WHERE id = :id AND status = 'running'",
        { id }
      );
    }
  }

  #look() {
    this.#looksAt = Infinity;
    this.#lookIn(lookMilliseconds);
    for (const type of kinds.keys()) this.beginSoon(type);
  }

  #lookIn(milliseconds: number) {
    const wait = Math.min(milliseconds, lookMilliseconds);
    const at = Date.now() + wait;
    if (at >= this.#looksAt || this.#service.closed) return;
    clearTimeout(this.#timer);
    this.#looksAt = at;
    this.#timer = setTimeout(() => this.#look(), wait).unref();
  }
}

function takeUp(db: Database, { clock }: Kind, row: JobRow) {
  return db.transaction(() => {
    db.update('jobs', row.id, { status: 'running', tries: row.tries + 1 });
    return clock ? takePeriod(db, clock, row) : (JSON.parse(row.input) as unknown);
  });
}

async function runJob(service: Service, kind: Kind, row: JobRow, input: unknown) {
  const { db } = service;
  const { id, type } = row;
  const job = new RunningJob(service, row);
  try {
    const result = await kind.work(job, input as never);
    // The service is closing: the job stays open and begins again at the next start.
    if (service.closed) return;
    finish(db, id, job.stopped ? 'cancelled' : 'completed', result);
  } catch (error) {
    if (service.closed) return;
    const refusal = error instanceof Refusal ? error : undefined;
    if (!refusal) console.error(`[jobs] ${type} failed:`, error);
    const pause = refusal || job.stopped ? undefined : kind.retryAfter[row.tries];
    db.transaction(() => {
      job.log(refusal?.message ?? serviceFailed, pause === undefined ? 'error' : 'warning');
      if (pause === undefined) return giveUp(db, row, refusal);
      const startAt = new Date(Date.now() + pause * 1000).toISOString();
      db.update('jobs', id, { status: 'queued', start_at: startAt });
    });
  }
}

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
  db.update('jobs', id, {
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
  startJob(db, type, {}, waiting ? JSON.parse(waiting.input) : { since: now }, { at, key: at });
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
  return { ...known, until };
}

/**
 * What the service did by itself long ago, but for the last of each kind in a company, since lists say when that was.
 * What people have started stays, as their records refer to it.
 */
export function forgetOldJobs(db: Database, before: string) {
  db.run(
    `DELETE FROM jobs WHERE finished_at < :before AND user_id IS NULL AND EXISTS (
       SELECT 1 FROM jobs AS later
       WHERE later.company_id IS jobs.company_id AND later.type = jobs.type AND later.created_at > jobs.created_at
     )`,
    { before }
  );
}

function findByKey(db: Database, type: string, key: string) {
  return db.one<{ id: string }>('SELECT id FROM jobs WHERE type = :type AND once_key = :key', { type, key });
}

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
