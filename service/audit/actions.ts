import type { AuditAction } from '#contract/audit.ts';
import { registered } from '../core/handle.ts';

/** What a change did, by the words of its address; the first that fits counts. */
const words: [RegExp, AuditAction][] = [
  [/^DELETE |\/(delete|remove)\b/, 'deleted'],
  [/\/(storno|void|cancel|stop|withdraw)/, 'cancelled'],
  [/\/(approve|approvals)\b/, 'approved'],
  [/\/reject/, 'rejected'],
  [/\/restore/, 'restored'],
  [/\/move\b/, 'moved'],
  [/\/(share|shares|grants)\b/, 'shared'],
  [/\/(sign|signed-copy|signatures)\b/, 'signed'],
  [/\/archive\b/, 'archived'],
  [/\/(send|mail|issue)\b/, 'sent'],
  [/^(PUT|PATCH) |\/(settings|logo|adjust|change)\b/, 'changed']
];

/** From "PUT /company/item" to what people call that. */
export const actionOf = (call: string): AuditAction =>
  words.find(([pattern]) => pattern.test(call))?.[1] ?? 'created';

/** The calls behind such a word. */
export const callsOf = (action: AuditAction) =>
  registered
    .map(({ endpoint }) => `${endpoint.method} ${endpoint.path}`)
    .filter((call) => !call.startsWith('GET ') && actionOf(call) === action);
