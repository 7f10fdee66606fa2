/*
 * Turns whatever was thrown while adding somebody into a known code and, where the answer names
 * one, the field of the form it belongs to. A code from the contract counts first, then the
 * wording, then the status, and ADD_USER_FAILED is left when none of them fits. The texts for
 * changing and removing members stand here as well.
 */
import { isAxiosError } from 'axios';
import { addUserCodes } from '#contract/people.ts';
import type { FailureTexts } from '#core/failures.ts';

type AddUserCode = (typeof addUserCodes)[number] | 'ADD_USER_FAILED';
const fields = ['username', 'email', 'password', 'role'] as const;
export type AddUserFailure = { code: AddUserCode; field?: (typeof fields)[number] };

/** Services without codes say it in words only; the first that fits counts. */
const byWords: [RegExp, AddUserCode][] = [
  [/already has access|već ima pristup/i, 'ALREADY_MEMBER'],
  [/user already exists/i, 'USERNAME_TAKEN'],
  [/user doesn't exist/i, 'USER_NOT_FOUND']
];
const byStatus: Partial<Record<number, AddUserCode>> = { 401: 'SESSION_EXPIRED', 403: 'ROLE_FORBIDDEN' };

type Refusal = { code?: unknown; error?: unknown; field?: unknown };

/** Why a person wasn't added, and the field that says it. */
export function readAddUserFailure(error: unknown): AddUserFailure {
  const response = isAxiosError<Refusal | undefined>(error) ? error.response : undefined;
  // The body is unchecked, so its values count only once they are found in the known lists: a 403
  // with code "SOMETHING_NEW" and field "shoe" becomes ROLE_FORBIDDEN without a field.
  const { code, error: words, field } = response?.data ?? {};
  return {
    code:
      addUserCodes.find((known) => known === code) ??
      byWords.find(([pattern]) => pattern.test(String(words ?? '')))?.[1] ??
      byStatus[response?.status ?? 0] ??
      'ADD_USER_FAILED',
    field: fields.find((known) => known === field)
  };
}

export const memberFailures = {
  ROLE_FORBIDDEN: 'companyUsers.errors.ROLE_FORBIDDEN',
  OWN_ROLE: 'roles.cannotChangeOwnRole',
  OWN_MEMBERSHIP: 'access.cannotRemoveSelf',
  LAST_ADMINISTRATOR: 'access.keepOneAdmin',
  VERSION_CONFLICT: 'errors.changedMeanwhile'
} satisfies FailureTexts;
