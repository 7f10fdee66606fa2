import Type, { type Static } from 'typebox';
import { auditActions } from './audit.ts';
import { endpoint, operator } from './endpoint.ts';
import { Id, Instant, LanguageName, nullable } from './shapes.ts';

/** The area of the system that an event belongs to. */
const auditCategories = [
  'AUTH',
  'DOCUMENT',
  'DRIVE',
  'INVOICE',
  'PARTNER',
  'ARHIVA',
  'SELLABLE',
  'LOCATION',
  'STORAGE',
  'COMPANY',
  'USER',
  'ADMIN',
  'SECURITY',
  'OTHER'
] as const;
export type AuditCategory = (typeof auditCategories)[number];

/** A refused call may only have wanted to read. */
const eventActions = [...auditActions, 'viewed'] as const;
export type EventAction = (typeof eventActions)[number];

/** Something that happened: a change, or what was refused or has failed. */
export const ActivityEvent = Type.Object({
  id: Id,
  at: Instant,
  category: Type.Enum([...auditCategories]),
  action: Type.Enum([...eventActions]),
  /** On what, as the company's log calls it ("invoice"); empty where that has no word for it. */
  subject: Type.String(),
  /** For work that the service has given up: the text of the page that names it. */
  job: Type.String(),
  code: Type.String(),
  /** Begins with "_" where it was for no company. */
  company_id: Type.String(),
  company_name: Type.String(),
  outcome: Type.Enum(['success', 'failure', 'denied']),
  /** The request is told of what did not succeed; each event's own record has it. */
  http_method: Type.String(),
  http_path: Type.String(),
  http_status: Type.Integer(),
  username: Type.String(),
  ip_city: Type.String(),
  entity_label: Type.String(),
  /** Of how many like events in 24 hours this is the last one. */
  event_count: Type.Integer()
});
export type ActivityEvent = Static<typeof ActivityEvent>;

/** The newest first. */
export const listActivity = endpoint('GET', '/admin/activity', {
  access: operator,
  query: Type.Object({
    /** The event after which the list goes on. */
    after: Type.Optional(Id),
    limit: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 }))
  }),
  answer: Type.Object({ data: Type.Array(ActivityEvent), next: nullable(Id) })
});

/** Equal failures or denials of the last 24 hours, as the last of them. */
export const ActivityGroup = Type.Object({
  ...ActivityEvent.properties,
  /** How many companies it has met; the event names the one that it has met last. */
  company_count: Type.Integer(),
  /** In the reader's language. */
  sample_summary: Type.String(),
  /** Such as "INVOICE_SENT". */
  sample_action: Type.String()
});
export type ActivityGroup = Static<typeof ActivityGroup>;

/** The most frequent first. */
export const listActivityGroups = endpoint('GET', '/admin/activity/groups', {
  access: operator,
  query: Type.Object({ language: LanguageName }),
  answer: Type.Object({ failures: Type.Array(ActivityGroup), denials: Type.Array(ActivityGroup) })
});

const Facts = Type.Record(Type.String(), Type.Unknown());

export const getActivityEvent = endpoint('GET', '/admin/activity/:eventId', {
  access: operator,
  answer: Type.Object({
    ...ActivityEvent.properties,
    duration_ms: nullable(Type.Integer()),
    ip_address: Type.String(),
    user_agent: Type.String(),
    request_id: Type.String(),
    entity_id: Type.String(),
    /** Further facts, such as the words of a refusal. */
    metadata: nullable(Facts),
    /** What was sent, without secrets. */
    changes: nullable(Type.Unknown())
  })
});
export type ActivityEventDetail = Static<(typeof getActivityEvent)['answer']>;

const Share = Type.Object({ total: Type.Integer(), active_today: Type.Integer() });

const CompanyVitals = Type.Object({
  /** Null where the company has no link to the exchange. */
  sef_in_order: nullable(Type.Boolean()),
  ai_calls_this_month: Type.Integer()
});

export const getOverview = endpoint('GET', '/admin/overview', {
  access: operator,
  answer: Type.Object({
    companies: Share,
    /** Operators aren't counted. */
    users: Share,
    /** Those where somebody has worked last. */
    latest_companies: Type.Array(
      Type.Object({
        id: Id,
        name: Type.String(),
        last_activity_at: nullable(Instant),
        vitals: CompanyVitals,
        /** How much has happened on each of the last 14 days, the oldest first. */
        days: Type.Array(Type.Object({ day: Type.String(), count: Type.Integer() }))
      })
    ),
    latest_users: Type.Array(
      Type.Object({
        id: Id,
        name: Type.String(),
        company_name: Type.String(),
        company_count: Type.Integer(),
        platform: Type.String(),
        last_activity_at: nullable(Instant)
      })
    )
  })
});
export type Overview = Static<(typeof getOverview)['answer']>;
