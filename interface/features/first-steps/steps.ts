import type { FirstSteps } from '#contract/first-steps.ts';
import { destinationsOf, type Destinations } from './destinations.ts';

export type Step = 'choice' | 'company' | 'configuration' | 'document' | 'active';
export type DocumentAction = 'createDraft' | 'openDocuments' | 'openIncoming';
type Choice = Pick<FirstSteps, 'goal' | 'role'>;

export function currentStep(record: FirstSteps, places = destinationsOf(record)): Step {
  if (!record.goal || !record.role) return 'choice';
  if (!record.company_id) return 'company';
  if (record.active) return 'active';
  if (!record.configuration_done && places.configuration) return 'configuration';
  return pathOf(documentActions(record)[0], record, places) ? 'document' : 'active';
}

/** Whoever only receives dispatch advice has nothing to draft. */
export const canDraftFirst = ({ goal, role }: Choice) => goal !== 'eotpremnice' || role !== 'receive';

/** What the user can do with documents, the most fitting first. */
export function documentActions({
  goal,
  role,
  active
}: Choice & { active: boolean }): [DocumentAction, ...DocumentAction[]] {
  if (goal === 'eotpremnice' && role === 'receive') return ['openIncoming'];
  const first = role === 'receive' || active ? 'openDocuments' : 'createDraft';
  return goal === 'eotpremnice' && role === 'both' ? [first, 'openIncoming'] : [first];
}

export function pathOf(
  action: DocumentAction,
  { role }: Choice,
  { draft, documents, incoming }: Destinations
) {
  if (action === 'createDraft') return draft;
  return action === 'openIncoming' || role === 'receive' ? incoming : documents;
}
