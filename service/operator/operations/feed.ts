/*
 * Turns rows of `activity_events` into what the console shows: a page of events, groups of equal
 * failures, or one event in detail. All three read the same columns and joins and pass their rows
 * through `toEvent`, then override the fields in which they differ. Repeated failures are hidden
 * from the list by `is_repeated`, and `countAlike` brings them back as a number.
 */
import type {
  ActivityEvent,
  ActivityEventDetail,
  ActivityGroup,
  EventAction
} from '#contract/admin-activity.ts';
import type { Language } from '#contract/shapes.ts';
import { readDeed, saysDeed } from '#domain/audit-deed.ts';
import admin from '../../../interface/messages/admin.json' with { type: 'json' };
import auditLogs from '../../../interface/messages/auditLogs.json' with { type: 'json' };
import notifications from '../../../interface/messages/notifications.json' with { type: 'json' };
import { actionOf } from '../../audit/actions.ts';
import { personSql } from '../../core/access.ts';
import { Conditions } from '../../core/conditions.ts';
import type { Database } from '../../core/database.ts';
import { dayLength } from '../../core/days.ts';
import { notFound } from '../../core/refusal.ts';
import { categoryOf } from './categories.ts';
import { isOfSamePerson } from './events.ts';

/**
 * Must match `columns` name for name: the type is only asserted on the query's result, and nothing
 * checks it at run time.
 */
type Row = {
  user_id: string | null;
  number: number;
  id: string;
  at: string;
  company_id: string | null;
  company_name: string | null;
  username: string;
  outcome: ActivityEvent['outcome'];
  action: string;
  path: string;
  status: number;
  code: string;
  subject: string;
  ip_city: string;
  count: number;
  ip: string;
};

const columns = `events.number, events.user_id, events.id, events.at, events.company_id, companies.name AS company_name,
  ${personSql()} AS username, outcome, action, path, status, code, subject, ip, ip_city, count`;
/**
 * Left joins, because an event may have no company or no user and has to be listed all the same.
 */
const joined = `activity_events AS events LEFT JOIN companies ON companies.id = events.company_id
  LEFT JOIN users ON users.id = events.user_id`;

type Wanted = {
  companyId?: string;
  /** Whether to list only what failed or was refused, or only the rest. */
  hasFailed?: boolean;
  /**
   * The id that the page before gave as `next`.
   */
  after?: string;
  limit?: number;
};

/**
 * What has happened, the newest first, for the whole service or one company. Of like failures it has the last one of
 * each day, with their number.
 */
export function listEvents(db: Database, { companyId, hasFailed, after, limit = 25 }: Wanted) {
  // An id that isn't found leaves `last` undefined, and the list starts again from the newest
  // event.
  const last = after
    ? db.one<Pick<Row, 'at' | 'number'>>('SELECT at, number FROM activity_events WHERE id = :after', {
        after
      })
    : undefined;
  // One row more than asked for shows whether another page follows. The cursor compares the same
  // pair that the rows are ordered by; `number` separates events of the same instant, which would
  // otherwise be skipped or repeated between pages.
  const wanted = new Conditions({ limit: limit + 1, ...last })
    .add('is_repeated = 0')
    .add('events.company_id = ?', companyId)
    .add("outcome <> 'success'", hasFailed)
    .add("outcome = 'success'", hasFailed === false)
    .add('(events.at, events.number) < (:at, :number)', Boolean(last));
  // A company has few failures among all that it does: they have an index of their own, which the plus makes use of.
  const time = companyId && hasFailed ? '+events.at' : 'events.at';
  const rows = db.all<Row>(
    `SELECT ${columns} FROM ${joined} WHERE ${wanted.sql} ORDER BY ${time} DESC, events.number DESC LIMIT :limit`,
    wanted.values
  );
  // With a limit of 25 and 26 rows found, 25 are shown and `next` is the id of the 25th, since the
  // following page starts strictly after it.
  const shown = rows.slice(0, limit);
  return {
    data: shown.map((row) => ({ ...toEvent(row), event_count: countAlike(db, row) })),
    next: rows.length > limit ? shown.at(-1)!.id : null
  };
}

/**
 * Sums the failures like this one in the 24 hours that end with it, hidden ones included. Each row
 * may itself stand for several, so rows with counts 1, 4 and 2 give 7. The comparison with `IS`
 * lets a missing company match a missing company, where `=` would match nothing. A success just
 * keeps its own count.
 */
function countAlike(db: Database, row: Row) {
  const {
    company_id: companyId,
    user_id: userId,
    outcome,
    at,
    action,
    subject,
    ip,
    status,
    code,
    count
  } = row;
  if (outcome === 'success') return count;
  return db.one<{ count: number }>(
    `SELECT sum(count) AS count FROM activity_events
     WHERE outcome <> 'success' AND action = :action AND company_id IS :companyId AND ${isOfSamePerson}
       AND at > :since AND at <= :at AND status = :status AND code = :code`,
    { action, companyId, userId, subject, ip, status, code, at, since: before(at) }
  )!.count;
}

/**
 * Exactly 24 hours earlier, not the start of a day. The result has the same ISO form as the stored
 * times, so comparing them as text follows time.
 */
const before = (at: string) => new Date(Date.parse(at) - dayLength).toISOString();

function toEvent(row: Row): ActivityEvent {
  // A call is kept as method and path with a space between, a job as its bare type. For a job
  // `subject` holds the title, so it goes to `job` and not to `entity_label`.
  const isRequest = row.action.includes(' ');
  const { kind = '', name } = readDeed({ path: row.path, subject: row.subject, details: null });
  const action = actionOfCall(row.action);
  const [method = ''] = row.action.split(' ');
  // Method, path and status are filled only for failures here; `findEvent` puts them back for
  // successes.
  const hasFailed = row.outcome !== 'success';
  return {
    id: row.id,
    at: row.at,
    category: categoryOf(row.path, kind),
    action,
    subject: kind,
    job: isRequest ? '' : row.subject,
    code: row.code || codeOf(kind, action),
    company_id: row.company_id ?? '_none',
    company_name: row.company_name ?? '',
    outcome: row.outcome,
    http_method: isRequest && hasFailed ? method : '',
    http_path: isRequest && hasFailed ? row.path : '',
    http_status: hasFailed ? row.status : 0,
    username: row.username,
    ip_city: row.ip_city,
    entity_label: isRequest ? name : '',
    event_count: row.count
  };
}

/** A call that only reads appears here where it was refused. */
const actionOfCall = (call: string): EventAction => (call.startsWith('GET ') ? 'viewed' : actionOf(call));

/**
 * Builds a code where none was stored: 'bankAccount' becomes 'bank_Account', then 'BANK_ACCOUNT'
 * with the action after it, unless the kind already says the deed. Filtering out empty parts
 * avoids a stray underscore when there is no kind.
 */
const codeOf = (kind: string, action: EventAction) =>
  [kind.replace(/[A-Z]/g, (letter) => `_${letter}`), saysDeed(kind) ? '' : action]
    .filter(Boolean)
    .join('_')
    .toUpperCase();

type GroupRow = { number: number; event_count: number; company_count: number };
const mostGroups = 50;

/** Equal failures of the last 24 hours, the most frequent first. What an operator was refused is no customer's trouble. */
export function listGroups(
  db: Database,
  outcome: 'failure' | 'denied',
  language: Language,
  now: string
): ActivityGroup[] {
  // The highest number picks the latest row to stand for its group. `user_id IS NULL` has to be
  // tested by itself, because NULL with `NOT IN` is never true and strangers' failures would
  // vanish. Companies are counted without the events that have none.
  const groups = db.all<GroupRow>(
    `SELECT max(number) AS number, sum(count) AS event_count, count(DISTINCT company_id) AS company_count
     FROM activity_events WHERE outcome <> 'success' AND at > :since AND outcome = :outcome
       AND (status >= 500 OR user_id IS NULL OR user_id NOT IN (SELECT id FROM users WHERE type = 'admin'))
     GROUP BY action, status, code ORDER BY event_count DESC, max(at) DESC LIMIT ${mostGroups}`,
    { outcome, since: before(now) }
  );
  return groups.map(({ number, ...counts }) => {
    const row = db.one<Row>(`SELECT ${columns} FROM ${joined} WHERE events.number = :number`, { number })!;
    const event = toEvent(row);
    // The order matters: `counts` replaces the count of the single row with that of the group. An
    // action 'GET /invoices/:invoiceId' gives the path '/invoices/{id}'; a job has no method, so
    // its path stays empty.
    return {
      ...event,
      ...counts,
      // Each of them has met another record.
      http_path: event.http_method && row.action.replace(/^\w+ /, '').replace(/:\w+/g, '{id}'),
      sample_summary: summaryOf(event, language),
      sample_action: codeOf(event.subject, event.action)
    };
  });
}

/**
 * Allows for missing keys, so that a subject or job without a text must be handled: a subject
 * falls back to the name of its category's area, a job to an empty text.
 */
type Texts = Record<string, Record<Language, string> | undefined>;

/** "Faktura: slanje". A job has a name of its own: "notifications.jobs.tidying". */
function summaryOf({ job, subject, category, action }: ActivityEvent, language: Language) {
  if (job) return (notifications.jobs as Texts)[job.split('.').at(-1)!]?.[language] ?? '';
  const kind = (auditLogs.subjects as Texts)[subject] ?? admin.areas[category];
  return saysDeed(subject) ? kind[language] : `${kind[language]}: ${admin.deeds[action][language]}`;
}

type DetailRow = Row & {
  duration_ms: number | null;
  request_id: string;
  user_agent: string;
  metadata: string | null;
  changes: string | null;
};

/**
 * Where an event has no changes of its own, they come from the audit log entry with the same id,
 * which successful calls share with their event.
 */
export function findEvent(db: Database, id: string): ActivityEventDetail {
  const row = db.one<DetailRow>(
    `SELECT ${columns}, duration_ms, request_id, events.user_agent, metadata,
       coalesce(changes, (SELECT details FROM audit_log WHERE id = events.id)) AS changes
     FROM ${joined} WHERE events.id = :id`,
    { id }
  );
  if (!row) throw notFound('This event');
  // A job's action has no space, so `path` is undefined and both HTTP fields stay empty.
  const [method = '', path] = row.action.split(' ');
  return {
    ...toEvent(row),
    event_count: countAlike(db, row),
    http_method: path ? method : '',
    http_path: path ? row.path : '',
    http_status: row.status,
    duration_ms: row.duration_ms,
    ip_address: row.ip,
    user_agent: row.user_agent,
    request_id: row.request_id,
    entity_id: row.path.split('/').findLast((part) => isId(part) && part !== row.company_id) ?? '',
    metadata: JSON.parse(row.metadata ?? 'null') as ActivityEventDetail['metadata'],
    changes: JSON.parse(row.changes ?? 'null') as unknown
  };
}

/**
 * A part with a digit counts as an id, except a version such as 'v1'. For
 * '/v1/companies/c1/invoices/i7' in company 'c1', the search from the end gives 'i7'; with nothing
 * after 'c1' it gives an empty text.
 */
const isId = (part: string) => /\d/.test(part) && !/^v\d$/.test(part);
