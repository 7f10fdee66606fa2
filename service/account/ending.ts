import { defineStep, type Database } from '../core/database.ts';
import { emit } from '../core/events.ts';
import { withdrawInvitations } from './invitations.ts';
import { signOutEverywhere } from './password-links.ts';

declare module '../core/events.ts' {
  interface EventMap {
    /** A person's account is deleted, by whom. What others have let him do ends within this change. */
    'person.ended': { userId: string; endedBy: string; now: string };
    /** Companies had let him in as one of the support staff. */
    'support.ended': { userId: string; endedBy: string; now: string };
  }
}

defineStep('2027-01-01 account: people end', 'ALTER TABLE users ADD COLUMN ended_at TEXT');

/** What belongs to a person goes with him, but for what tells of his work: companies' rules, and figures of past days. */
const kept = ['active_days', 'email_rules', 'first_steps', 'invitations', 'received_rules', 'support_grants'];

/**
 * Deletes an account. Its name stays, since companies' histories tell who has done what. Nobody signs in with it from now
 * on, or finds it, and its user name and address are free for others.
 */
export function endAccount(db: Database, userId: string, by: { endedBy: string; now: string }) {
  const { now } = by;
  emit(db, 'person.ended', { userId, ...by });
  signOutEverywhere(db, userId, now);
  withdrawInvitations(db, { userId }, now);
  endSupport(db, userId, by);
  db.run('DELETE FROM login_history WHERE user_id = :userId', { userId });
  db.run('DELETE FROM password_links WHERE used_for = :userId', { userId });
  const own = db.all<{ table: string; column: string }>(
    `SELECT tables.name AS "table", keys."from" AS "column"
     FROM sqlite_schema AS tables JOIN pragma_foreign_key_list(tables.name) AS keys
     WHERE tables.type = 'table' AND keys."table" = 'users' AND on_delete = 'CASCADE'
       AND tables.name NOT IN (SELECT value FROM json_each(:kept))
     ORDER BY tables.rowid DESC`,
    { kept: JSON.stringify(kept) }
  );
  // Some rows are counted in others. Those are newer tables: they go first, so that nothing is counted anew for each row,
  // and what is left of them in a second round.
  for (let gone = 1; gone > 0;) {
    gone = 0;
    for (const { table, column } of own)
      gone += db.run(`DELETE FROM ${table} WHERE ${column} = :userId`, { userId });
  }
  db.run(
    `UPDATE users SET ended_at = :now, disabled_at = coalesce(disabled_at, :now), username = id, email = '', phone = '',
       password_hash = NULL, preferences = '{}', first_name = iif(first_name || last_name = '', username, first_name)
     WHERE id = :userId`,
    { userId, now }
  );
}

/** What companies have opened to one of the support staff is for nobody else, and he is none any more. */
export function endSupport(db: Database, userId: string, by: { endedBy: string; now: string }) {
  emit(db, 'support.ended', { userId, ...by });
  db.run('UPDATE support_grants SET revoked_at = :now WHERE user_id = :userId AND revoked_at IS NULL', {
    userId,
    now: by.now
  });
}
