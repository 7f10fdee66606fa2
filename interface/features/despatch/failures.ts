import type { FailureTexts } from '#core/failures.ts';

export const despatchFailures = {
  DESPATCH_INCOMPLETE: 'despatch.failures.incomplete',
  DESPATCH_MOVED_ON: 'despatch.failures.movedOn',
  DESPATCH_SENT: 'despatch.failures.sent',
  DELIVERED_TOO_EARLY: 'despatch.failures.deliveredTooEarly',
  EXCHANGE_UNAVAILABLE: 'despatch.failures.exchangeUnavailable',
  NO_EXCHANGE: 'despatch.failures.noExchange',
  NUMBER_TAKEN: 'despatch.failures.numberTaken',
  NOT_RECEIVED_YET: 'despatch.notReceivedYet',
  RECEIPT_QUANTITY_INVALID: 'despatch.moreThanSent',
  VERSION_CONFLICT: 'errors.recordChangedMeanwhile'
} satisfies FailureTexts;
