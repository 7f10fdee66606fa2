import type { Database } from '../core/database.ts';
import { dayLength } from '../core/days.ts';
import { notify } from './notify.ts';
import { membersOf } from './receivers.ts';

type News = { company_id: string; user_id: string; about: string; days_ago: number };

/** Who has come to work in the sample companies; their people were told so at the time. */
const arrivals: { type: string; title: string; sql: string }[] = [
  {
    type: 'user_joined',
    title: 'notifications.events.memberJoined',
    sql: `SELECT company_id, user_id, first_name || ' ' || last_name AS about, 3 + 9 * row_number() OVER () AS days_ago
          FROM members JOIN users ON users.id = user_id`
  },
  {
    type: 'accountant_access',
    title: 'notifications.events.accountantConnected',
    sql: `SELECT client_id AS company_id, name AS about, 120 AS days_ago
          FROM accountant_clients JOIN companies ON companies.id = accountant_id`
  }
];

export function addSampleNotifications(db: Database, now: string) {
  const daysAgo = (days: number) => new Date(Date.parse(now) - days * dayLength).toISOString();
  for (const { type, title, sql } of arrivals) {
    for (const { company_id, user_id, about, days_ago } of db.all<News>(sql)) {
      const row = {
        type,
        title,
        company: () => company_id,
        receivers: () => membersOf(db, company_id, { mayDo: ['users-manipulation'], except: user_id }),
        groupKey: () => `${type}:${about}`,
        content: () => ({ subtitle: about, data: { path: '/company/settings?tab=access&subtab=users' } })
      };
      notify(db, row, undefined, daysAgo(days_ago));
    }
  }
  db.run('UPDATE notifications SET read_at = :now WHERE occurred_at < :lastWeek', {
    now,
    lastWeek: daysAgo(7)
  });
}
