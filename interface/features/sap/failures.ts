import type { FailureTexts } from '#core/failures.ts';
import { translate } from '#core/language.svelte.ts';

export const sapFailures = {
  INVALID_INPUT: 'sapBusinessOne.errors.incomplete',
  SAP_PASSWORD_REQUIRED: 'sapBusinessOne.errors.passwordRequired',
  SAP_UNAVAILABLE: 'sapBusinessOne.errors.unavailable',
  SAP_DATABASE_UNKNOWN: 'sapBusinessOne.errors.databaseUnknown',
  SAP_LOGIN_REFUSED: 'sapBusinessOne.errors.loginRefused',
  SAP_BRIDGE_MISSING: 'sapBusinessOne.errors.bridgeMissing',
  SAP_NOT_CONNECTED: 'sapBusinessOne.errors.notConnected',
  SAP_NOT_ACTIVE: 'sapBusinessOne.activateBeforeSync',
  JOB_CANT_STOP: 'sapBusinessOne.errors.hasEnded'
} satisfies FailureTexts;

/** What a code means that the service has kept; nothing for one without words of its own. */
export function explainCode(code: string) {
  const text = Object.entries(sapFailures).find(([known]) => known === code)?.[1];
  return text && translate(text);
}
