import Type, { type Static, type TSchema } from 'typebox';
import { Bytes, company, endpoint } from './endpoint.ts';
import { Id, Instant, PageNumber } from './shapes.ts';

/** The words for what a change did; `logActions` has them in all languages. */
export const auditActions = [
  'created',
  'changed',
  'deleted',
  'restored',
  'moved',
  'shared',
  'signed',
  'archived',
  'sent',
  'approved',
  'rejected',
  'cancelled'
] as const;
export type AuditAction = (typeof auditActions)[number];

const Actor = {
  id: Id,
  at: Instant,
  /** Both empty where nobody known acted, such as a machine with an API key. The name is the person's whole one. */
  user_id: Type.String(),
  username: Type.String(),
  ip: Type.String(),
  user_agent: Type.String()
};

/** A change in the company's records. */
export const AuditEntry = Type.Object({
  ...Actor,
  action: Type.Enum([...auditActions]),
  /** What was changed, as the address of the call says it: "/company/019…/settings". */
  path: Type.String(),
  /** What that was called before, with its number. Empty, as `details` are, where its reader may not see it. */
  subject: Type.String(),
  /** What was sent, without secrets. */
  details: Type.Unknown()
});
export type AuditEntry = Static<typeof AuditEntry>;

export const securityActions = [
  'signed_in',
  'sign_in_refused',
  'password_changed',
  /** By an operator of the service, for whoever can't get in by himself. */
  'password_reset',
  'second_factor_enabled',
  'second_factor_disabled',
  'recovery_codes_renewed',
  'session_ended',
  'member_added',
  'member_invited',
  'invitation_withdrawn',
  'member_joined',
  'member_role_changed',
  'member_removed',
  'role_created',
  'role_changed',
  'role_deleted'
] as const;
export type SecurityAction = (typeof securityActions)[number];

/** What concerns the company's doors: the sign-ins of its people, and who may do what. */
export const SecurityEvent = Type.Object({
  ...Actor,
  action: Type.Enum([...securityActions]),
  /** Whom or what it concerns besides the actor: a colleague, a role. */
  subject: Type.String(),
  /** Such as the code of a refusal. */
  details: Type.Record(Type.String(), Type.Unknown())
});
export type SecurityEvent = Static<typeof SecurityEvent>;

const pageOf = <Row extends TSchema>(row: Row) =>
  Type.Object({
    data: Type.Array(row),
    page: Type.Integer(),
    per_page: Type.Integer(),
    total_pages: Type.Integer(),
    /** The places of the page's first and last row among all; 0 where there is none. */
    start_item: Type.Integer(),
    end_item: Type.Integer(),
    total_items: Type.Integer()
  });

const Filters = {
  page: Type.Optional(PageNumber),
  /** 25 where nothing is said. */
  per_page: Type.Optional(Type.Integer({ minimum: 1, maximum: 100 })),
  user_id: Type.Optional(Id),
  search: Type.Optional(Type.String({ maxLength: 200 }))
};

export const listAuditLog = endpoint('GET', '/company/:companyId/audit-logs', {
  access: company.settings('users-manipulation'),
  query: Type.Object({ ...Filters, action: Type.Optional(AuditEntry.properties.action) }),
  answer: pageOf(AuditEntry)
});

/** The whole log as a table for spreadsheets. */
export const exportAuditLog = endpoint('GET', '/company/:companyId/audit-logs/export', {
  access: company.settings('users-manipulation'),
  answer: Bytes
});

export const listSecurityEvents = endpoint('GET', '/company/:companyId/security-events', {
  access: company.settings('users-manipulation'),
  query: Type.Object({ ...Filters, action: Type.Optional(SecurityEvent.properties.action) }),
  answer: pageOf(SecurityEvent)
});
