import type { AuditAction } from '#contract/audit.ts';
import { registered } from '../core/handle.ts';
import { deletion } from '../core/subjects.ts';

/** What a change did, by the words of its address; the first that fits counts. */
const words: [RegExp, AuditAction][] = [
  // A year's archive book is handed over, or opened again.
  [/^POST .*\/year-locks\//, 'sent'],
  [/\/year-locks\//, 'changed'],
  [/^POST .*\/peppol\/documents$/, 'sent'],
  [deletion, 'deleted'],
  [/\/(storno|void|cancel|stop|withdraw|revoke|revocation)/, 'cancelled'],
  [/\/(peppol|sap)\//, 'changed'],
  [/\/(approve|approvals|confirm-draft|adoption)\b/, 'approved'],
  [/\/reject/, 'rejected'],
  [/[/-]restore\b/, 'restored'],
  [/[/-]move\b/, 'moved'],
  // Under "share" also lie contacts and rules, by which nothing has been shared yet.
  [/\/(share\/(links|folders)|shares|grants)\b/, 'shared'],
  [/\/(sign|signed-copy|signatures)\b/, 'signed'],
  [/\/archive\b/, 'archived'],
  [/\/(send|resend|email|issue|submit-approval)\b/, 'sent'],
  [
    /\/asset-assurance\/.*\/(assignment|resolution|waiver|decision|application|publication|check|recheck)$/,
    'changed'
  ],
  [
    /^(PUT|PATCH) |\/(settings|logo|adjust|change|resolve|retry|accept-reject|preview-match|remediations|sync|auto-sync|settle|items\/:deliveryItemId)\b/,
    'changed'
  ]
];

/** From "PUT /company/item" to what people call that. */
export const actionOf = (call: string): AuditAction =>
  words.find(([pattern]) => pattern.test(call))?.[1] ?? 'created';

/** The calls behind such a word. */
export const callsOf = (action: AuditAction) =>
  registered
    .map(({ endpoint }) => `${endpoint.method} ${endpoint.path}`)
    .filter((call) => !call.startsWith('GET ') && actionOf(call) === action);
