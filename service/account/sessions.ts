import { createHmac, randomBytes } from 'node:crypto';
import { v7 as newId } from 'uuid';
import { hashSecret, type User } from '../core/access.ts';
import { dayLength } from '../core/days.ts';
import type { Database } from '../core/database.ts';
import type { CallContext } from '../core/handle.ts';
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
/** A browser that opens all its windows again sends cookies that others of them have just replaced. */
const windowsAtOnce = 20;

export const userById = 'SELECT id, username, email, first_name, last_name, type FROM users WHERE id = :id';

/** Starts a session and gives the page its access token; the refresh token goes into a cookie that no script reads. */
export function startSession(call: CallContext, user: User, remember: boolean) {
  const id = newId();
  const refreshToken = `${id}.${randomBytes(32).toString('base64url')}`;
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

/** Answers nothing where the session is over. */
export function refreshSession(call: CallContext) {
  const refreshToken = call.cookies.refresh_token ?? '';
  const session = findSession(call.db, refreshToken);
  const user =
    session &&
    call.db.one<User & { disabled_at: string | null }>('SELECT * FROM users WHERE id = :id', {
      id: session.user_id
    });
  if (!session || !user || session.revoked_at || user.disabled_at || session.expires_at <= call.now) return;

  const hash = hashSecret(refreshToken);
  let next = successor(call.service, session, refreshToken);
  if (session.refresh_hash === hash) {
    call.db.update('sessions', session.id, {
      refresh_hash: hashSecret(next),
      previous_hash: hash,
      replaced_at: call.now,
      last_activity_at: call.now,
      expires_at: endOf(Boolean(session.remember), call.now)
    });
  } else {
    const isCurrent = () => hashSecret(next) === session.refresh_hash;
    for (let others = 0; others < windowsAtOnce && !isCurrent(); others += 1)
      next = successor(call.service, session, next);
    if (!isCurrent() || Date.parse(call.now) - Date.parse(session.replaced_at ?? '') > retryWindow) {
      // Two have had this cookie, and one of them has stolen it. Nobody knows who, so the session ends for both.
      call.db.update('sessions', session.id, { revoked_at: call.now });
      return;
    }
  }
  return giveTokens(call, user, session.id, next, Boolean(session.remember));
}

export function endSession(call: CallContext) {
  const session = findSession(call.db, call.cookies.refresh_token ?? '');
  if (session && !session.revoked_at) call.db.update('sessions', session.id, { revoked_at: call.now });
  call.setCookie('access_token', null);
  call.setCookie('refresh_token', null);
}

/** A token names its session, so that also one from long ago is known. Those of earlier versions are known by their hash. */
function findSession(db: Database, refreshToken: string) {
  const [id] = refreshToken.split('.');
  return db.one<SessionRow>(
    'SELECT * FROM sessions WHERE id = :id OR refresh_hash = :hash OR previous_hash = :hash',
    { id, hash: hashSecret(refreshToken) }
  );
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
function successor({ tokens }: Service, session: SessionRow, refreshToken: string) {
  const next = createHmac('sha256', tokens.refreshKey).update(refreshToken).digest('base64url');
  return `${session.id}.${next}`;
}

const endOf = (remember: boolean, now: string) =>
  new Date(Date.parse(now) + (remember ? lifetime.remembered : lifetime.visit)).toISOString();
