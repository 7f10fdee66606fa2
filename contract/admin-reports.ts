import Type, { type Static } from 'typebox';
import { endpoint, operator } from './endpoint.ts';
import { Id, Instant, nullable, PageNumber } from './shapes.ts';

export const reportViews = ['open', 'resolved', 'all'] as const;
export type ReportView = (typeof reportViews)[number];

/** What somebody has reported after the service had failed him. */
export const UserReportRow = Type.Object({
  id: Id,
  /** When it failed. */
  at: Instant,
  /** In his own words; he needn't say any. */
  description: Type.String(),
  method: Type.String(),
  /** As the contract has it: "/company/:companyId/invoices". */
  path: Type.String(),
  /** Empty where nobody was signed in. */
  user_name: Type.String(),
  company_name: Type.String(),
  resolved_at: nullable(Instant)
});
export type UserReportRow = Static<typeof UserReportRow>;

export const UserReport = Type.Object({
  ...UserReportRow.properties,
  user_id: nullable(Id),
  company_id: nullable(Id),
  request_id: Type.String(),
  stack: Type.String(),
  /** How often the same has failed, whether or not it was reported. */
  failure_count: Type.Integer(),
  resolver_name: Type.Optional(Type.String())
});
export type UserReport = Static<typeof UserReport>;

export const reportsPerPage = 50;

/** The newest first. */
export const listUserReports = endpoint('GET', '/admin/reports', {
  access: operator,
  query: Type.Object({
    view: Type.Enum([...reportViews]),
    search: Type.Optional(Type.String({ maxLength: 200 })),
    page: Type.Optional(PageNumber)
  }),
  answer: Type.Object({
    items: Type.Array(UserReportRow),
    total: Type.Integer(),
    /** Of all, whatever was searched. */
    open_count: Type.Integer()
  })
});

export const getUserReport = endpoint('GET', '/admin/reports/:reportId', {
  access: operator,
  answer: UserReport
});

/** Who has resolved it first stays named. */
export const settleReport = endpoint('PUT', '/admin/reports/:reportId', {
  access: operator,
  body: Type.Object({ is_resolved: Type.Boolean() }),
  answer: UserReport
});
