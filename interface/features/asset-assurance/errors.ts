import { isAxiosError } from 'axios';
import type { PlainMessageKey } from '#core/failures.ts';

type Refused = { code?: string } | undefined;

export const codeOf = (error: unknown) =>
  isAxiosError<Refused>(error) ? (error.response?.data?.code ?? '') : '';
export const statusOf = (error: unknown) => (isAxiosError(error) ? error.response?.status : undefined);

/** Leaving a page ends its requests, and nobody needs to hear of that. */
export const isCancelled = (error: unknown) =>
  (error as { code?: string } | null)?.code === 'ERR_CANCELED' ||
  (error as { name?: string } | null)?.name === 'AbortError';

/** What a failed call of the portfolio's pages means to the user. */
export function mapAssetAssuranceError(error: unknown): PlainMessageKey {
  const [status, code] = [statusOf(error), codeOf(error)];
  if (status === 404 || code === 'NOT_FOUND') return 'assetAssurance.errors.notFound';
  if (status === 403 || code === 'FORBIDDEN') return 'assetAssurance.errors.forbidden';
  if (status === 409) return 'assetAssurance.hierarchy.errors.conflict';
  if (status === 400 || status === 422) return 'assetAssurance.hierarchy.errors.invalid';
  return 'assetAssurance.errors.unavailable';
}
