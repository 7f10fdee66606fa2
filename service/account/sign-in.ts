import { confirmSignIn, refreshTokens, sendSignInCode, signIn, signOut } from '#contract/user.ts';
import type { User } from '../core/access.ts';
import { handle, handleSlowly, type CallContext } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import { keepAttempt, refuseTooManyTries } from './attempts.ts';
import { isPassword } from './passwords.ts';
import { activeMethods, findChallenge, isRightCode, openChallenge, sendCode } from './second-factor.ts';
import { endSession, refreshSession, startSession, userById } from './sessions.ts';
import { isTrustedDevice, trustDevice } from './trusted-devices.ts';

type Account = User & { password_hash: string | null; disabled_at: string | null };

handleSlowly(signIn, async (call) => {
  const { password, remember = false } = call.body;
  const login = call.body.login.trim();
  refuseTooManyTries(call, login);
  const accounts = call.db.all<Account>('SELECT * FROM users WHERE username = :login OR email = :login', {
    login
  });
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
  const named = matching.find((account) => account.username.toLowerCase() === login.toLowerCase());
  const account = named ?? (accounts.length === 1 ? matching[0] : undefined);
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
    if (!isRightCode(call, challenge, method_type, code)) {
      keepAttempt(call, { login: user.username, userId: user.id, failure: 'CODE_INVALID' });
      return;
    }
    if (trust_device) trustDevice(call, user.id);
    keepAttempt(call, { login: user.username, userId: user.id });
    return startSession(call, user, Boolean(challenge.remember));
  });
  if (!answer) throw new Refusal(401, 'CODE_INVALID', 'This code is not right');
  return answer;
});

handle(refreshTokens, refreshSession);
handle(signOut, endSession);
