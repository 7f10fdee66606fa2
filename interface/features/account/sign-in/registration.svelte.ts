import { findPasswordFault, isEmail, isUsername, nameSlug } from '#domain/accounts.ts';
import { register } from '#contract/user.ts';
import { failureText, type PlainMessageKey } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { buildAttributionPayload } from '#core/telemetry/attribution.ts';
import { refusalOf } from './login-error.ts';

type Field = 'first_name' | 'last_name' | 'email' | 'username' | 'password' | 'terms_accepted';

/** What somebody has typed to get an account, and what is wrong with it. */
export class Registration {
  first_name = $state('');
  last_name = $state('');
  email = $state('');
  password = $state('');
  terms_accepted = $state(false);
  submitting = $state(false);
  error = $state<string>();
  #ownUsername = $state<string>();
  #takenUsername = $state<string>();
  #tried = $state(false);

  /** Follows the person's name until the user writes one of his own. */
  get username() {
    return this.#ownUsername ?? nameSlug(`${this.first_name} ${this.last_name}`);
  }
  set username(typed) {
    this.#ownUsername = typed;
  }

  readonly #faults = $derived(this.#findFaults());

  /** Nothing is wrong before the first try. */
  faultOf(field: Field) {
    const fault = this.#tried ? this.#faults[field] : undefined;
    return fault && translate(fault);
  }

  /** Answers the new session, or nothing where something has to be mended first. */
  async submit() {
    this.#tried = true;
    this.error = undefined;
    if (this.submitting || Object.keys(this.#faults).length > 0) return;
    this.submitting = true;
    const { username, password } = this;
    const body = {
      first_name: this.first_name.trim(),
      last_name: this.last_name.trim(),
      email: this.email.trim(),
      username,
      password,
      terms_accepted: true as const,
      attribution: buildAttributionPayload(location.href, document.cookie)
    };
    try {
      return await apiClient.call(register, { body });
    } catch (failure) {
      if (refusalOf(failure).answer?.code === 'USERNAME_TAKEN') this.#takenUsername = username;
      else this.error = failureText(failure);
    } finally {
      this.submitting = false;
    }
  }

  #findFaults() {
    const faults: Partial<Record<Field, PlainMessageKey>> = {};
    if (!this.first_name.trim()) faults.first_name = 'auth.register.errors.firstName';
    if (!this.last_name.trim()) faults.last_name = 'auth.register.errors.lastName';
    if (!isEmail(this.email.trim())) faults.email = 'auth.register.errors.email';
    if (!isUsername(this.username)) faults.username = 'auth.register.errors.username';
    else if (this.username === this.#takenUsername) faults.username = 'auth.register.errors.usernameTaken';
    const passwordFault = findPasswordFault(this.password);
    if (passwordFault) faults.password = `setPassword.errors.${passwordFault}`;
    if (!this.terms_accepted) faults.terms_accepted = 'auth.register.errors.terms';
    return faults;
  }
}
