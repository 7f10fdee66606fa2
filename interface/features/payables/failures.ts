import { isAxiosError } from 'axios';
import { isCancelled, type PlainMessageKey } from '#core/failures.ts';

export type ApErrorKind =
  'notFound' | 'notEnabled' | 'forbidden' | 'stale' | 'invalid' | 'tooLarge' | 'unavailable';

const kindsByCode: Record<string, ApErrorKind> = {
  AP_CASE_NOT_FOUND: 'notFound',
  AP_EXCEPTION_NOT_FOUND: 'notFound',
  AP_EVIDENCE_NOT_FOUND: 'notFound',
  AP_NOT_ENABLED: 'notEnabled',
  AP_APPROVAL_FORBIDDEN: 'forbidden',
  AP_EXCEPTION_FORBIDDEN: 'forbidden',
  AP_OPERATION_BLOCKED: 'stale',
  AP_INVALID_INPUT: 'invalid',
  AP_EXCEPTION_INVALID_INPUT: 'invalid',
  AP_EVIDENCE_INVALID_INPUT: 'invalid',
  AP_EVIDENCE_TOO_LARGE: 'tooLarge'
};
const kindsByStatus: Record<number, ApErrorKind> = { 401: 'forbidden', 403: 'forbidden', 413: 'tooLarge' };

/** What a failure means to the user. The service's code says it best; another version's unknown ones say nothing. */
export function mapAccountsPayableError(error: unknown): ApErrorKind {
  const answer = isAxiosError<{ code?: string } | undefined>(error) ? error.response : undefined;
  return kindsByCode[answer?.data?.code ?? ''] ?? kindsByStatus[answer?.status ?? 0] ?? 'unavailable';
}

/** A failed request, by its meaning. Those that were cancelled stay what they are: nobody hears of them. */
export class ApFailure extends Error {
  readonly code: ApErrorKind;

  constructor(error: unknown) {
    super('Payables could not be reached', { cause: error });
    this.code = mapAccountsPayableError(error);
  }
}

export async function named<Answer>(request: Promise<Answer>) {
  try {
    return await request;
  } catch (error) {
    throw isCancelled(error) ? error : new ApFailure(error);
  }
}

export const apFailures = {
  notFound: 'accountsPayable.errors.notFound',
  notEnabled: 'accountsPayable.errors.notEnabled',
  forbidden: 'accountsPayable.errors.forbidden',
  stale: 'accountsPayable.errors.stale',
  invalid: 'accountsPayable.errors.invalid',
  tooLarge: 'accountsPayable.errors.tooLarge',
  unavailable: 'accountsPayable.errors.unavailable'
} satisfies Record<ApErrorKind, PlainMessageKey>;
