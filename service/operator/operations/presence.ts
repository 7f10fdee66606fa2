/*
 * Notes who was at work where and when, from the answers the service gives. Successful calls of
 * people wait in memory under one key and are later written by keepPresence, which keeps the daily
 * rows, the number of people per day and the last activity in step.
 */
import { collect } from '../../core/counting.ts';
import type { Database } from '../../core/database.ts';
import { dayOf } from '../../core/days.ts';
import { watchAnswers } from '../../core/visits.ts';
import './tables.ts';

/** By person, company and hour: an hour lies in one day, whatever the clock of the offices says. */
const notePresence = collect<string>({
  merge: (_, at) => at,
  write: (db, key, at) => {
    // The key is person, company and hour, divided by spaces. Without a company two spaces follow
    // each other, and split gives '' in the middle. The hour only keeps the keys apart.
    const [userId = '', companyId = ''] = key.split(' ');
    keepPresence(db, { userId, companyId, at });
  }
});

watchAnswers((db, { caller, companyId = '', at }, { status }) => {
  if (caller?.kind !== 'person' || status >= 400) return;
  // What an operator does for a company isn't that company's own work.
  const place = caller.user.type === 'admin' ? '' : companyId;
  notePresence(db, `${caller.user.id} ${place} ${at.slice(0, 13)}`, at);
});

export function keepPresence(
  db: Database,
  { userId, companyId, at }: { userId: string; companyId: string; at: string }
) {
  const day = dayOf(at);
  const user = db.one<{ type: string }>('SELECT type FROM users WHERE id = :userId AND ended_at IS NULL', {
    userId
  });
  const isGone = db.one('SELECT 1 FROM companies WHERE id = :companyId AND ended_at IS NOT NULL', {
    companyId
  });
  // Deleted meanwhile.
  if (!user || isGone) return;
  // Has to run before the insert below, which would make the row it looks for. It asks across all
  // companies, so a second company on the same day adds nobody.
  if (
    user.type === 'user' &&
    !db.one('SELECT 1 FROM active_days WHERE user_id = :userId AND day = :day', { userId, day })
  ) {
    db.run(
      'INSERT INTO active_people (day, people) VALUES (:day, 1) ON CONFLICT DO UPDATE SET people = people + 1',
      { day }
    );
  }
  // Writes may arrive out of order, so the later time wins and not the last one written.
  db.run(
    `INSERT INTO active_days (company_id, user_id, day, last_at) VALUES (:companyId, :userId, :day, :at)
     ON CONFLICT DO UPDATE SET last_at = max(last_at, excluded.last_at)`,
    { companyId, userId, day, at }
  );
  // Moves the time forward only; NULL counts as '' and lies before every stamp.
  const touch = (table: 'users' | 'companies', id: string) =>
    db.run(`UPDATE ${table} SET last_active_at = :at WHERE id = :id AND coalesce(last_active_at, '') < :at`, {
      id,
      at
    });
  touch('users', userId);
  if (companyId) touch('companies', companyId);
}

/** When a person was last at work in a company. */
export const lastVisit = (db: Database, companyId: string, userId: string) =>
  db.one<{ at: string }>(
    `SELECT last_at AS at FROM active_days WHERE company_id = :companyId AND user_id = :userId
     ORDER BY day DESC LIMIT 1`,
    { companyId, userId }
  )?.at ?? null;
