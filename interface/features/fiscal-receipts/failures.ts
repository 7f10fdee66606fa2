import type { FailureTexts } from '#core/failures.ts';

export const receiptFailures = {
  RECEIPT_UNREADABLE: 'fiscal.errors.unreadable',
  FILE_ENCRYPTED: 'fiscal.errors.encrypted',
  FILE_TOO_LARGE: 'fiscal.errors.tooLarge',
  NOT_FISCAL: 'fiscal.errors.notFiscal'
} satisfies FailureTexts;
