import { codeOf, mailFailures, statusOf, type PlainMessageKey } from '#core/failures.ts';

/** Reasons that the user can do something about. */
const byCode: Partial<Record<string, PlainMessageKey>> = {
  ...mailFailures,
  TIME_PASSED: 'assetAssurance.issueQueue.errors.timePassed',
  STORAGE_FULL: 'assetAssurance.issueQueue.errors.storageFull',
  FILE_TOO_LARGE: 'assetAssurance.issueQueue.evidenceRequest.tooLarge'
};

/** What a failed call of the tasks means to the user. */
export function mapIssueQueueError(error: unknown): PlainMessageKey {
  const known = byCode[codeOf(error)];
  if (known) return known;
  const status = statusOf(error);
  if (status === 404) return 'assetAssurance.issueQueue.errors.notFound';
  if (status === 409) return 'assetAssurance.issueQueue.errors.conflict';
  if (status === 403) return 'assetAssurance.issueQueue.errors.forbidden';
  return 'assetAssurance.issueQueue.errors.unavailable';
}
