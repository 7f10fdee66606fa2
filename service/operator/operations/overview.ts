/*
 * Answers the operator's first page: how many companies and people there are and were active
 * today, and the latest eight of each. All of it is read afresh for every request. Days are turned
 * into instants by beginningOf and compared as text with the stored times, which works because ISO
 * stamps of one form sort by time.
 */
import { getOverview, type Overview } from '#contract/admin-activity.ts';
import { personSql } from '../../core/access.ts';
import type { Database } from '../../core/database.ts';
import { beginningOf, dayOf } from '../../core/days.ts';
import { handle } from '../../core/handle.ts';
import { findSyncs } from '../../home/sync-state.ts';

const listed = 8;
const charted = 14;

handle(getOverview, ({ db, now }) => {
  const today = dayOf(now);
  // Whoever has never been active has NULL here, which is not ">=" anything, and so counts in the
  // total only.
  const values = { since: beginningOf(today) };
  return {
    companies: db.one<Overview['companies']>(
      `SELECT (SELECT count(*) FROM companies WHERE ended_at IS NULL) AS total,
         (SELECT count(*) FROM companies WHERE last_active_at >= :since AND ended_at IS NULL) AS active_today`,
      values
    )!,
    users: db.one<Overview['users']>(
      `SELECT (SELECT count(*) FROM users WHERE type = 'user' AND ended_at IS NULL) AS total,
         (SELECT count(*) FROM users WHERE type = 'user' AND last_active_at >= :since AND ended_at IS NULL) AS active_today`,
      values
    )!,
    latest_companies: listCompanies(db, today),
    latest_users: listUsers(db)
  };
});

function listCompanies(db: Database, today: string): Overview['latest_companies'] {
  const companies = db.all<{ id: string; name: string; last_activity_at: string | null }>(
    `SELECT id, name, last_active_at AS last_activity_at FROM companies WHERE ended_at IS NULL
     ORDER BY last_active_at DESC LIMIT ${listed}`
  );
  // Fourteen days, oldest first: place 0 gives -13 and place 13 gives 0, today. Each day ends
  // where the next begins, so an event on the border counts once, and days of 23 or 25 hours come
  // out right.
  const days = Array.from({ length: charted }, (_, place) => ({
    day: dayOf(beginningOf(today, place - charted + 1)),
    from: beginningOf(today, place - charted + 1),
    to: beginningOf(today, place - charted + 2)
  }));
  // Runs up to 8 × 14 = 112 small counts, which the index on company and time carries. They count
  // rows, so a row that stands for 17 like failures adds one. A month without a row means 0 AI
  // calls.
  return companies.map((company) => ({
    ...company,
    vitals: {
      sef_in_order: isExchangeInOrder(db, company.id),
      ai_calls_this_month:
        db.one<{ calls: number }>(
          'SELECT ai_calls AS calls FROM company_months WHERE month = :month AND company_id = :id',
          { id: company.id, month: today.slice(0, 7) }
        )?.calls ?? 0
    },
    days: days.map(({ day, from, to }) => ({
      day,
      count: db.one<{ count: number }>(
        'SELECT count(*) AS count FROM activity_events WHERE company_id = :id AND at >= :from AND at < :to',
        { id: company.id, from, to }
      )!.count
    }))
  }));
}

/** By the last look at the exchange that has come to its end; null where there was none. */
export function isExchangeInOrder(db: Database, companyId: string) {
  // Searches five looks at most, so when none of these has ended the answer is null as well.
  const last = findSyncs(db, companyId, 5).find(({ finished_at: end }) => end);
  return last ? last.status === 'completed' : null;
}

const listUsers = (db: Database) =>
  db.all<Overview['latest_users'][number]>(
    `SELECT id, ${personSql()} AS name, last_active_at AS last_activity_at,
       coalesce((SELECT companies.name FROM active_days JOIN companies ON companies.id = company_id AND ended_at IS NULL
                 WHERE user_id = users.id ORDER BY day DESC, last_at DESC LIMIT 1), '') AS company_name,
       (SELECT count(*) FROM members WHERE user_id = users.id) AS company_count,
       coalesce((SELECT platform FROM devices WHERE user_id = users.id ORDER BY seen_at DESC LIMIT 1), '') AS platform
     FROM users WHERE type = 'user' AND ended_at IS NULL ORDER BY last_active_at DESC LIMIT ${listed}`
  );
