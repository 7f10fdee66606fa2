import { v7 as newId } from 'uuid';
import type { Database } from '../core/database.ts';
import type { CallContext } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import { hasShownAddress } from './password-links.ts';
import { keepSecurityEvent } from './security-events.ts';

const window = 15 * 60_000;
const limits = { login: 8, address: 60 };

type Attempt = { login: string; userId?: string; failure?: string };

/** Every try is kept: the user sees it in his history, and too many failures end the guessing. */
export function keepAttempt(call: CallContext, { login, userId, failure }: Attempt) {
  const { ip, userAgent } = call.device;
  const accountId = userId ?? findOnlyAccount(call.db, login);
  call.db.insert('login_history', {
    id: newId(),
    at: call.now,
    login: login.trim(),
    user_id: accountId,
    failure_reason: failure,
    ip,
    user_agent: userAgent
  });
  if (!accountId) return;
  if (failure)
    keepSecurityEvent(call, 'sign_in_refused', { userId: accountId, details: { reason: failure } });
  else keepSecurityEvent(call, 'signed_in', { userId: accountId });
}

/**
 * Counts the failures since the last success, by name and by address. A new password makes good for wrong ones, but not
 * for wrong codes: whoever reads the mail of an account could go on guessing them. Where the account has signed in
 * from this address before, only its failures from here count: nobody elsewhere can lock its owner out.
 */
export function refuseTooManyTries(call: CallContext, login: string) {
  const since = new Date(Date.parse(call.now) - window).toISOString();
  // Anybody can register with a stranger's address; only a success on the one account that is meant counts.
  const userId = findOnlyAccount(call.db, login);
  const isAtHome = userId !== undefined && hasSignedInHere(call, userId);
  const { count: byLogin } = call.db.one<{ count: number }>(
    `SELECT COUNT(*) AS count FROM login_history
     WHERE (login = :login OR user_id = :userId) AND (:home IS NULL OR ip = :home)
       AND failure_reason IS NOT NULL AND at > MAX(:since,
       COALESCE((SELECT MAX(at) FROM login_history WHERE user_id = :userId AND failure_reason IS NULL), ''),
       iif(failure_reason = 'INVALID_CREDENTIALS',
         COALESCE((SELECT MAX(used_at) FROM password_links WHERE used_for = :userId), ''), ''))`,
    { login: login.trim(), userId, home: isAtHome ? call.device.ip : undefined, since }
  )!;
  const { count: byAddress } = call.db.one<{ count: number }>(
    'SELECT COUNT(*) AS count FROM login_history WHERE ip = :ip AND failure_reason IS NOT NULL AND at > :since',
    { ip: call.device.ip, since }
  )!;
  if (byLogin < limits.login && (isAtHome || byAddress < limits.address)) return;
  throw new Refusal(429, 'TOO_MANY_TRIES', 'Too many tries: wait a while', {
    headers: { 'Retry-After': String(window / 1000) }
  });
}

const hasSignedInHere = ({ db, device }: CallContext, userId: string) =>
  db.one('SELECT 1 FROM login_history WHERE user_id = :userId AND ip = :ip AND failure_reason IS NULL', {
    userId,
    ip: device.ip
  }) !== undefined;

/** The one account that is meant. A stranger who registers with its address changes nothing once its owner has shown it to be his. */
function findOnlyAccount(db: Database, login: string) {
  const accounts = db.all<{ id: string; is_sure: number }>(
    `SELECT id, username = :login OR ${hasShownAddress} AS is_sure FROM users
     WHERE username = :login OR email = :login ORDER BY is_sure DESC LIMIT 2`,
    { login: login.trim() }
  );
  const [first, second] = accounts;
  return second && first?.is_sure === second.is_sure ? undefined : first?.id;
}
