import Type, { type Static } from 'typebox';
import { endpoint, operator } from './endpoint.ts';
import { Day } from './shapes.ts';

/** How many of those who registered came how far in their first steps. */
const Stages = {
  registered: Type.Integer(),
  companies: Type.Integer(),
  configured: Type.Integer(),
  drafts: Type.Integer(),
  active: Type.Integer()
};

export const OnboardingRow = Type.Object({
  /** What brought them here, as their registration says it; empty where nobody knows. */
  source: Type.String(),
  ad_id: Type.Optional(Type.String()),
  ...Stages
});
export type OnboardingRow = Static<typeof OnboardingRow>;

/** The page says that there are more when it gets this many. */
export const mostOnboardingRows = 200;

export const getGuidedOnboarding = endpoint('GET', '/admin/analytics/guided-onboarding', {
  access: operator,
  query: Type.Object({ days: Type.Optional(Type.Integer({ minimum: 1, maximum: 366 })) }),
  answer: Type.Object({ totals: Type.Object(Stages), rows: Type.Array(OnboardingRow) })
});
export type GuidedOnboarding = Static<(typeof getGuidedOnboarding)['answer']>;

export const getActiveUsers = endpoint('GET', '/admin/analytics/active-users', {
  access: operator,
  answer: Type.Object({
    dau: Type.Integer(),
    wau: Type.Integer(),
    mau: Type.Integer(),
    /** The part of the month's users who are here today. */
    stickiness: Type.Number(),
    sparkline: Type.Array(Type.Object({ date: Day, count: Type.Integer() }))
  })
});
export type ActiveUsersSummary = Static<(typeof getActiveUsers)['answer']>;

const RetentionCohort = Type.Object({
  /** The Monday of the week in which they registered. */
  start: Day,
  size: Type.Integer(),
  /** One entry a week, the one of the registration first. */
  retention: Type.Array(Type.Object({ count: Type.Integer(), share: Type.Number() }))
});

export const getCohortRetention = endpoint('GET', '/admin/analytics/cohort-retention', {
  access: operator,
  query: Type.Object({ weeks: Type.Optional(Type.Integer({ minimum: 1, maximum: 12 })) }),
  answer: Type.Object({ cohorts: Type.Array(RetentionCohort) })
});

export const CityStat = Type.Object({
  /** Empty for companies that have told none. */
  city: Type.String(),
  total: Type.Integer(),
  /** Where somebody has worked in the period. */
  active: Type.Integer(),
  users: Type.Integer()
});
export type CityStat = Static<typeof CityStat>;

export const getCities = endpoint('GET', '/admin/analytics/geo', {
  access: operator,
  query: Type.Object({ period: Type.Optional(Type.Enum(['7d', '30d', '90d'])) }),
  answer: Type.Object({ cities: Type.Array(CityStat) })
});
