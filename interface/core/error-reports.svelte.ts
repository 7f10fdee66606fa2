import axios, { isAxiosError } from 'axios';
import { clientErrorFingerprint, headerOf } from './diagnostics.ts';

declare module 'axios' {
  interface AxiosRequestConfig {
    /** A failure inside the service never offers to send a report about this request. */
    skipErrorReportPrompt?: boolean;
  }
}

/** A failure inside the service that the user may describe to support. */
export type ServerErrorReport = {
  id: string;
  /** Equal for equal failures, so that nobody is asked twice. */
  fingerprint: string;
  requestId: string;
  method: string;
  apiUrl: string;
  occurredAt: string;
};

class ErrorReports {
  /** Those still to be offered, the first one now. */
  queue = $state.raw<ServerErrorReport[]>([]);
  readonly #handled = new Set<string>();

  add(report: ServerErrorReport) {
    const isKnown = this.queue.some(({ fingerprint }) => fingerprint === report.fingerprint);
    if (!isKnown && !this.#handled.has(report.fingerprint)) this.queue = [...this.queue, report];
  }

  /** Sent or declined: the same failure isn't offered again until the page is loaded anew. */
  settle(report: ServerErrorReport) {
    this.#handled.add(report.fingerprint);
    this.queue = this.queue.filter((other) => other !== report);
  }
}

export const errorReports = new ErrorReports();

/** Offers a report where the service has announced one; only the service decides that it exists. */
export function queueServerErrorReport(error: unknown) {
  if (!isAxiosError(error) || error.response?.status !== 500 || error.config?.skipErrorReportPrompt) return;
  const id = headerOf(error.response, 'x-velmora-error-report');
  if (!id) return;

  const method = (error.config?.method ?? 'get').toUpperCase();
  const apiUrl = new URL(axios.getUri(error.config), location.href).href;
  const given = headerOf(error.response, 'x-velmora-error-fingerprint');
  errorReports.add({
    id,
    fingerprint: /^[0-9a-f]{64}$/i.test(given)
      ? given.toLowerCase()
      : clientErrorFingerprint(error, method, apiUrl),
    requestId: headerOf(error.response, 'x-request-id'),
    method,
    apiUrl,
    occurredAt: new Date().toISOString()
  });
}
