import { mailFailures, type FailureTexts } from '#core/failures.ts';

export const securityFailures = {
  ...mailFailures,
  CODE_INVALID: 'twoFactor.errors.codeInvalid',
  CODE_SENT_RECENTLY: 'twoFactor.errors.codeSentRecently',
  ENROLMENT_EXPIRED: 'twoFactor.errors.enrolmentExpired',
  OWNER_NOT_SHOWN: 'twoFactor.errors.ownerWrong',
  TOO_MANY_CODES: 'twoFactor.errors.tooManyCodes'
} satisfies FailureTexts;
