/*
 * Gives the message key for each refusal of a rule or its recipients; `satisfies` checks the map
 * without widening its keys and values.
 */
import type { FailureTexts } from '#core/failures.ts';

export const ruleFailures = {
  RULE_FORBIDDEN: 'automations.failures.forbidden',
  RECIPIENT_REQUIRED: 'automations.faults.recipients',
  DIRECTION_REQUIRED: 'automations.faults.direction',
  TARGET_NOT_FOUND: 'automations.failures.target',
  FOLDER_NOT_OWN: 'automations.failures.folder',
  VERSION_CONFLICT: 'errors.recordChangedMeanwhile',
  CONTACT_EXISTS: 'automations.failures.contactExists'
} satisfies FailureTexts;
