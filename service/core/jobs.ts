import { v7 as newId } from 'uuid';
import type { Job, JobStatus } from '#contract/jobs.ts';
import type { Service } from './service.ts';
import { Refusal } from './refusal.ts';

type JobRow = Omit<Job, 'counters' | 'logs' | 'can_stop' | 'result'> & {
  company_id: string | null;
  user_id: string | null;
  counters: string;
  logs: string;
  can_stop: number;
  input: string;
  result: string | null;
};

/** What a running job can say and ask. What it has written stays when it is stopped. */
class RunningJob {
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
    return findRow(this.service, this.id)!;
  }
}

type Work = (job: RunningJob, input: never) => Promise<unknown>;
const kinds = new Map<string, { work: Work; canStop: boolean }>();

/** Declares what a kind of job does. A job cut short by the end of the service begins again at its next start. */
export function defineJob<Input>(
  type: string,
  work: (job: RunningJob, input: Input) => Promise<unknown>,
  options: { canStop?: boolean } = {}
) {
  kinds.set(type, { work: work as Work, canStop: options.canStop ?? true });
}

/** Puts a job into the line; it starts once the change around this call is safe. */
export function startJob(
  service: Service,
  type: string,
  by: { companyId?: string; userId?: string },
  input: unknown
) {
  const kind = kinds.get(type);
  if (!kind) throw new Error(`There is no job "${type}"`);
  const id = newId();
  service.db.insert('jobs', {
    id,
    type,
    company_id: by.companyId,
    user_id: by.userId,
    status: 'queued',
    can_stop: kind.canStop,
    input: JSON.stringify(input ?? null),
    created_at: new Date().toISOString()
  });
  setImmediate(() => begin(service, id));
  return id;
}

export function resumeJobs(service: Service) {
  const open = service.db.all<{ id: string }>(
    "SELECT id FROM jobs WHERE status IN ('queued', 'running', 'cancelling')"
  );
  for (const { id } of open) begin(service, id);
}

/** A job, the company that it works for, and who has started it. */
export function findJob(service: Service, id: string) {
  const row = findRow(service, id);
  return row && { job: toJob(row), companyId: row.company_id, userId: row.user_id };
}

export function stopJob(service: Service, { id, can_stop: canStop }: Job) {
  if (!canStop) throw new Refusal(409, 'JOB_CANT_STOP', "This job can't be stopped");
  service.db.run("UPDATE jobs SET status = 'cancelling' WHERE id = :id AND status IN ('queued', 'running')", {
    id
  });
}

/** Whatever goes wrong, such as a full disk, ends the job and not the service. */
function begin(service: Service, id: string) {
  runJob(service, id).catch((error) => console.error('[jobs]', error));
}

async function runJob(service: Service, id: string) {
  if (service.closed) return;
  const row = findRow(service, id);
  const kind = row && kinds.get(row.type);
  if (!row) return;
  if (!kind) return finish(service, id, 'failed', { error: 'This kind of job no longer exists' });
  if (row.status === 'cancelling') return finish(service, id, 'cancelled', null);

  service.db.update('jobs', id, { status: 'running' });
  const job = new RunningJob(service, row);
  try {
    const result = await kind.work(job, JSON.parse(row.input) as never);
    // The service is closing: the job stays open and begins again at the next start.
    if (service.closed) return;
    finish(service, id, job.stopped ? 'cancelled' : 'completed', result);
  } catch (error) {
    if (service.closed) return;
    console.error(`[jobs] ${row.type} failed:`, error);
    const reason = error instanceof Refusal ? error.message : 'The service has failed';
    job.log(reason, 'error');
    finish(service, id, 'failed', { error: reason });
  }
}

function finish(service: Service, id: string, status: JobStatus, result: unknown) {
  service.db.update('jobs', id, {
    status,
    ...(status === 'completed' ? { progress: 100 } : {}),
    result: JSON.stringify(result ?? null),
    finished_at: new Date().toISOString()
  });
}

function findRow(service: Service, id: string) {
  return service.db.one<JobRow>('SELECT * FROM jobs WHERE id = :id', { id });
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
