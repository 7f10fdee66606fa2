import type { FailureTexts } from '#core/failures.ts';

export const userFailures = {
  USERNAME_TAKEN: 'admin.usernameTaken',
  USERNAME_INVALID: 'companyUsers.errors.USERNAME_INVALID',
  EMAIL_INVALID: 'companyUsers.errors.EMAIL_INVALID',
  PASSWORD_TOO_SHORT: 'companyUsers.errors.PASSWORD_TOO_SHORT',
  PASSWORD_TOO_LONG: 'companyUsers.errors.PASSWORD_TOO_LONG',
  OWN_ACCOUNT: 'admin.ownAccount'
} satisfies FailureTexts;
