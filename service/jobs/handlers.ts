import { getJob, stopJob } from '#contract/jobs.ts';
import { findCompanyAccess, userIdOf, type Caller } from '../core/access.ts';
import { handle } from '../core/handle.ts';
import { findJob, stopJob as stop } from '../core/jobs.ts';
import { notFound } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';
import './notices.ts';
import './tidying.ts';

handle(getJob, ({ service, params, caller, now }) => readableJob(service, params.jobId, caller, now));

handle(stopJob, ({ service, params, caller, now }) =>
  stop(service, readableJob(service, params.jobId, caller, now))
);

/** A company's job belongs to whoever may work there now, any other to who started it; for others it doesn't exist. */
function readableJob(service: Service, id: string, caller: Caller, now: string) {
  const found = findJob(service, id);
  const isReadable = found?.companyId
    ? findCompanyAccess(service.db, caller, found.companyId, now)
    : found?.userId === userIdOf(caller);
  if (!found || !isReadable) throw notFound('This job');
  return found.job;
}
