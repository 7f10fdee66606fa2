import Type, { type Static } from 'typebox';
import { company, endpoint } from './endpoint.ts';
import { nullable } from './shapes.ts';

/** What the bar below every company page shows: the room for files, and deeds that are always at hand. */
export const WorkspaceSummary = Type.Object({
  storage: Type.Object({ used_bytes: Type.Integer(), limit_bytes: Type.Integer() }),
  quick_actions: Type.Array(Type.Object({ id: Type.String(), disabled_reason: nullable(Type.String()) }))
});
export type WorkspaceSummary = Static<typeof WorkspaceSummary>;

export const getWorkspaceSummary = endpoint('GET', '/company/:companyId/summary', {
  access: company.frame(),
  answer: WorkspaceSummary
});
