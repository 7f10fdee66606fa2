/*
 * Answers four questions of the operator's console from the database: how newcomers get on by
 * origin, how many people are active, how weekly cohorts stay, and where companies are. Importing
 * the module registers the four handlers, which only read and share no changing state. Periods are
 * counted in whole days that include today, which is why the offset given to `beginningOf` is `1 -
 * days`: 30 days start 29 days before today.
 */
import { parseDate, startOfWeek } from '@internationalized/date';
import {
  getActiveUsers,
  getCities,
  getCohortRetention,
  getGuidedOnboarding,
  mostOnboardingRows,
  type CityStat,
  type GuidedOnboarding,
  type OnboardingRow
} from '#contract/admin-analytics.ts';
import { beginningOf, dayOf } from '../../core/days.ts';
import { handle } from '../../core/handle.ts';
import { readAttribution } from './attribution.ts';

/**
 * SQLite returns each stage as 0 or 1, so the rows can be summed without converting them. The
 * names in `stages` must stay equal to the column aliases of the query.
 */
type Newcomer = { attribution: string | null } & Record<Stage, number>;
const stages = ['registered', 'companies', 'configured', 'drafts', 'active'] as const;
type Stage = (typeof stages)[number];

/** Nearly everybody is one. The plus has people looked up by their age, and not by this. */
const isUser = "+type = 'user' AND ended_at IS NULL";

handle(getGuidedOnboarding, ({ db, now, query: { days = 30 } }) => {
  const newcomers = db.all<Newcomer>(
    `SELECT attribution, 1 AS registered,
       EXISTS (SELECT 1 FROM members WHERE user_id = users.id) AS companies,
       configuration_done_at IS NOT NULL AS configured,
       EXISTS (SELECT 1 FROM invoices WHERE company_id = steps.company_id AND sales_type = 'sales')
         OR EXISTS (SELECT 1 FROM despatch_advices WHERE company_id = steps.company_id) AS drafts,
       active_at IS NOT NULL AS active
     FROM users LEFT JOIN first_steps AS steps ON steps.user_id = users.id
     WHERE users.created_at >= :since AND ${isUser}`,
    { since: beginningOf(dayOf(now), 1 - days) }
  );
  const rows = new Map<string, OnboardingRow>();
  // Totals are summed over all newcomers, so they also include the origins that the limit on rows
  // cuts off below.
  const totals: GuidedOnboarding['totals'] = { ...nobody };
  for (const newcomer of newcomers) {
    const { source, adId } = originOf(newcomer.attribution);
    // One row for each pair of source and ad. A newcomer of unknown origin has both empty and
    // still gets a row, so nobody drops out of the funnel.
    const key = `${source}\n${adId}`;
    const row = rows.get(key) ?? { source, ...(adId && { ad_id: adId }), ...nobody };
    rows.set(key, row);
    for (const stage of stages) {
      row[stage] += newcomer[stage];
      totals[stage] += newcomer[stage];
    }
  }
  return {
    totals,
    rows: [...rows.values()]
      .sort((one, other) => other.registered - one.registered)
      .slice(0, mostOnboardingRows)
  };
});

/**
 * Spread wherever it is used, so that each row and the totals count in an object of their own;
 * adding to this one would carry numbers over into later answers.
 */
const nobody = { registered: 0, companies: 0, configured: 0, drafts: 0, active: 0 };

/**
 * The first name in the list that holds a non-empty string wins: with both `utm_source` and
 * `source` sent, `utm_source` is taken. Values of other types are passed over, since the text may
 * hold anything.
 */
function originOf(text: string | null) {
  const known = readAttribution(text);
  const [source = ''] = ['utm_campaign', 'utm_source', 'source', 'event_source_url']
    .map((name) => known[name])
    .filter((value) => typeof value === 'string' && value !== '') as string[];
  return { source, adId: typeof known.ad_id === 'string' ? known.ad_id : '' };
}

handle(getActiveUsers, ({ db, now }) => {
  const today = dayOf(now);
  const activeIn = (days: number) =>
    db.one<{ people: number }>(
      "SELECT count(*) AS people FROM users WHERE type = 'user' AND last_active_at >= :since",
      { since: beginningOf(today, 1 - days) }
    )!.people;
  // Nested periods, so dau <= wau <= mau. With nobody in 30 days the stickiness below is 0 instead
  // of a division by zero; 20 of 80 give 0.25.
  const [dau, wau, mau] = [activeIn(1), activeIn(7), activeIn(30)];
  return {
    dau,
    wau,
    mau,
    stickiness: mau && dau / mau,
    sparkline: db.all<{ date: string; count: number }>(
      'SELECT day AS date, people AS count FROM active_people WHERE day >= :since ORDER BY day',
      { since: parseDate(today).subtract({ days: 29 }).toString() }
    )
  };
});

handle(getCohortRetention, ({ db, now, query: { weeks = 6 } }) => {
  const thisMonday = startOfWeek(parseDate(dayOf(now)), 'sr-RS');
  const cohorts = Array.from({ length: weeks }, (_, place) => {
    // Oldest first: of 6 weeks, place 0 is the Monday five weeks ago and place 5 the present week.
    const monday = thisMonday.subtract({ weeks: weeks - 1 - place });
    const start = monday.toString();
    const values = { from: beginningOf(start), to: beginningOf(start, 7) };
    const { size } = db.one<{ size: number }>(
      `SELECT count(*) AS size FROM users WHERE created_at >= :from AND created_at < :to AND ${isUser}`,
      values
    )!;
    // The cast cuts off the fraction: days 0 to 6 after the cohort's Monday are week 0, day 7
    // begins week 1. A person active on several days of a week counts once in it.
    const active = new Map(
      db
        .all<{ week: number; count: number }>(
          `SELECT CAST((julianday(day) - julianday(:start)) / 7 AS INTEGER) AS week,
             count(DISTINCT user_id) AS count
           FROM users JOIN active_days ON user_id = users.id AND day >= :start
           WHERE created_at >= :from AND created_at < :to AND ${isUser} GROUP BY week`,
          { ...values, start }
        )
        .map(({ week, count }) => [week, count])
    );
    // A cohort has only the weeks that have begun: of 6, the oldest gets six entries and the
    // newest one. Weeks without activity have no row in the map and become 0.
    const retention = Array.from({ length: weeks - place }, (_unused, week) => {
      const count = active.get(week) ?? 0;
      return { count, share: size && count / size };
    });
    return { start, size, retention };
  });
  return { cohorts: cohorts.filter(({ size }) => size > 0) };
});

const mostCities = 100;

// `parseInt` reads the number before the letter, so '30d' is 30. A company that was never active
// compares as null, which `coalesce` turns into 0.
handle(getCities, ({ db, now, query: { period = '30d' } }) => {
  const cities = db.all<Omit<CityStat, 'users'>>(
    `SELECT trim(city) AS city, count(*) AS total, sum(coalesce(last_active_at >= :since, 0)) AS active
     FROM companies WHERE ended_at IS NULL GROUP BY trim(city) ORDER BY total DESC, city LIMIT ${mostCities}`,
    { since: beginningOf(dayOf(now), 1 - Number.parseInt(period)) }
  );
  const people = db.all<{ city: string; users: number }>(
    `SELECT trim(city) AS city, count(DISTINCT user_id) AS users
     FROM companies JOIN members ON members.company_id = companies.id GROUP BY trim(city)`
  );
  // Counted apart from the companies, because joining members there would count a company once for
  // each member. The final sort only reorders cities with equal totals, by Serbian collation in
  // place of SQLite's.
  const users = new Map(people.map((row) => [row.city, row.users]));
  return {
    cities: cities
      .map((row) => ({ ...row, users: users.get(row.city) ?? 0 }))
      .toSorted((one, other) => other.total - one.total || one.city.localeCompare(other.city, 'sr-Latn'))
  };
});
