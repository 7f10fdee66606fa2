/*
 * Maps error codes to the message keys of their texts; `satisfies` checks the shape and keeps the
 * literal keys.
 */
import type { FailureTexts } from '#core/failures.ts';

export const emailFailures = {
  MAIL_FOLDER_MISSING: 'email.folderMissing',
  MAIL_SERVER_UNREACHABLE: 'email.serverSilent',
  MAIL_SIGN_IN_REFUSED: 'emailInboxes.failures.refused',
  MESSAGE_GONE: 'email.messageGone',
  MESSAGE_MOVING: 'email.stillMoving',
  NAME_TAKEN: 'email.labelNameTaken',
  NO_SUGGESTION: 'email.workflowDraftInvalid'
} satisfies FailureTexts;
