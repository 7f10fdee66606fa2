import { TOTP } from 'otpauth';
import type { TwoFactorMethod } from '#contract/user.ts';
import { hashSecret, type User } from '../core/access.ts';
import type { Database } from '../core/database.ts';
import type { CallContext } from '../core/handle.ts';
import { mailStatuses, requireMailed } from '../core/outbox.ts';
import { Refusal } from '../core/refusal.ts';
import { mailUser } from './mails.ts';
import { takeRecoveryCode } from './recovery-codes.ts';
import { minutesAfter, newCode, newToken } from './secrets.ts';

type MethodType = TwoFactorMethod['method_type'];
type Method = { method_type: MethodType; secret: string | null; email: string | null; last_step: number };
type Challenge = {
  token_hash: string;
  user_id: string;
  remember: number;
  attempts: number;
  code_hash: string | null;
  code_sent_at: string | null;
};

export const codeMinutes = 10;
const maxAttempts = 5;
const resendSeconds = 30;

export function activeMethods(db: Database, userId: string) {
  return db.all<Method>(
    `SELECT method_type, secret, email, COALESCE(last_step, 0) AS last_step FROM two_factor_methods
     WHERE user_id = :userId AND enabled_at IS NOT NULL ORDER BY method_type`,
    { userId }
  );
}

/** Remembers that the password was right; the second factor completes the sign-in. */
export function openChallenge(call: CallContext, user: User, methods: Method[], remember: boolean) {
  call.notDoneYet();
  const challenge = newToken();
  call.db.insert('sign_in_challenges', {
    token_hash: hashSecret(challenge),
    user_id: user.id,
    remember,
    expires_at: minutesAfter(call.now, codeMinutes)
  });
  const isMailed = methods[0]?.method_type === 'email';
  return {
    ok: false as const,
    code: 'TWO_FACTOR_REQUIRED' as const,
    challenge,
    methods: methods.map(({ method_type }) => ({ method_type })),
    // A code that can't be mailed leaves the other ways open.
    email_status: isMailed ? mailStatuses[mailCode(call, challenge)] : null
  };
}

export function findChallenge(call: CallContext, token: string) {
  const challenge = call.db.one<Challenge>(
    'SELECT * FROM sign_in_challenges WHERE token_hash = :hash AND expires_at > :now',
    { hash: hashSecret(token), now: call.now }
  );
  if (!challenge || challenge.attempts >= maxAttempts) {
    throw new Refusal(401, 'CHALLENGE_EXPIRED', 'Sign in again from the start');
  }
  return challenge;
}

export function sendCode(call: CallContext, challengeToken: string) {
  call.notDoneYet();
  return { email_status: requireMailed(mailCode(call, challengeToken)) };
}

function mailCode(call: CallContext, challengeToken: string) {
  const challenge = findChallenge(call, challengeToken);
  const method = activeMethods(call.db, challenge.user_id).find((active) => active.method_type === 'email');
  if (!method?.email) throw new Refusal(409, 'METHOD_INACTIVE', 'This account gets no codes by e-mail');
  if (isRecent(call.now, challenge.code_sent_at)) {
    throw new Refusal(429, 'CODE_SENT_RECENTLY', 'A code was sent a moment ago', {
      headers: { 'Retry-After': String(resendSeconds) }
    });
  }
  const code = newCode();
  const values = { code, minutes: String(codeMinutes) };
  const outcome = mailUser(call.db, challenge.user_id, method.email, 'code', values);
  // Where nobody has got one, the next may follow at once.
  if (mailStatuses[outcome] !== 'failed')
    call.db.run(
      'UPDATE sign_in_challenges SET code_hash = :codeHash, code_sent_at = :now WHERE token_hash = :hash',
      { codeHash: hashSecret(challenge.token_hash + code), now: call.now, hash: challenge.token_hash }
    );
  return outcome;
}

/** A second code right after the first only confuses, and fills a mailbox. */
export const isRecent = (now: string, sentAt: string | null) =>
  sentAt !== null && Date.parse(now) - Date.parse(sentAt) < resendSeconds * 1000;

/** A right code uses the challenge up; wrong ones are counted, and too many end the sign-in. */
export function findCodeFault(
  { db, now }: CallContext,
  challenge: Challenge,
  type: MethodType,
  typed: string
) {
  const fault = tryCode(db, challenge, type, typed.replace(/\s/g, ''), now);
  db.run(
    fault
      ? 'UPDATE sign_in_challenges SET attempts = attempts + 1 WHERE token_hash = :hash'
      : 'DELETE FROM sign_in_challenges WHERE token_hash = :hash',
    { hash: challenge.token_hash }
  );
  return fault;
}

function tryCode(db: Database, challenge: Challenge, type: MethodType, code: string, now: string) {
  const { token_hash: hash, user_id: userId } = challenge;
  const method = activeMethods(db, userId).find((active) => active.method_type === type);
  if (method?.method_type === 'email' && challenge.code_hash === hashSecret(hash + code)) return;
  const timeCode = method?.method_type === 'authenticator' && takeTimeCode(db, userId, code, now);
  if (timeCode) return timeCode === 'taken' ? undefined : 'CODE_USED';
  return takeRecoveryCode(db, userId, code, now) ? undefined : 'CODE_INVALID';
}

/** A code of the authenticator app counts for its half minute and its neighbours, and each only once. */
export function takeTimeCode(db: Database, userId: string, code: string, now: string) {
  const method = activeMethods(db, userId).find((active) => active.method_type === 'authenticator');
  const step = method && findTimeStep(db, method.secret, code, now);
  if (!method || step === undefined) return;
  if (step <= method.last_step) return 'used';
  db.run(
    "UPDATE two_factor_methods SET last_step = :step WHERE user_id = :userId AND method_type = 'authenticator'",
    { step, userId }
  );
  return 'taken';
}

/** The half minute that a code of an authenticator app belongs to; none when it is wrong. */
export function findTimeStep(db: Database, sealedSecret: string | null, code: string, now: string) {
  const secret = db.vault.open(sealedSecret ?? '');
  // Codes of an empty secret could be computed by anybody.
  if (!secret) return;
  const timestamp = Date.parse(now);
  const delta = new TOTP({ secret }).validate({ token: code, window: 1, timestamp });
  return delta === null ? undefined : Math.floor(timestamp / 30_000) + delta;
}
