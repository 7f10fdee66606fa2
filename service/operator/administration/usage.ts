/*
 * Answers three questions about one company: its use over twelve months, its AI calls in one
 * month, and its latest events. Each handler finds the company first and queries with the id it
 * gets back.
 */
import { getCompanyActivity, getCompanyAiUsage, getCompanyUsage } from '#contract/admin-companies.ts';
import { personSql } from '../../core/access.ts';
import { beginningOf, dayOf } from '../../core/days.ts';
import { handle } from '../../core/handle.ts';
import { listEvents } from '../operations/feed.ts';
import { monthsOf } from '../operations/months.ts';
import { findAdminCompany } from './companies.ts';

handle(getCompanyUsage, ({ db, params, now }) => ({
  months: monthsOf(db, findAdminCompany(db, params.companyId).id, now, 12).map(
    ({ mail_bytes: mail, ...month }) => ({
      ...month,
      email_bytes: mail
    })
  )
}));

handle(getCompanyAiUsage, ({ db, params, query }) => {
  const { id } = findAdminCompany(db, params.companyId);
  const from = beginningOf(`${query.month}-01`);
  const [year = 0, month = 0] = query.month.split('-').map(Number);
  // Day 0 of a month is the last day of the one before, and months count from 0 here: for 2026-02
  // this is Date.UTC(2026, 2, 0), which is 28 February, so 28 days.
  const days = new Date(Date.UTC(year, month, 0)).getUTCDate();
  const calls = db.all<{ number: number; at: string; user_name: string }>(
    `SELECT number, at, ${personSql()} AS user_name FROM ai_calls
     LEFT JOIN users ON users.id = user_id WHERE company_id = :id AND at >= :from AND at < :to ORDER BY at DESC`,
    { id, from, to: beginningOf(`${query.month}-01`, days) }
  );
  // A day such as 2026-05-07 is cut to 07 and becomes 7, the key the series looks up. Days without
  // calls get 0.
  const counts = Map.groupBy(calls, ({ at }) => Number(dayOf(at).slice(8)));
  return {
    series: Array.from({ length: days }, (_, index) => ({
      day: index + 1,
      calls: counts.get(index + 1)?.length ?? 0
    })),
    recent_calls: calls.slice(0, 20).map(({ number, ...call }) => ({ id: String(number), ...call }))
  };
});

/** What fails is asked for by itself, or it would drown in what a busy company does. */
handle(getCompanyActivity, ({ db, params }) => {
  const { id: companyId } = findAdminCompany(db, params.companyId);
  // The limit holds for each of the two lists, so up to 60 events come back.
  const items = [true, false].flatMap(
    (hasFailed) => listEvents(db, { companyId, hasFailed, limit: mostEvents }).data
  );
  return { items: items.toSorted((one, other) => other.at.localeCompare(one.at)) };
});
const mostEvents = 30;
