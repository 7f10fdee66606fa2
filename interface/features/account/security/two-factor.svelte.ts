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
  /** Just made and shown once; the service itself can't read them again. */
  recoveryCodes = $state.raw<string[]>([]);
  readonly #requests = createRequestScope();

  readonly methods = $derived(this.state?.methods ?? []);

  isActive(type: MethodType) {
    return this.methods.some(({ method_type }) => method_type === type);
  }

  load = async (signal?: AbortSignal) => {
    const { isCurrent } = this.#requests.begin();
    const state = await apiClient.call(getTwoFactorState, { signal });
    // An older answer would show a method as active that has just been disabled.
    if (isCurrent()) this.state = state;
  };

  sendCodeTo = (email: string) => apiClient.call(prepareEmailMethod, { body: { email } });

  startAuthenticator = () => apiClient.call(prepareAuthenticator);

  /** The right code makes the method active; the first method brings recovery codes along. */
  async enable(methodType: MethodType, code: string) {
    const answer = await apiClient.call(enableMethod, { params: { methodType }, body: { code } });
    this.#showCodes(answer.recovery_codes);
    await this.load();
  }

  async disable(methodType: MethodType) {
    await apiClient.call(disableMethod, { params: { methodType } });
  }

  async renewRecoveryCodes() {
    const answer = await apiClient.call(renewRecoveryCodes);
    this.#showCodes(answer.recovery_codes);
  }

  #showCodes(codes: string[]) {
    this.recoveryCodes = codes;
    this.dialog = codes.length > 0 ? 'recovery-codes' : undefined;
  }
}
