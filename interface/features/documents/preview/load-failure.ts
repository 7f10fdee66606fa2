/*
 * Turns a failed request for a document into a message, a one-line detail and a block of
 * diagnostics. `requestOf` draws the request and its answer out of an error, in the shape that
 * `describeLoadFailure` takes as its second argument. Whether there is a status then decides if
 * the texts tell of the server's answer or of the client's own error.
 */
import { isAxiosError } from 'axios';
import { failureText } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';

export type LoadFailure = { message: string; detail: string; diagnostics: string };

type FailedRequest = {
  method?: string;
  path: string;
  status?: number;
  statusText?: string;
  /** What it means to the user. */
  backendMessage?: string;
  rawBody?: string;
};

const longestBody = 4000;

/** What went wrong, for the user and for support, who reads Serbian. */
export function describeLoadFailure(
  error: unknown,
  { method = 'GET', path, status, statusText, backendMessage, rawBody }: FailedRequest
): LoadFailure {
  const { code, message } = (error ?? {}) as { code?: string; message?: string };
  const hasAnswer = Boolean(status);
  const statusLine = hasAnswer
    ? [status, statusText].filter(Boolean).join(' ')
    : '(nema odgovora sa servera)';
  const body = rawBody?.trim();
  // Parts without a value are falsy here and dropped before joining, so a missing code or body
  // leaves no empty line.
  const lines = [
    `Vreme:   ${new Date().toISOString()}`,
    `Zahtev:  ${method.toUpperCase()} ${path}`,
    `Status:  ${statusLine}`,
    code && `Kod:     ${code}`,
    body && `\nOdgovor servera:\n${body.slice(0, longestBody)}`,
    !hasAnswer &&
      `\nGreška (klijent):\n${error instanceof Error ? (error.stack ?? String(error)) : message || 'n/a'}`
  ];
  // Status 404 with "Not Found" and path "/a" gives the detail "HTTP 404 Not Found (/a)". Without
  // a status, the error's code and message take that place.
  return {
    message:
      backendMessage?.trim() ||
      (hasAnswer ? 'Greška pri učitavanju dokumenta.' : 'Nije moguće povezati se sa serverom.'),
    detail: hasAnswer
      ? `HTTP ${statusLine} (${path})`
      : `${code ? `${code}: ` : ''}${message || 'nepoznata greška'} (${path})`,
    diagnostics: lines.filter(Boolean).join('\n')
  };
}

/** The request that an error of the client tells of. The service's own words are English and left to support. */
export function requestOf(error: unknown): FailedRequest {
  const text = failureText(error);
  // The general text is recognised by comparing translations, so both calls must use the same
  // language.
  const backendMessage = text === translate('errors.generic') ? translate('errors.loadingDocument') : text;
  if (!isAxiosError<unknown>(error)) return { path: '', backendMessage };
  const { config, response } = error;
  const answer = response?.data;
  return {
    method: config?.method,
    path: config?.url ?? '',
    status: response?.status,
    statusText: response?.statusText,
    backendMessage,
    rawBody: answer ? JSON.stringify(answer) : undefined
  };
}
