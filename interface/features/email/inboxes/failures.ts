/*
 * Maps failure codes of inbox requests to message keys, which the inbox form uses for its
 * failures.
 */
import type { FailureTexts } from '#core/failures.ts';

/**
 * LABEL_REQUIRED is raised in the interface itself, when a Gmail scope is saved with no label
 * chosen. The check by satisfies keeps the exact keys in the type.
 */
export const inboxFailures = {
  INBOX_EXISTS: 'emailInboxes.failures.exists',
  LABEL_REQUIRED: 'emailInboxes.scopeNone',
  MAIL_CERTIFICATE_INVALID: 'emailInboxes.failures.certificate',
  MAIL_ENCRYPTION_MISSING: 'emailInboxes.failures.unencrypted',
  MAIL_PASSWORD_REQUIRED: 'emailInboxes.failures.passwordAgain',
  MAIL_PROVIDER_NOT_CONFIGURED: 'emailInboxes.failures.notConfigured',
  MAIL_PROVIDER_UNREACHABLE: 'emailInboxes.failures.providerSilent',
  MAIL_SECURITY_REQUIRED: 'emailInboxes.failures.unprotected',
  MAIL_SERVER_INSIDE: 'emailInboxes.failures.inside',
  MAIL_SERVER_UNREACHABLE: 'emailInboxes.failures.unreachable',
  MAIL_SIGN_IN_REFUSED: 'emailInboxes.failures.refused',
  VERSION_CONFLICT: 'errors.changedMeanwhile',
  WRONG_MAIL_ACCOUNT: 'emailInboxes.failures.wrongAccount'
} satisfies FailureTexts;
