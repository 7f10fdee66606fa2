import type { Database } from '../core/database.ts';
import type { EventMap } from '../core/events.ts';
import { notifyOn } from '../notifications/notify.ts';
import { membersOf } from '../notifications/receivers.ts';

notifyOn('job.given-up', {
  type: 'job_given_up',
  category: 'system',
  title: 'notifications.events.jobGivenUp',
  company: ({ companyId }) => companyId,
  receivers: concerned,
  groupKey: ({ type }) => `job:${type}`,
  content: ({ title, reason, companyId, userId }) => ({
    subtitle: title,
    body: reason,
    // Operators find there what else has failed.
    ...(!companyId && !userId && { data: { path: '/admin' } })
  })
});

/** Who has started it; else those who can change how the company works; else the operators. */
function concerned({ userId, companyId }: EventMap['job.given-up'], db: Database) {
  if (userId) return [userId];
  if (companyId) return membersOf(db, companyId, { mayDo: ['settings-access'] });
  return db
    .all<{ id: string }>("SELECT id FROM users WHERE type = 'admin' AND disabled_at IS NULL")
    .map(({ id }) => id);
}
