/*
 * Gives refusals about API keys and webhooks the messages that users read.
 */
import type { FailureTexts } from '#core/failures.ts';

export const apiFailures = {
  IP_INVALID: 'api.addressWrong',
  KEY_REVOKED: 'api.keyRevoked',
  WEBHOOK_ADDRESS_REFUSED: 'api.addressRefused',
  WEBHOOK_LIMIT: 'api.webhookLimit',
  WEBHOOK_OFF: 'api.webhookOff'
} satisfies FailureTexts;
