import { v7 as newId } from 'uuid';
import { readDeed } from '#domain/audit-deed.ts';
import { loggedPath, withoutSecrets } from '../../core/audit.ts';
import { collect } from '../../core/counting.ts';
import type { Database } from '../../core/database.ts';
import { beginningOf, dayOf } from '../../core/days.ts';
import { during } from '../../core/events.ts';
import { Refusal } from '../../core/refusal.ts';
import { watchAnswers, type Visit } from '../../core/visits.ts';
import './tables.ts';

export type NewEvent = {
  id: string;
  at: string;
  companyId?: string | null;
  userId?: string | null;
  outcome: 'success' | 'failure' | 'denied';
  action: string;
  path?: string;
  status?: number;
  code?: string;
  subject?: string;
  milliseconds?: number;
  requestId?: string;
  ip?: string;
  city?: string;
  userAgent?: string;
  metadata?: object;
  changes?: string;
  count?: number;
};

const noteEvent = collect<NewEvent>({
  merge: (known, next) => ({
    ...next,
    // A stranger who tries many names from one machine isn't the last of them.
    subject: next.companyId || next.userId || known.subject === next.subject ? next.subject : '',
    count: (known.count ?? 1) + 1
  }),
  write: (db, _key, event) => keepEvent(db, event)
});

watchAnswers((db, visit, { status, milliseconds }) => {
  const { auditId, isUnfinished, error } = visit;
  if (status < 400) {
    if (auditId && !isUnfinished)
      noteEvent(db, auditId, { ...describe(visit), id: auditId, outcome: 'success', status, milliseconds });
    return;
  }
  const code = error instanceof Refusal ? error.code : status >= 500 ? 'INTERNAL_ERROR' : 'INVALID_REQUEST';
  if (isEndOfSession(code) || isNothingThere(visit, status)) return;
  const event = describe(visit);
  // What operators and support staff are refused is no trouble of the customer.
  if (status < 500 && visit.caller?.kind === 'person' && visit.caller.user.type === 'admin')
    event.companyId = undefined;
  // Whoever is refused over and over fills neither the memory nor the disk.
  const key = [event.action, status, code, event.companyId, event.userId ?? event.ip].join(' ');
  noteEvent(db, key, {
    ...event,
    id: newId(),
    outcome: [401, 403, 426, 429].includes(status) ? 'denied' : 'failure',
    status,
    milliseconds,
    code,
    metadata: { error: error instanceof Refusal ? error.message : 'The service has failed' },
    changes: writeSent(visit.body)
  });
});

/** The page then renews its token and asks again, or its user signs in: nobody was denied anything. */
const isEndOfSession = (code: string) => code === 'SESSION_EXPIRED' || code === 'SIGN_IN_REQUIRED';

/** A company without a logo, a link that has ended: the answer says so, and nobody has to mend anything. */
const isNothingThere = ({ endpoint: { method, access } }: Visit, status: number) =>
  (status === 404 || status === 410) && (method === 'GET' || access.kind === 'anyone');

function describe({ endpoint, params, subject, body, ...visit }: Visit) {
  const { at, companyId, userId, requestId, ip, userAgent } = visit;
  const path = loggedPath(endpoint, params);
  return {
    at,
    companyId,
    userId,
    action: `${endpoint.method} ${endpoint.path}`,
    path,
    // What is new has only the name that was sent.
    subject:
      subject || readDeed({ path, subject: '', details: withoutSecrets(body) }).name.slice(0, longestName),
    requestId,
    ip,
    userAgent
  };
}

const longestName = 200;
const longestSent = 20_000;

/** A large import that was refused says nothing more than its first rows would. */
function writeSent(body: unknown) {
  const sent = JSON.stringify(withoutSecrets(body));
  return sent && sent.length <= longestSent ? sent : undefined;
}

during('job.given-up', (db, { type, title, reason, companyId, userId }) =>
  keepEvent(db, {
    id: newId(),
    at: new Date().toISOString(),
    companyId,
    userId,
    outcome: 'failure',
    action: type,
    subject: title,
    code: 'JOB_GIVEN_UP',
    metadata: reason ? { job: type, error: reason } : { job: type }
  })
);

/**
 * In SQL: an event names who has met it, and doesn't count what others have. Of strangers nothing is known but the name that
 * they typed, or the machine where many names were tried.
 */
export const isOfSamePerson = `user_id IS :userId AND (:userId IS NOT NULL OR :companyId IS NOT NULL
  OR (subject = :subject AND (subject <> '' OR ip = :ip)))`;

export function keepEvent(db: Database, event: NewEvent) {
  const { status = 0, code = '' } = event;
  // Callers may name companies that don't exist.
  const companyId = db.one<{ id: string }>('SELECT id FROM companies WHERE id = :id', {
    id: event.companyId
  })?.id;
  if (event.outcome !== 'success') {
    db.run(
      `UPDATE activity_events SET is_repeated = 1
       WHERE outcome <> 'success' AND is_repeated = 0 AND company_id IS :companyId AND action = :action
         AND ${isOfSamePerson} AND status = :status AND code = :code AND at >= :since`,
      // Each day keeps one, so that people see since when something fails.
      {
        companyId,
        userId: event.userId,
        subject: event.subject ?? '',
        ip: event.ip ?? '',
        action: event.action,
        status,
        code,
        since: beginningOf(dayOf(event.at))
      }
    );
  }
  db.insert('activity_events', {
    id: event.id,
    at: event.at,
    company_id: companyId,
    user_id: event.userId,
    outcome: event.outcome,
    action: event.action,
    path: event.path ?? '',
    status,
    code,
    subject: event.subject ?? '',
    duration_ms: event.milliseconds,
    request_id: event.requestId ?? '',
    ip: event.ip ?? '',
    ip_city: event.city ?? '',
    user_agent: event.userAgent ?? '',
    count: event.count ?? 1,
    metadata: event.metadata && JSON.stringify(event.metadata),
    changes: event.changes
  });
}
