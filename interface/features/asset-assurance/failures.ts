import { codeOf, failureText, statusOf, type FailureTexts, type PlainMessageKey } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';

/** Why a portfolio can't look through a place. */
export const folderFailures = {
  FOLDER_REQUIRED: 'assetAssurance.folderRequired',
  FOREIGN_FOLDER: 'assetAssurance.foreignFolder'
} satisfies FailureTexts;

/** What a failed call of the portfolio's pages means to the user. */
export function mapAssetAssuranceError(error: unknown): PlainMessageKey {
  const [status, code] = [statusOf(error), codeOf(error)];
  if (status === 404 || code === 'NOT_FOUND') return 'assetAssurance.errors.notFound';
  if (status === 403 || code === 'FORBIDDEN') return 'assetAssurance.errors.forbidden';
  if (status === 409) return 'assetAssurance.hierarchy.errors.conflict';
  if (status === 400 || status === 422) return 'assetAssurance.hierarchy.errors.invalid';
  return 'assetAssurance.errors.unavailable';
}

/** Why something wasn't done. Where its answer got lost, the user hears that trying again is safe. */
export function explainDeed(error: unknown) {
  const reason = mapAssetAssuranceError(error);
  return reason === 'assetAssurance.errors.unavailable' ? failureText(error) : translate(reason);
}
