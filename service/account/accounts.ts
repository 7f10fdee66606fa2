import { v7 as newId } from 'uuid';
import { findPasswordFault } from '#domain/accounts.ts';
import { register } from '#contract/user.ts';
import type { User } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { handleSlowly, type Call, type Change } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import { keepAttempt, refuseTooManyTries } from './attempts.ts';
import { hasShownAddress } from './password-links.ts';
import { hashPassword, isPassword } from './passwords.ts';
import { minutesAfter } from './secrets.ts';
import { activeMethods } from './second-factor.ts';
import { startSession } from './sessions.ts';

type NewAccount = Pick<User, 'username' | 'email' | 'first_name' | 'last_name'> & {
  /** Missing for an invited person, who chooses a password with the link in the invitation. */
  passwordHash?: string;
  attribution?: string;
};

const repetitionMinutes = 2;

export function createAccount(
  db: Database,
  { passwordHash, attribution, ...given }: NewAccount,
  now: string
): User {
  // An invitation tells no name, and colleagues must see whose notes and approvals these are.
  const account = given.first_name || given.last_name ? given : { ...given, first_name: given.username };
  if (db.one('SELECT 1 FROM users WHERE username = :username', { username: account.username })) {
    throw new Refusal(409, 'USERNAME_TAKEN', 'This user name is taken', { details: { field: 'username' } });
  }
  const id = newId();
  db.insert('users', { id, ...account, password_hash: passwordHash, attribution, created_at: now });
  return { id, ...account, type: 'user' };
}

/** An account that this company alone has made for somebody, and that nobody has opened in any way yet. */
export const findUnclaimed = (
  db: Database,
  { companyId, ...named }: { companyId: string; id?: string | null; username?: string }
) =>
  db.one<User>(
    `SELECT id, username, email, first_name, last_name, type FROM users
     WHERE (id = :id OR username = :username) AND password_hash IS NULL AND disabled_at IS NULL
       AND NOT ${hasShownAddress}
       AND NOT EXISTS (SELECT 1 FROM provider_identities WHERE user_id = users.id)
       AND NOT EXISTS (SELECT 1 FROM members WHERE user_id = users.id)
       AND EXISTS (SELECT 1 FROM invitations WHERE user_id = users.id AND company_id = :companyId)
       AND NOT EXISTS (SELECT 1 FROM invitations WHERE user_id = users.id AND company_id <> :companyId)`,
    { id: null, username: null, ...named, companyId }
  );

handleSlowly(register, async (call) => {
  const { username, email, first_name, last_name, password, attribution } = call.body;
  refuseWeakPassword(password);
  const earlier = await findRepeated(call);
  if (earlier) return call.change(() => startSession(call, earlier, true));
  const passwordHash = await hashPassword(password);
  return call.change(() => {
    const account = { username, email, first_name, last_name, passwordHash, attribution };
    const user = createAccount(call.db, account, call.now);
    call.actedFor(user.id);
    keepAttempt(call, { login: username, userId: user.id });
    return startSession(call, user, true);
  });
});

/**
 * The account that this very call has made: a browser repeats a call by itself when its answer was lost. Whoever only
 * knows the same data must not get by here what a sign-in would refuse.
 */
async function findRepeated(call: Call<typeof register> & { change: Change }) {
  const { username, email, password } = call.body;
  const earlier = call.db.one<User & { password_hash: string }>(
    `SELECT * FROM users
     WHERE username = :username AND email = :email AND created_at > :recently AND disabled_at IS NULL`,
    { username, email, recently: minutesAfter(call.now, -repetitionMinutes) }
  );
  if (!earlier || activeMethods(call.db, earlier.id).length > 0) return;
  refuseTooManyTries(call, username);
  const isRight = await isPassword(earlier.password_hash, password);
  refuseTooManyTries(call, username);
  if (isRight) return earlier;
  call.change(() =>
    keepAttempt(call, { login: username, userId: earlier.id, failure: 'INVALID_CREDENTIALS' })
  );
}

export function refuseWeakPassword(password: string) {
  const fault = findPasswordFault(password);
  if (!fault) return;
  throw fault === 'tooShort'
    ? new Refusal(400, 'PASSWORD_TOO_SHORT', 'This password is too short', { details: { field: 'password' } })
    : new Refusal(400, 'PASSWORD_TOO_LONG', 'This password is too long', { details: { field: 'password' } });
}
