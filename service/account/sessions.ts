import { createHmac, randomBytes } from 'node:crypto';
import { v7 as newId } from 'uuid';
import { hashSecret, type User } from '../core/access.ts';
import { dayLength } from '../core/days.ts';
import type { CallContext } from '../core/handle.ts';
import { Refusal } from '../core/refusal.ts';
import type { Service } from '../core/service.ts';

type SessionRow = {
  id: string;
  user_id: string;
  refresh_hash: string;
  replaced_at: string | null;
  remember: number;
  expires_at: string;
  revoked_at: string | null;
};

const lifetime = { remembered: 30 * dayLength, visit: dayLength / 2 };
/** A refresh whose answer was lost comes again with the old cookie; this long it gets the same answer. */
const retryWindow = 30_000;

export const userById = 'SELECT id, username, email, first_name, last_name, type FROM users WHERE id = :id';

/** Starts a session and gives the page its access token; the refresh token goes into a cookie that no script reads. */
export function startSession(call: CallContext, user: User, remember: boolean) {
  const refreshToken = randomBytes(32).toString('base64url');
  const id = newId();
  call.db.insert('sessions', {
    id,
    user_id: user.id,
    refresh_hash: hashSecret(refreshToken),
    remember,
    device_id: call.device.id,
    ip: call.device.ip,
    user_agent: call.device.userAgent,
    login_at: call.now,
    last_activity_at: call.now,
    expires_at: endOf(remember, call.now)
  });
  return giveTokens(call, user, id, refreshToken, remember);
}

export function refreshSession(call: CallContext) {
  const refreshToken = call.cookies.refresh_token ?? '';
  const hash = hashSecret(refreshToken);
  const session = call.db.one<SessionRow>(
    'SELECT * FROM sessions WHERE refresh_hash = :hash OR previous_hash = :hash',
    { hash }
  );
  const user =
    session &&
    call.db.one<User & { disabled_at: string | null }>('SELECT * FROM users WHERE id = :id', {
      id: session.user_id
    });
  if (!session || !user || session.revoked_at || user.disabled_at || session.expires_at <= call.now)
    throw sessionOver();

  const next = successor(call.service, refreshToken);
  if (session.refresh_hash === hash) {
    call.db.update('sessions', session.id, {
      refresh_hash: hashSecret(next),
      previous_hash: hash,
      replaced_at: call.now,
      last_activity_at: call.now,
      expires_at: endOf(Boolean(session.remember), call.now)
    });
  } else if (Date.parse(call.now) - Date.parse(session.replaced_at ?? '') > retryWindow) {
    // An old cookie, or a copy of one, is worth nothing.
    throw sessionOver();
  }
  return giveTokens(call, user, session.id, next, Boolean(session.remember));
}

export function endSession(call: CallContext) {
  const hash = hashSecret(call.cookies.refresh_token ?? '');
  call.db.run(
    'UPDATE sessions SET revoked_at = :now WHERE (refresh_hash = :hash OR previous_hash = :hash) AND revoked_at IS NULL',
    { hash, now: call.now }
  );
  call.setCookie('access_token', null);
  call.setCookie('refresh_token', null);
}

function giveTokens(
  call: CallContext,
  user: User,
  sessionId: string,
  refreshToken: string,
  remember: boolean
) {
  const accessToken = call.service.tokens.issue(user, sessionId);
  const maxAge = remember ? lifetime.remembered / 1000 : undefined;
  call.setCookie('access_token', accessToken, { maxAge });
  call.setCookie('refresh_token', refreshToken, { maxAge });
  return { ok: true as const, access_token: accessToken };
}

/** The next refresh token follows from the last one, so that a repeated refresh can be answered the same. */
function successor(service: Service, refreshToken: string) {
  return createHmac('sha256', service.tokens.refreshKey).update(refreshToken).digest('base64url');
}

const endOf = (remember: boolean, now: string) =>
  new Date(Date.parse(now) + (remember ? lifetime.remembered : lifetime.visit)).toISOString();

const sessionOver = () => new Refusal(401, 'SESSION_EXPIRED', 'The session is over');
