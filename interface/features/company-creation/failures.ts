import { isAxiosError } from 'axios';
import type { PlainMessageKey } from '#core/failures.ts';

export type CreationText = Extract<PlainMessageKey, `createCompany.errors.${string}`>;

const texts: Record<string, CreationText> = {
  COMPANY_NAME_REQUIRED: 'createCompany.errors.nameRequired',
  REGISTRATION_NUMBER_REQUIRED: 'createCompany.errors.mbRequired',
  PHONE_REQUIRED: 'createCompany.errors.phoneRequired',
  COMPANY_IDENTIFIER_CONFLICT: 'createCompany.errors.companyExists',
  INVALID_COMPANY_COUNTRY: 'createCompany.errors.invalidCountry'
};

export const wrongTaxIdentifier = (country: string): CreationText =>
  country === 'RS' ? 'createCompany.errors.pibFormat' : 'createCompany.errors.foreignTaxIdFormat';

export function creationFailure(code: string | undefined, country: string): CreationText {
  if (code === 'INVALID_TAX_IDENTIFIER') return wrongTaxIdentifier(country);
  return texts[code ?? ''] ?? 'createCompany.errors.unknown';
}

/** The stable code of a refusal, where the service gave one. */
export function refusalCode(error: unknown) {
  const answer: unknown = isAxiosError(error) ? error.response?.data : undefined;
  return typeof answer === 'object' && answer && 'code' in answer ? String(answer.code) : undefined;
}
