import { isAxiosError } from 'axios';
import type { PlainMessageKey } from '#core/failures.ts';

type Refused = { code?: string; error?: string };

/** What a failed sign-in means to the user. Codes say more than the status, so they come first. */
export function mapLoginError(answer: Refused | undefined, status: number | undefined): PlainMessageKey {
  if (answer?.code === 'LOGIN_USERNAME_REQUIRED') return 'auth.emailLoginAmbiguous';
  if (answer?.code === 'ACCOUNT_DISABLED') return 'auth.loginAccountDisabled';
  if (status === 429) return 'auth.loginTooManyAttempts';
  if (status === 401 || status === 403 || /invalid credentials/i.test(answer?.error ?? '')) {
    return 'auth.loginInvalidCredentials';
  }
  return status !== undefined && status >= 500 ? 'auth.loginServerError' : 'errors.loginFailed';
}

/** The service's answer behind a failed call, where it gave one. */
export function refusalOf(error: unknown) {
  const response = isAxiosError(error) ? error.response : undefined;
  return { status: response?.status, answer: response?.data as Refused | undefined };
}
