import { isAxiosError, type AxiosResponse } from 'axios';
import type { Messages } from '../messages/keys.d.ts';
import { errorDetailText, headerOf } from './diagnostics.ts';
import { translate } from './language.svelte.ts';
import { isSafelyRepeated } from './operation.ts';
import { conflictText } from './own-changes.ts';
import { reportError } from './toasts.svelte.ts';

/** Keys of texts that need no values. */
export type PlainMessageKey = {
  [Key in keyof Messages]: [Messages[Key]] extends [never] ? Key : never;
}[keyof Messages];

/** What an error code means to the user. */
export type FailureTexts = Partial<Record<string, PlainMessageKey>>;

const textsByStatus: FailureTexts = {
  401: 'errors.sessionEnded',
  403: 'errors.noPermission',
  404: 'errors.notFound',
  413: 'errors.tooLarge',
  426: 'update.title',
  429: 'errors.tooManyRequests'
};

/** Where all depends on a mail, and nobody has got it. */
export const mailFailures = {
  EMAIL_REFUSED: 'errors.emailRefused',
  EMAIL_BUSY: 'errors.emailBusy'
} satisfies FailureTexts;

/** Somebody else has changed the record. All other conflicts have reasons of their own. */
const isChangedMeanwhile = ({ status, data }: AxiosResponse<{ error?: unknown } | undefined>) => {
  const code = memberCode(data) ?? (data?.error ? 'OTHER' : 'VERSION_CONFLICT');
  return status === 409 && (code === 'VERSION_CONFLICT' || code === 'REVISION_CONFLICT');
};

/** Tells the user what failed; a cancelled request is no failure. */
export function reportFailure(error: unknown, texts?: FailureTexts) {
  if (isCancelled(error)) return;
  const answer = isAxiosError(error) ? error.response : undefined;
  if (!isAxiosError(error)) console.error(error);

  const text = failureText(error, texts);
  return reportError({
    text,
    // The service's own words help where we have none.
    details: answer && text === translate('errors.generic') ? errorDetailText(error) : undefined,
    statusCode: answer?.status,
    requestId: answer && answer.status >= 500 ? headerOf(answer, 'x-request-id') : undefined
  });
}

/**
 * Says what wasn't done, and below it why: in our words where we have some, else in the service's.
 * Where an answer got lost nobody knows whether it was done, and it says so instead.
 */
export function reportFailedDeed(text: PlainMessageKey, error: unknown, texts?: FailureTexts) {
  if (isCancelled(error)) return;
  const reason = failureText(error, texts);
  return reportError({
    text: isSafelyRepeated(error) ? 'errors.resultUnknown' : text,
    deed: text,
    statusCode: statusOf(error),
    details: reason === translate('errors.generic') ? errorDetailText(error) : reason
  });
}

/** The words of a failure for places that show it themselves, such as a form. */
export function failureText(error: unknown, texts: FailureTexts = {}): string {
  const ofConflict = conflictText(error);
  if (ofConflict) return ofConflict;
  const ofCode = texts[codeOf(error)];
  if (ofCode) return translate(ofCode);
  if (!isAxiosError(error)) return translate(isLostCode(error) ? 'errors.noConnection' : 'errors.generic');
  if (isSafelyRepeated(error)) return translate('errors.repeatIsSafe');
  if (codeOf(error) === 'OPERATION_CONFLICT') return translate('errors.doneBeforeChanges');
  if (!error.response) return translate('errors.noConnection');
  const { status } = error.response;
  if (isChangedMeanwhile(error.response)) return translate('errors.changedMeanwhile');
  return translate(textsByStatus[status] ?? (status >= 500 ? 'errors.serverFailed' : 'errors.generic'));
}

/** The same, but with the service's own words where we have none. */
export function failureReason(error: unknown, texts?: FailureTexts) {
  const text = failureText(error, texts);
  return isAxiosError(error) && text === translate('errors.generic') ? errorDetailText(error) : text;
}

export function isCancelled(error: unknown) {
  return codeOf(error) === 'ERR_CANCELED' || (error instanceof Error && error.name === 'AbortError');
}

/** The field of the form that the service refused, where it names one. */
export function refusedField(error: unknown) {
  const answer = isAxiosError<{ field?: unknown } | undefined>(error) ? error.response?.data : undefined;
  return typeof answer?.field === 'string' ? answer.field : undefined;
}

/** A part of the page that couldn't be fetched, in the words of the browsers. */
const isLostCode = (error: unknown) =>
  error instanceof TypeError && /dynamically imported module|importing a module script/i.test(error.message);

/** With which the service has refused; none where no answer came. */
export const statusOf = (error: unknown) => (isAxiosError(error) ? error.response?.status : undefined);

/** The service's code, else the one that the failure itself carries. */
export function codeOf(error: unknown) {
  const answer: unknown = isAxiosError(error) ? error.response?.data : undefined;
  return String(memberCode(answer) ?? memberCode(error) ?? '');
}

function memberCode(value: unknown) {
  return typeof value === 'object' && value !== null && 'code' in value ? value.code : undefined;
}
