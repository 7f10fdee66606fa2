import Type, { type Static } from 'typebox';
import { endpoint, signedIn } from './endpoint.ts';
import { Id, nullable, RegionName } from './shapes.ts';

const Goal = Type.Enum(['efakture', 'eotpremnice']);
const Role = Type.Enum(['send', 'receive', 'both']);
export type FirstStepsGoal = Static<typeof Goal>;
export type FirstStepsRole = Static<typeof Role>;

/** How far a new user has come on the way from an empty account to a first document. */
export const FirstSteps = Type.Object({
  goal: nullable(Goal),
  role: nullable(Role),
  /** The company that the steps prepare; null while the user has none. */
  company_id: nullable(Id),
  company_name: Type.String(),
  region: nullable(RegionName),
  phone: Type.String(),
  /** The settings were opened. */
  configuration_done: Type.Boolean(),
  active: Type.Boolean()
});
export type FirstSteps = Static<typeof FirstSteps>;

export const getFirstSteps = endpoint('GET', '/user/first-steps', {
  access: { ...signedIn, family: 'frame' },
  answer: FirstSteps
});

/** Steps are taken, never taken back. */
export const FirstStepsProgress = Type.Partial(
  Type.Object({
    goal: Goal,
    role: Role,
    configuration_done: Type.Literal(true),
    active: Type.Literal(true)
  })
);
export type FirstStepsProgress = Static<typeof FirstStepsProgress>;

export const changeFirstSteps = endpoint('PATCH', '/user/first-steps', {
  access: { ...signedIn, family: 'frame' },
  body: FirstStepsProgress,
  answer: FirstSteps
});
