import {
  disableMethod,
  enableMethod,
  getTwoFactorState,
  prepareAuthenticator,
  prepareEmailMethod,
  renewRecoveryCodes,
  type TwoFactorState
} from '#contract/user-security.ts';
import type { TwoFactorMethod } from '#contract/user.ts';
import { apiClient } from '#core/http.ts';
import { createRequestScope } from '#core/request-scope.ts';

export type MethodType = TwoFactorMethod['method_type'];

/** The second factor of the signed-in user: what is active, and the way to more. */
export class TwoFactor {
  state = $state.raw<TwoFactorState>();
  /** Which dialog is open. */
  dialog = $state<MethodType | 'recovery-codes'>();
  /** What waits until the user has shown that the account is his. */
  deed = $state<MethodType | 'renew-codes'>();
  /** Just made and shown once; the service itself can't read them again. */
  recoveryCodes = $state.raw<string[]>([]);
  readonly #requests = createRequestScope();

  readonly methods = $derived(this.state?.methods ?? []);
  /** Whoever signs in through others only, and has no second factor yet, has nothing to show. */
  readonly asksOwner = $derived(
    this.state !== undefined && (this.state.has_password || this.methods.length > 0)
  );

  isActive(type: MethodType) {
    return this.methods.some(({ method_type }) => method_type === type);
  }

  load = async (signal?: AbortSignal) => {
    const { isCurrent } = this.#requests.begin();
    const state = await apiClient.call(getTwoFactorState, { signal });
    // An older answer would show a method as active that has just been disabled.
    if (isCurrent()) this.state = state;
  };

  sendCodeTo = (email: string, passwordOrCode: string) =>
    apiClient.call(prepareEmailMethod, { body: { email, password_or_code: passwordOrCode } });

  startAuthenticator = (passwordOrCode: string) =>
    apiClient.call(prepareAuthenticator, { body: { password_or_code: passwordOrCode } });

  /** The right code makes the method active; the first method brings recovery codes along. */
  async enable(methodType: MethodType, code: string) {
    const answer = await apiClient.call(enableMethod, { params: { methodType }, body: { code } });
    this.#showCodes(answer.recovery_codes);
    await this.load();
  }

  async disable(methodType: MethodType, passwordOrCode: string) {
    await apiClient.call(disableMethod, {
      params: { methodType },
      body: { password_or_code: passwordOrCode }
    });
  }

  async renewRecoveryCodes(passwordOrCode: string) {
    const answer = await apiClient.call(renewRecoveryCodes, { body: { password_or_code: passwordOrCode } });
    this.#showCodes(answer.recovery_codes);
  }

  #showCodes(codes: string[]) {
    this.recoveryCodes = codes;
    this.dialog = codes.length > 0 ? 'recovery-codes' : undefined;
  }
}
