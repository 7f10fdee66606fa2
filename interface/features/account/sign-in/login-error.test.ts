import { expect, test } from 'vitest';
import { mapLoginError } from './login-error.ts';

test.each([
  [{ code: 'LOGIN_USERNAME_REQUIRED' }, 401, 'auth.emailLoginAmbiguous'],
  [{ code: 'ACCOUNT_DISABLED' }, 403, 'auth.loginAccountDisabled'],
  [{ error: 'Invalid credentials' }, 429, 'auth.loginTooManyAttempts'],
  [undefined, 403, 'auth.loginInvalidCredentials'],
  [{ error: 'INVALID CREDENTIALS given' }, 400, 'auth.loginInvalidCredentials'],
  [undefined, 502, 'auth.loginServerError'],
  [undefined, undefined, 'errors.loginFailed']
])('%j with status %s means %s', (answer, status, key) => {
  expect(mapLoginError(answer, status)).toBe(key);
});
