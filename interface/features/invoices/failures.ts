import type { FailureTexts } from '#core/failures.ts';

export const creationFailures = {
  ADVANCE_USED_UP: 'invoices.form.failures.advanceUsedUp',
  ADVANCE_OF_ANOTHER_BUYER: 'invoices.form.failures.advanceOfAnotherBuyer',
  ADVANCE_ABOVE_TOTAL: 'invoices.form.failures.advanceAboveTotal',
  ADVANCE_INACTIVE: 'invoices.form.failures.advanceInactive',
  ADVANCE_OF_SEVERAL_RATES: 'invoices.form.failures.advanceOfSeveralRates',
  AMOUNT_TOO_HIGH: 'invoices.form.failures.amountTooHigh',
  EXCHANGE_UNAVAILABLE: 'invoices.form.failures.exchangeUnavailable',
  FORBIDDEN: 'errors.noPermission',
  INVOICE_ISSUED: 'invoices.form.failures.issued',
  VERSION_CONFLICT: 'errors.recordChangedMeanwhile'
} satisfies FailureTexts;
