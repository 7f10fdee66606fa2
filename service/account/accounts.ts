import { v7 as newId } from 'uuid';
import { findPasswordFault } from '#domain/accounts.ts';
import { register } from '#contract/user.ts';
import type { User } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { handleSlowly } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import { keepAttempt } from './attempts.ts';
import { hashPassword, isPassword } from './passwords.ts';
import { minutesAfter } from './secrets.ts';
import { startSession } from './sessions.ts';

type NewAccount = Pick<User, 'username' | 'email' | 'first_name' | 'last_name'> & {
  /** Missing for an invited person, who chooses a password with the link in the invitation. */
  passwordHash?: string;
  attribution?: string;
};

const repetitionMinutes = 2;

export function createAccount(
  db: Database,
  { passwordHash, attribution, ...account }: NewAccount,
  now: string
): User {
  if (db.one('SELECT 1 FROM users WHERE username = :username', { username: account.username })) {
    throw new Refusal(409, 'USERNAME_TAKEN', 'This user name is taken', { details: { field: 'username' } });
  }
  const id = newId();
  db.insert('users', { id, ...account, password_hash: passwordHash, attribution, created_at: now });
  return { id, ...account, type: 'user' };
}

handleSlowly(register, async (call) => {
  const { username, email, first_name, last_name, password, attribution } = call.body;
  refuseWeakPassword(password);
  const earlier = call.db.one<User & { password_hash: string }>(
    'SELECT * FROM users WHERE username = :username AND email = :email AND created_at > :recently',
    { username, email, recently: minutesAfter(call.now, -repetitionMinutes) }
  );
  // A browser repeats a call by itself when its answer was lost.
  if (earlier && (await isPassword(earlier.password_hash, password))) {
    return call.change(() => startSession(call, earlier, true));
  }
  const passwordHash = await hashPassword(password);
  return call.change(() => {
    const account = { username, email, first_name, last_name, passwordHash, attribution };
    const user = createAccount(call.db, account, call.now);
    call.actedFor(user.id);
    keepAttempt(call, { login: username, userId: user.id });
    return startSession(call, user, true);
  });
});

export function refuseWeakPassword(password: string) {
  const fault = findPasswordFault(password);
  if (!fault) return;
  throw fault === 'tooShort'
    ? new Refusal(400, 'PASSWORD_TOO_SHORT', 'This password is too short', { details: { field: 'password' } })
    : new Refusal(400, 'PASSWORD_TOO_LONG', 'This password is too long', { details: { field: 'password' } });
}
