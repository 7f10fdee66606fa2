import { reportFailedDeed, type FailureTexts, type PlainMessageKey } from '#core/failures.ts';

const calendarFailures = {
  VERSION_CONFLICT: 'errors.recordChangedMeanwhile',
  END_BEFORE_START: 'calendar.endBeforeStart'
} satisfies FailureTexts;

export const googleFailures = {
  GOOGLE_CALENDAR_NOT_CONFIGURED: 'googleIntegrations.calendar.notConfigured',
  GOOGLE_CALENDAR_UNREACHABLE: 'googleIntegrations.calendar.unreachable',
  GOOGLE_ACCOUNT_REFUSED: 'googleIntegrations.calendar.accountRefused',
  CALENDAR_LINKED: 'googleIntegrations.calendar.alreadyLinked'
} satisfies FailureTexts;

export const reportCalendarFailure = (text: PlainMessageKey, error: unknown) =>
  reportFailedDeed(text, error, calendarFailures);
