import { confirmSignIn, refreshTokens, sendSignInCode, signIn, signOut } from '#contract/user.ts';
import type { User } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import { handle, handleSlowly, type CallContext } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import { keepAttempt, refuseTooManyTries } from './attempts.ts';
import { hasShownAddress } from './password-links.ts';
import { isPassword } from './passwords.ts';
import { activeMethods, findChallenge, findCodeFault, openChallenge, sendCode } from './second-factor.ts';
import { endSession, refreshSession, startSession, userById } from './sessions.ts';
import { isTrustedDevice, trustDevice } from './trusted-devices.ts';

type Account = User & { password_hash: string | null; disabled_at: string | null; has_shown_address: number };

handleSlowly(signIn, async (call) => {
  const { password, remember = false } = call.body;
  const login = call.body.login.trim();
  refuseTooManyTries(call, login);
  const accounts = accountsOf(call.db, login);
  const matching: Account[] = [];
  for (const account of accounts) {
    if (await isPassword(account.password_hash, password)) matching.push(account);
  }
  if (accounts.length === 0) await isPassword(undefined, password);
  // Many guesses sent at once all passed the first count.
  refuseTooManyTries(call, login);

  const refuse = (refusal: Refusal, userId?: string): never => {
    call.change(() => keepAttempt(call, { login, userId, failure: refusal.code }));
    throw refusal;
  };
  if (matching.length === 0) {
    return refuse(new Refusal(401, 'INVALID_CREDENTIALS', 'Invalid credentials'));
  }
  const named = matching.filter((account) => account.username.toLowerCase() === login.toLowerCase());
  const owners = matching.filter(({ has_shown_address: isOwner }) => isOwner);
  const [account] = [named, owners, matching].find((found) => found.length === 1) ?? [];
  if (!account) {
    throw new Refusal(
      401,
      'LOGIN_USERNAME_REQUIRED',
      'Several accounts have this e-mail address: sign in with the user name'
    );
  }
  if (account.disabled_at) {
    return refuse(new Refusal(403, 'ACCOUNT_DISABLED', 'This account is disabled'), account.id);
  }
  return call.change(() => admitUser(call, account, { login, remember }));
});

/**
 * Whom a sign-in can mean. Anybody can register any number of accounts with a stranger's address, and each costs a
 * slow check of the password: they come last, and most of them never.
 */
const accountsOf = (db: Database, login: string) =>
  db.all<Account>(
    `SELECT *, ${hasShownAddress} AS has_shown_address FROM users WHERE username = :login OR email = :login
     ORDER BY username = :login DESC, has_shown_address DESC, created_at LIMIT 8`,
    { login }
  );

/** Who a user is has been shown: begins his session, or asks for the second factor first. */
export function admitUser(
  call: CallContext,
  user: User,
  { login, remember }: { login: string; remember: boolean }
) {
  call.actedFor(user.id);
  const methods = activeMethods(call.db, user.id);
  if (methods.length > 0 && !isTrustedDevice(call, user.id)) {
    return openChallenge(call, user, methods, remember);
  }
  keepAttempt(call, { login, userId: user.id });
  return startSession(call, user, remember);
}

handle(sendSignInCode, (call) => sendCode(call, call.body.challenge));

handleSlowly(confirmSignIn, async (call) => {
  const { method_type, code, trust_device } = call.body;
  // Wrong codes must stay counted, so the refusal comes after the change.
  const answer = call.change(() => {
    const challenge = findChallenge(call, call.body.challenge);
    const user = call.db.one<User>(userById, { id: challenge.user_id })!;
    // A new challenge doesn't buy new guesses.
    refuseTooManyTries(call, user.username);
    call.actedFor(user.id);
    const fault = findCodeFault(call, challenge, method_type, code);
    if (fault) {
      keepAttempt(call, { login: user.username, userId: user.id, failure: fault });
      return fault;
    }
    if (trust_device) trustDevice(call, user.id);
    keepAttempt(call, { login: user.username, userId: user.id });
    return startSession(call, user, Boolean(challenge.remember));
  });
  if (answer === 'CODE_USED') throw new Refusal(401, answer, 'This code was used: wait for the next one');
  if (answer === 'CODE_INVALID') throw new Refusal(401, answer, 'This code is not right');
  return answer;
});

handleSlowly(refreshTokens, async (call) => {
  // What it finds out about a stolen token must stay, so the refusal comes after the change.
  const answer = call.change(() => refreshSession(call));
  if (!answer) throw new Refusal(401, 'SESSION_EXPIRED', 'The session is over');
  return answer;
});
handle(signOut, endSession);
