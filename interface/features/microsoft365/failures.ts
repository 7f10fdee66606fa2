import type { FailureTexts } from '#core/failures.ts';

export const microsoftFailures = {
  TENANT_INVALID: 'microsoft365.tenantWrong',
  LAST_ADMINISTRATOR: 'microsoft365.lastAdministrator',
  TEAMS_ADDRESS_REQUIRED: 'microsoft365.addressRequired',
  TEAMS_ADDRESS_INVALID: 'microsoft365.addressWrong',
  TEAMS_ADDRESS_REFUSED: 'microsoft365.addressRefused',
  MICROSOFT_FILES_NOT_CONFIGURED: 'microsoft365.notConfigured',
  MICROSOFT_FILES_UNREACHABLE: 'microsoft365.unreachable',
  MICROSOFT_FILES_REFUSED: 'microsoft365.signedOut',
  MICROSOFT_PLACE_FORBIDDEN: 'microsoft365.placeForbidden',
  STORAGE_FULL: 'microsoft365.storageFull'
} satisfies FailureTexts;
