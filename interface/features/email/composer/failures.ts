/*
 * Gives the translation key for each failure code that the composer explains itself; a letter adds
 * NOT_FOUND to these when saving fails.
 */
import type { FailureTexts } from '#core/failures.ts';

export const composerFailures = {
  ATTACHMENT_LIMIT: 'email.composer.tooLarge',
  ATTACHMENT_MISSING: 'email.composer.driveFileMissing',
  DRAFT_CHANGED: 'email.composer.draftConflict',
  DRAFT_LOCKED: 'email.composer.sentElsewhere',
  MAIL_SERVER_UNREACHABLE: 'email.serverSilent',
  MAIL_SIGN_IN_REFUSED: 'emailInboxes.failures.refused',
  NO_RECIPIENT: 'recipients.missing'
} satisfies FailureTexts;
