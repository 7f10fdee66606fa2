import { isAxiosError } from 'axios';
import { checkPasswordLink, setPassword, type ResetAccount } from '#contract/user-security.ts';
import { failureText, type FailureTexts } from '#core/failures.ts';
import { publicApiClient } from '#core/http.ts';
import { refusalOf } from '../sign-in/login-error.ts';

const failures = {
  PASSWORD_LINK_INVALID: 'resetPassword.invalid',
  ACCOUNT_NOT_IN_LINK: 'resetPassword.invalid',
  PASSWORD_TOO_SHORT: 'setPassword.errors.tooShort',
  PASSWORD_TOO_LONG: 'setPassword.errors.tooLong'
} satisfies FailureTexts;

/** A mailed link that lets its reader choose a new password, and how far he has come with it. */
export class PasswordLink {
  state = $state<'missing' | 'checking' | 'invalid' | 'loadFailed' | 'valid' | 'saved' | 'uncertain'>(
    'checking'
  );
  accounts = $state.raw<ResetAccount[]>([]);
  userId = $state('');
  saving = $state(false);
  #triedToSave = $state(false);
  readonly accountMissing = $derived(this.#triedToSave && !this.userId);
  error = $state<string>();
  readonly username = $derived(this.accounts.find(({ user_id }) => user_id === this.userId)?.username ?? '');
  readonly #token: string;

  constructor(token: string | null) {
    this.#token = token ?? '';
    void this.check();
  }

  async check() {
    this.state = this.#token ? 'checking' : 'missing';
    if (!this.#token) return;
    try {
      const { accounts } = await publicApiClient.call(checkPasswordLink, { params: { token: this.#token } });
      this.accounts = accounts;
      // Where colleagues share an address, a password must not change by a click too many.
      this.userId = accounts.length === 1 ? accounts[0]!.user_id : '';
      this.state = accounts.length > 0 ? 'valid' : 'invalid';
    } catch (failure) {
      this.state = refusalOf(failure).status === 404 ? 'invalid' : 'loadFailed';
    }
  }

  async save(password: string) {
    this.#triedToSave = true;
    if (this.saving || !this.userId) return;
    this.saving = true;
    this.error = undefined;
    try {
      await publicApiClient.call(setPassword, {
        params: { token: this.#token },
        body: { user_id: this.userId, password }
      });
      this.state = 'saved';
    } catch (failure) {
      // Without an answer nobody knows whether the password has changed; only signing in can tell.
      if (isAxiosError(failure) && !failure.response) this.state = 'uncertain';
      else this.error = failureText(failure, failures);
    } finally {
      this.saving = false;
    }
  }
}
