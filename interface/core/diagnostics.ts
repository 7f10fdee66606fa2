import { isAxiosError } from 'axios';

const sources = ['server', 'request', 'javascript'] as const;

/** What support needs to know of one failed operation. Every text is trimmed and cut. */
export type ErrorDiagnostics = {
  /** The service refused, the request got no answer, or the page's own code failed. */
  source: (typeof sources)[number];
  /** The operation took effect before the failure, so that repeating it would do it twice. */
  operationCompleted: boolean;
  invoiceCreated: boolean;
  statusCode: number | null;
  statusText: string;
  code: string;
  errorType: string;
  message: string;
  requestId: string;
  /** What the user should do now. */
  recovery: string;
};

/** Which document was there already when the failure came. */
type CreatedBefore = { invoiceCreated?: boolean; despatchCreated?: boolean };

/** Bounds what travels with a toast; a record that isn't one gives null, and the toast shows none. */
export function normalizeErrorDiagnostics(input: unknown): ErrorDiagnostics | null {
  if (!isRecord(input)) return null;
  const source = sources.find((known) => known === input.source);
  if (!source) return null;
  const invoiceCreated = Boolean(input.invoiceCreated);
  return {
    source,
    operationCompleted: Boolean(input.operationCompleted) || invoiceCreated || Boolean(input.despatchCreated),
    invoiceCreated,
    statusCode: readNumber(input.statusCode),
    statusText: cut(input.statusText, 160),
    code: cut(input.code, 160),
    errorType: cut(input.errorType, 160),
    message: cut(input.message, 4000),
    requestId: cut(input.requestId, 160),
    recovery: cut(input.recovery, 600)
  };
}

/** Describes a caught failure; the caller adds `recovery`. */
export function buildErrorDiagnostics(error: unknown, created: CreatedBefore = {}): ErrorDiagnostics {
  const { response, code } = isAxiosError(error) ? error : {};
  const answer = isRecord(response?.data) ? response.data : {};
  return normalizeErrorDiagnostics({
    ...created,
    source: response ? 'server' : isAxiosError(error) ? 'request' : 'javascript',
    statusCode: response?.status,
    statusText: response?.statusText,
    code: answer.code ?? code,
    errorType: error instanceof Error ? error.name : typeof error,
    message: errorDetailText(error),
    requestId: headerOf(response, 'x-request-id')
  })!;
}

/** The service's own words on a failure, else the failure's message. */
export function errorDetailText(error: unknown): string {
  const answer: unknown = isAxiosError(error) ? error.response?.data : undefined;
  if (isRecord(answer)) {
    const text = [answer.error, answer.detail].find((words) => typeof words === 'string' && words.trim());
    if (text) return String(text);
  }
  return error instanceof Error ? error.message : String(error ?? '');
}

/** Tells equal failures apart from others where the service gave them no fingerprint. */
export function clientErrorFingerprint(error: unknown, method: string, apiUrl: string): string {
  const body = textOf(isAxiosError(error) ? error.response?.data : undefined);
  const input = `${method}\0${apiUrl}\0${body}`;
  let fnv1a = 2166136261;
  let djb2 = 5381;
  for (let index = 0; index < input.length; index += 1) {
    const unit = input.charCodeAt(index);
    fnv1a = Math.imul(fnv1a ^ unit, 16777619);
    djb2 = Math.imul(djb2, 33) ^ unit;
  }
  return `client-${hex(fnv1a)}${hex(djb2)}`;
}

/** A header of an answer, whether its headers are a plain record or offer a look-up. */
export function headerOf(response: { headers?: unknown } | undefined, name: string): string {
  const headers = response?.headers as { get?: unknown; [name: string]: unknown } | undefined;
  const value = typeof headers?.get === 'function' ? headers.get(name) : headers?.[name];
  return typeof value === 'string' ? value.trim() : '';
}

function textOf(body: unknown): string {
  if (typeof body === 'string') return body;
  try {
    return JSON.stringify(body ?? null) ?? String(body);
  } catch {
    return String(body);
  }
}

function hex(hash: number) {
  return (hash >>> 0).toString(16).padStart(8, '0');
}

function cut(value: unknown, length: number) {
  return String(value ?? '')
    .trim()
    .slice(0, length);
}

function readNumber(value: unknown) {
  if (value === null || value === undefined || value === '') return null;
  const number = Number(value);
  return Number.isFinite(number) ? number : null;
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}
