import {
  listLoginHistory,
  listSessions,
  revokeOtherSessions,
  revokeSession,
  type LoginHistoryEntry
} from '#contract/user-security.ts';
import { handle } from '../core/handle.ts';
import { notFound } from '../core/refusal.ts';
import { programs, type OpenSession } from './programs.ts';
import { keepSecurityEvent } from './security-events.ts';

handle(listSessions, ({ db, user, caller, query, now }) => {
  const currentId = caller.kind === 'person' ? caller.sessionId : '';
  const all = db.all<OpenSession>(
    `SELECT id, user_agent, login_at, last_activity_at, expires_at
     FROM sessions WHERE user_id = :userId AND revoked_at IS NULL AND expires_at > :now`,
    { userId: user.id, now }
  );
  all.push(...(programs.list?.(db, user.id) ?? []));
  const isCurrent = ({ id }: OpenSession) => Number(id === currentId);
  all.sort(
    (one, other) =>
      isCurrent(other) - isCurrent(one) || other.last_activity_at.localeCompare(one.last_activity_at)
  );
  const page = pageOf(query, all.length);
  const rows = all.slice((page.page - 1) * page.per_page, page.page * page.per_page);
  const sessions = rows.map(({ id, ...session }) => ({
    ...session,
    family_id: id,
    active: true,
    current: id === currentId,
    revoked: false,
    revoked_at: null,
    // Nothing on this machine knows where an address lies.
    country_code: null
  }));
  return { sessions, ...page };
});

handle(revokeSession, (call) => {
  const { db, user, params, now } = call;
  const revoked =
    db.run(
      'UPDATE sessions SET revoked_at = :now WHERE id = :id AND user_id = :userId AND revoked_at IS NULL',
      { id: params.sessionId, userId: user.id, now }
    ) || programs.end?.(db, user.id, params.sessionId);
  if (!revoked) throw notFound('This session');
  keepSecurityEvent(call, 'session_ended', { userId: user.id });
});

handle(revokeOtherSessions, (call) => {
  const { db, user, caller, now } = call;
  const count =
    db.run(
      'UPDATE sessions SET revoked_at = :now WHERE user_id = :userId AND id <> :currentId AND revoked_at IS NULL',
      { userId: user.id, currentId: caller.kind === 'person' ? caller.sessionId : '', now }
    ) + (programs.end?.(db, user.id) ?? 0);
  if (count > 0) keepSecurityEvent(call, 'session_ended', { userId: user.id, details: { count } });
});

handle(listLoginHistory, ({ db, user, query }) => {
  const { total } = db.one<{ total: number }>(
    'SELECT COUNT(*) AS total FROM login_history WHERE user_id = :userId',
    { userId: user.id }
  )!;
  const page = pageOf(query, total);
  const items = db.all<LoginHistoryEntry>(
    `SELECT id, at, failure_reason, ip, user_agent FROM login_history WHERE user_id = :userId
     ORDER BY at DESC, id DESC LIMIT :limit OFFSET :offset`,
    { userId: user.id, limit: page.per_page, offset: (page.page - 1) * page.per_page }
  );
  return { items, ...page };
});

function pageOf({ page = 1, per_page = 10 }: { page?: number; per_page?: number }, total: number) {
  return { page, per_page, total, total_pages: Math.ceil(total / per_page) };
}
