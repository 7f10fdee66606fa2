import { signInWithApple, signInWithGoogle, signInWithMicrosoft, type SignInAnswer } from '#contract/user.ts';
import type { IconName } from '#components/icons.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { refusalOf } from '../sign-in/login-error.ts';
import { requestAppleAuthorization } from './apple.ts';
import { requestGoogleCredential } from './google.ts';
import { requestMicrosoftToken } from './microsoft.ts';

export type Provider = {
  name: string;
  icon: IconName;
  failed: PlainMessageKey;
  /** Its own failures are already written for the user. */
  explainsItself?: true;
  signIn: () => Promise<SignInAnswer>;
};

export const providers: Provider[] = [
  {
    name: 'Google',
    icon: 'mdi:google',
    failed: 'auth.oauth.errors.googleFailed',
    signIn: async () =>
      apiClient.call(signInWithGoogle, { body: { id_token: await requestGoogleCredential() } })
  },
  {
    name: 'Apple',
    icon: 'mdi:apple',
    failed: 'auth.oauth.errors.appleFailed',
    signIn: async () => apiClient.call(signInWithApple, { body: await requestAppleAuthorization() })
  },
  {
    name: 'Microsoft',
    icon: 'mdi:microsoft',
    failed: 'auth.oauth.errors.microsoftFailed',
    explainsItself: true,
    signIn: async () => apiClient.call(signInWithMicrosoft, { body: await requestMicrosoftToken() })
  }
];

/** What a failed attempt says to the user; nothing when he has ended it himself. */
export function providerFailureText(failure: unknown, { failed, explainsItself }: Provider) {
  const message = failure instanceof Error ? failure.message : '';
  if (message.endsWith('_CANCELLED')) return undefined;
  const { status, answer } = refusalOf(failure);
  if (status === 403 && answer?.code === 'ACCOUNT_DISABLED') {
    return answer.error ?? translate('errors.loginFailed');
  }
  if (status === 401) return translate(failed);
  if (answer?.error) return answer.error;
  if (message.startsWith('Failed to load')) return translate('auth.oauth.errors.sdkLoadFailed');
  return explainsItself && status === undefined && message ? message : translate(failed);
}
