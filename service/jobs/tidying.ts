import { dropOldCopies } from '../core/database.ts';
import { dayLength } from '../core/days.ts';
import { defineJob, forgetOldJobs } from '../core/jobs.ts';
import { forgetOldOperations } from '../core/operations.ts';

const keptDays = 30;

/** At night, or at the first start after one. */
defineJob(
  'TIDYING',
  async ({ service }) => {
    const before = new Date(Date.now() - keptDays * dayLength).toISOString();
    await forgetOldOperations(service, before);
    await forgetOldJobs(service, before);
    dropOldCopies(service.dataFolder);
  },
  { clock: '0 3 * * *', title: 'notifications.jobs.tidying' }
);
