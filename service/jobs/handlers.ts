import { getJob, stopJob } from '#contract/jobs.ts';
import { findCompanyAccess, type Caller } from '../core/access.ts';
import { handle } from '../core/handle.ts';
import { findJob, findJobOwner, stopJob as stop } from '../core/jobs.ts';
import { notFound } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';

handle(getJob, ({ service, params, caller, now }) => readableJob(service, params.jobId, caller, now));

handle(stopJob, ({ service, params, caller, now }) => {
  readableJob(service, params.jobId, caller, now);
  stop(service, params.jobId);
});

/** A company's job belongs to whoever may work there now, any other to who started it; for others it doesn't exist. */
function readableJob(service: Service, id: string, caller: Caller, now: string) {
  const job = findJob(service, id);
  const owner = findJobOwner(service, id);
  const isReadable = owner?.company_id
    ? findCompanyAccess(service.db, caller, owner.company_id, now)
    : caller.kind === 'person' && owner?.user_id === caller.user.id;
  if (!job || !isReadable) throw notFound('This job');
  return job;
}
