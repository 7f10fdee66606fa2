import { buildErrorDiagnostics } from '#core/diagnostics.ts';
import { codeOf, isCancelled } from '#core/failures.ts';
import { isSafelyRepeated } from '#core/operation.ts';
import { reportClientError } from '#core/telemetry.ts';
import { reportError } from '#core/toasts.svelte.ts';

/** What support needs to know, and what the user should do: never write an invoice twice that exists. */
export function invoiceCreationError(error: unknown, { invoiceCreated = false, refusal = '' } = {}) {
  const diagnostics = buildErrorDiagnostics(error, { invoiceCreated });
  const retry = isSafelyRepeated(error) ? 'errors.repeatIsSafe' : 'errors.invoiceCreateRetry';
  return {
    ...diagnostics,
    message: refusal || diagnostics.message,
    recovery: invoiceCreated ? 'errors.invoiceCreatedDoNotRetry' : retry
  };
}

/**
 * For the forms: a failure before or after the service has created the invoice. `component` names the form,
 * `refusal` says in the user's language what the service has against the invoice.
 */
export function reportCreateFailure(
  error: unknown,
  created: { invoiceCreated: boolean; component: string; refusal?: string }
) {
  if (isCancelled(error)) return;
  // A colleague was faster: the invoice exists.
  if (codeOf(error) === 'INVOICE_ISSUED') return reportError('invoices.form.failures.issued');
  const diagnostics = invoiceCreationError(error, created);
  console.error('[invoice-creation]', diagnostics, error);
  if (diagnostics.source === 'javascript') {
    reportClientError(error, { source: 'invoice_creation', component: created.component });
  }
  const notCreated = isSafelyRepeated(error) ? 'errors.resultUnknown' : 'errors.createInvoice';
  return reportError({
    text: created.invoiceCreated ? 'errors.invoiceCreatedClientError' : notCreated,
    statusCode: diagnostics.statusCode,
    requestId: diagnostics.requestId,
    diagnostics
  });
}
