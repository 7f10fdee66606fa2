import {
  checkPasswordLink,
  requestPasswordLink,
  setPassword,
  type ResetAccount
} from '#contract/user-security.ts';
import { hashSecret, type User } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { handle, handleSlowly, pageAddress, type CallContext } from '../core/handle.ts';
import { mailStatuses } from '../core/outbox.ts';
import { Refusal } from '../core/refusal.ts';
import { refuseWeakPassword } from './accounts.ts';
import { mailUser } from './mails.ts';
import { hashPassword, isPassword } from './passwords.ts';
import { programs } from './programs.ts';
import { minutesAfter, newToken } from './secrets.ts';
import { keepSecurityEvent } from './security-events.ts';

type Account = { id: string; email: string; is_named: number };
type Link = { token_hash: string; email: string; user_id: string | null };

const linkMinutes = 60;
const maxOpenLinks = 5;
const repetitionMinutes = 2;

handle(requestPasswordLink, (call) => {
  const { db, now } = call;
  const account = db.one<Account>(
    `SELECT id, email, username = :login AS is_named FROM users
     WHERE (username = :login OR email = :login) AND disabled_at IS NULL ORDER BY is_named DESC, created_at`,
    { login: call.body.login.trim() }
  );
  // A stranger must not learn who has an account, nor fill somebody's mailbox.
  if (!account?.email || countOpenLinks(db, account.email, now) >= maxOpenLinks) return;
  const token = createPasswordLink(call, {
    email: account.email,
    // Colleagues may share an address; a user name means one of them alone.
    userId: account.is_named ? account.id : undefined
  });
  const link = pageAddress(call, `/reset-password?token=${token}`);
  const outcome = mailUser(db, account.id, account.email, 'newPassword', { link });
  // Nobody has this one, so it mustn't count among those that he may ask for.
  if (mailStatuses[outcome] === 'failed')
    db.run('DELETE FROM password_links WHERE token_hash = :hash', { hash: hashSecret(token) });
});

/** Good for one new password: of any account with this address, or of `userId` alone. */
export function createPasswordLink(call: CallContext, { email, userId }: { email: string; userId?: string }) {
  const token = newToken();
  call.db.insert('password_links', {
    token_hash: hashSecret(token),
    email,
    user_id: userId,
    created_at: call.now,
    expires_at: minutesAfter(call.now, linkMinutes)
  });
  return token;
}

/**
 * In SQL, whether a user has opened a link that was mailed to his address. Anybody can register with a stranger's, and
 * whoever adds people can write any, so the address alone says nothing.
 */
export const hasShownAddress =
  'EXISTS (SELECT 1 FROM password_links WHERE used_for = users.id AND password_links.email = users.email)';

/** The accounts of those to whom an address surely belongs. */
export const ownersOf = (db: Database, email: string) =>
  db.all<User>(
    `SELECT id, username, email, first_name, last_name, type FROM users
     WHERE email = :email AND disabled_at IS NULL AND ${hasShownAddress}`,
    { email: email.trim() }
  );

handle(checkPasswordLink, ({ db, params, now }) => ({
  accounts: accountsOf(db, findLink(db, params.token, now))
}));

handleSlowly(setPassword, async (call) => {
  const { db, now, params, body } = call;
  if (await isRepetition(db, params.token, body, now)) return;
  const link = findLink(db, params.token, now);
  if (!accountsOf(db, link).some((account) => account.user_id === body.user_id)) {
    throw new Refusal(403, 'ACCOUNT_NOT_IN_LINK', 'This link is not for this account');
  }
  refuseWeakPassword(body.password);
  const passwordHash = await hashPassword(body.password);
  call.change(() => {
    // Meanwhile the link may have served somebody else.
    findLink(db, params.token, now);
    call.actedFor(body.user_id);
    db.update('users', body.user_id, { password_hash: passwordHash });
    db.run('UPDATE password_links SET used_at = :now, used_for = :userId WHERE token_hash = :hash', {
      now,
      userId: body.user_id,
      hash: link.token_hash
    });
    db.run('UPDATE password_links SET expires_at = :now WHERE email = :email AND used_at IS NULL', {
      now,
      email: link.email
    });
    signOutEverywhere(db, body.user_id, now);
    keepSecurityEvent(call, 'password_changed', { userId: body.user_id });
  });
});

/** A browser repeats a call by itself when its answer was lost; the password is set by then. */
async function isRepetition(
  db: Database,
  token: string,
  { user_id: userId, password }: { user_id: string; password: string },
  now: string
) {
  const user = db.one<{ password_hash: string }>(
    `SELECT password_hash FROM password_links JOIN users ON users.id = used_for
     WHERE token_hash = :hash AND used_for = :userId AND used_at > :recently`,
    { hash: hashSecret(token), userId, recently: minutesAfter(now, -repetitionMinutes) }
  );
  return user !== undefined && isPassword(user.password_hash, password);
}

/** Whoever knew the old password is out. */
export function signOutEverywhere(db: Database, userId: string, now: string) {
  db.run('UPDATE sessions SET revoked_at = :now WHERE user_id = :userId AND revoked_at IS NULL', {
    userId,
    now
  });
  db.run('DELETE FROM trusted_devices WHERE user_id = :userId', { userId });
  // It waits for a code only: the old password was right.
  db.run('DELETE FROM sign_in_challenges WHERE user_id = :userId', { userId });
  programs.end?.(db, userId);
}

function findLink(db: Database, token: string, now: string) {
  const link = db.one<Link>(
    `SELECT token_hash, email, user_id FROM password_links
     WHERE token_hash = :hash AND used_at IS NULL AND expires_at > :now`,
    { hash: hashSecret(token), now }
  );
  if (!link) throw new Refusal(404, 'PASSWORD_LINK_INVALID', 'This link is no longer valid');
  return link;
}

function accountsOf(db: Database, { email, user_id: userId }: Link) {
  return db.all<ResetAccount>(
    `SELECT id AS user_id, username FROM users
     WHERE email = :email AND (:userId IS NULL OR id = :userId) AND disabled_at IS NULL ORDER BY username`,
    { email, userId }
  );
}

function countOpenLinks(db: Database, email: string, now: string) {
  return db.one<{ count: number }>(
    'SELECT COUNT(*) AS count FROM password_links WHERE email = :email AND used_at IS NULL AND expires_at > :now',
    { email, now }
  )!.count;
}
