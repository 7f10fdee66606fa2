import type { Database } from '../core/database.ts';
import { dayLength } from '../core/days.ts';

// What a server doesn't hand over, or only after minutes, must not hold up the rest of its mailbox: it is asked for alone,
// and seldom. The number 0 stands for a whole folder.

const minute = 60_000;
const pauses = [5 * minute, 60 * minute, dayLength];
const now = () => new Date().toISOString();

type Folder = { id: string };

/** Of these one is the cause: from now on each is fetched alone. */
export const setAside = (db: Database, { id }: Folder, uids: readonly number[]) =>
  db.run('INSERT OR IGNORE INTO email_stuck SELECT :id, value, 0, :now FROM json_each(:uids)', {
    id,
    uids: JSON.stringify(uids),
    now: now()
  });

export function waitLonger(db: Database, { id }: Folder, uid: number) {
  const { tries } = db.one<{ tries: number }>(
    'SELECT tries FROM email_stuck WHERE folder_id = :id AND uid = :uid',
    { id, uid }
  ) ?? { tries: 0 };
  db.run('INSERT OR REPLACE INTO email_stuck VALUES (:id, :uid, :tries + 1, :next)', {
    id,
    uid,
    tries,
    next: new Date(Date.now() + pauses[Math.min(tries, pauses.length - 1)]!).toISOString()
  });
}

export const release = (db: Database, { id }: Folder, uid?: number) =>
  db.run('DELETE FROM email_stuck WHERE folder_id = :id AND uid = coalesce(:uid, uid)', { id, uid });

/** Whose turn it is again: what has failed most often waits for all others. */
export const listDue = (db: Database, { id }: Folder) =>
  db
    .all<{ uid: number }>(
      'SELECT uid FROM email_stuck WHERE folder_id = :id AND uid > 0 AND again_at <= :now ORDER BY tries, uid DESC',
      { id, now: now() }
    )
    .map(({ uid }) => uid);

export const isClosed = (db: Database, { id }: Folder) =>
  db.one('SELECT 1 FROM email_stuck WHERE folder_id = :id AND uid = 0 AND again_at > :now', {
    id,
    now: now()
  }) !== undefined;

/** Once a message was refused for the third time, nobody waits for it any more. */
export const mayComeYet = (db: Database, inboxId: string) =>
  db.one(
    `SELECT 1 FROM email_folders CROSS JOIN email_stuck ON folder_id = email_folders.id
     WHERE inbox_id = :inboxId AND tries < ${pauses.length}`,
    { inboxId }
  ) !== undefined;
