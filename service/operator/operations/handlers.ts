/*
 * Connects the activity endpoints to the functions of the feed and defines the nightly job that
 * deletes old events. The imports without names matter: modules such as the analytics register
 * their handlers while they load, so without the import their endpoints would go unanswered.
 */
import { setImmediate as nextTurn } from 'node:timers/promises';
import { getActivityEvent, listActivity, listActivityGroups } from '#contract/admin-activity.ts';
import { dayLength } from '../../core/days.ts';
import { handle } from '../../core/handle.ts';
import { defineJob, growingPauses } from '../../core/jobs.ts';
import './analytics.ts';
import { findEvent, listEvents, listGroups } from './feed.ts';
import './months.ts';
import './overview.ts';
import './presence.ts';
import './usage.ts';

handle(listActivity, ({ db, query }) => listEvents(db, query));
handle(listActivityGroups, ({ db, now, query: { language } }) => ({
  failures: listGroups(db, 'failure', language, now),
  denials: listGroups(db, 'denied', language, now)
}));
handle(getActivityEvent, ({ db, params }) => findEvent(db, params.eventId));

const keptDays = 90;
/** Others get their answers in between. */
const deletedAtOnce = 500;

defineJob(
  'ACTIVITY_TIDYING',
  async ({ service }) => {
    const { db } = service;
    // Fixed before the loop, so the set of rows to delete doesn't grow while it runs.
    const before = new Date(Date.now() - keptDays * dayLength).toISOString();
    const sql = `DELETE FROM activity_events WHERE number IN (
      SELECT number FROM activity_events WHERE at < :before ORDER BY at LIMIT ${deletedAtOnce})`;
    // 1,200 old events go as 500, 500 and 200, and a fourth pass that deletes none ends the loop.
    // The oldest go first, so a run cut short by closing is simply continued by the next.
    while (!service.closed && db.withoutWaiting(() => db.run(sql, { before })) > 0) await nextTurn();
  },
  { clock: '20 3 * * *', retryAfter: growingPauses, title: 'notifications.jobs.tidying' }
);
