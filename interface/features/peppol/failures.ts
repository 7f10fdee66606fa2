/*
 * Turns failures and provider errors into words for the user. A known code decides the text first;
 * the HTTP status counts only where a response came and the error isn't one to repeat safely, and
 * the shared failure texts cover the rest. A document's processing is explained from its status
 * first and its code second. Provider errors of different shapes are flattened into lines, and a
 * string that holds JSON is parsed and goes round again.
 */
import { isAxiosError } from 'axios';
import { canRefresh, type PeppolDocumentStatus } from '#domain/peppol.ts';
import { codeOf, failureText, type FailureTexts } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';
import { isSafelyRepeated } from '#core/operation.ts';

const texts = {
  INVALID_INPUT: 'peppol.errors.invalidInput',
  PEPPOL_RECIPIENT_UNSUPPORTED: 'peppol.errors.recipientUnsupported',
  NOT_FOUND: 'peppol.errors.notFound',
  ACTION_NOT_AVAILABLE: 'peppol.errors.actionUnavailable',
  PEPPOL_NOT_CONFIGURED: 'peppol.errors.notConfigured',
  PEPPOL_PROVIDER_UNAVAILABLE: 'peppol.errors.providerUnavailable',
  PEPPOL_PARTICIPANT_TAKEN: 'peppol.errors.participantTaken'
} satisfies FailureTexts;

/** What a failure means to the user. */
export function explainFailure(error: unknown) {
  // The code goes before the status: a 403 with PEPPOL_NOT_CONFIGURED is told as notConfigured,
  // not as a missing permission.
  const known = Object.entries(texts).find(([code]) => code === codeOf(error));
  if (known) return translate(known[1]);
  // Nobody may say that an invoice wasn't sent where that isn't known.
  const isCertain = isAxiosError(error) && error.response && !isSafelyRepeated(error);
  if (!isCertain || codeOf(error) === 'OPERATION_CONFLICT') return failureText(error);
  const status = error.response?.status;
  return translate(
    status === 401 || status === 403 ? 'peppol.errors.permissionDenied' : 'peppol.errors.generic'
  );
}

/** Why a document stands still. */
const processingTexts = {
  PEPPOL_PROVIDER_UNAVAILABLE: 'peppol.processing.givenUp',
  PEPPOL_NOT_CONFIGURED: 'peppol.errors.notConfigured',
  PEPPOL_RECIPIENT_UNSUPPORTED: 'peppol.processing.recipientUnsupported',
  PEPPOL_DOCUMENT_REFUSED: 'peppol.processing.documentRefused',
  DOCUMENT_UNREADABLE: 'peppol.processing.documentUnreadable',
  WRITTEN_BY_CUSTOMER: 'peppol.processing.writtenByCustomer',
  REMOVED_FROM_REVIEW: 'peppol.processing.removedFromReview'
} satisfies FailureTexts;

export function explainProcessing(code: string, status: PeppolDocumentStatus) {
  // While it is on its way, the service goes on by itself.
  if (canRefresh(status)) return translate('peppol.processing.providerUnavailable');
  // A code without a text of its own is handed to the general text as a value.
  const known = Object.entries(processingTexts).find(([other]) => other === code);
  return known ? translate(known[1]) : translate('peppol.processing.other', { values: { code } });
}

/** What a provider finds wrong, line by line: each of them answers in a form of its own. */
export function listErrors(errors: unknown): string[] {
  if (errors === null || errors === undefined) return [];
  if (typeof errors === 'string') return listWritten(errors);
  if (Array.isArray(errors)) return errors.map(errorLine);
  if (typeof errors === 'object')
    return Object.entries(errors).map(([key, value]) => `${key}: ${textOf(value)}`);
  return [textOf(errors)];
}

function listWritten(text: string) {
  try {
    // What was parsed may have any shape, so it starts over: '{"message":"no"}' gives "message:
    // no".
    return listErrors(JSON.parse(text));
  } catch {
    return [text];
  }
}

function errorLine(line: unknown) {
  // Object() makes an empty object of null and undefined, which couldn't be destructured
  // otherwise.
  const { message, error } = Object(line) as { message?: unknown; error?: unknown };
  // An empty message gives way to error; an entry with neither, such as { rule: 4 }, is written
  // whole as {"rule":4}.
  return textOf(message || error || line);
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : JSON.stringify(value));
