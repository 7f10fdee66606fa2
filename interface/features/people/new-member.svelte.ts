/*
 * Holds the form by which a person is added and sends it to the service. Opening it resets the
 * form, the last refusal and the operation; saving checks the fields first and sends nothing while
 * there are faults. What the service refuses is kept with a copy of the form it was about and
 * shown beside the faults found here. After a success the form closes and the list of people is
 * loaded anew.
 */
import type { Body } from '#contract/endpoint.ts';
import { addCompanyUser } from '#contract/people.ts';
import { findNewMemberFaults, type NewMember } from '#domain/new-member.ts';
import { getPublicInviteBase } from '#core/config.ts';
import { codeOf, mailFailures, reportFailure, type PlainMessageKey } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { FormChanges } from '#core/leave-guard.ts';
import { isSafelyRepeated, Operation } from '#core/operation.ts';
import { whileSaving } from '#core/savings.svelte.ts';
import { reportError, reportSuccess } from '#core/toasts.svelte.ts';
import { readAddUserFailure } from './failures.ts';
import type { People } from './store.svelte.ts';

type Form = Required<NewMember> & { setPassword: boolean };
type Field = 'username' | 'email' | 'password' | 'password2' | 'role';

const empty: Form = {
  username: '',
  email: '',
  password: '',
  password2: '',
  existingUser: false,
  setPassword: false,
  roleId: ''
};

/** The form by which somebody comes into the company: by his account, a new one, or an invitation. */
export class MemberAdding {
  isOpen = $state(false);
  isSaving = $state(false);
  form = $state<Form>({ ...empty });
  /** What the service has refused; without a field it stands for the whole form. */
  #refusal = $state.raw<{ field?: Field; text: PlainMessageKey; of: string }>();
  /**
   * Set by the first save, so nobody is told of missing fields while still filling them in.
   */
  #tried = $state(false);

  readonly #people: People;
  readonly #changes = new FormChanges(() => this.form);
  #operation = new Operation<Omit<Body<typeof addCompanyUser>, 'operation_id'>>();

  /**
   * The form as it is checked and sent: a password typed before setPassword was switched off stays
   * in the form but counts as undefined here.
   */
  readonly #member: NewMember = $derived({
    ...this.form,
    ...(!this.form.setPassword && { password: undefined, password2: undefined })
  });
  /** By field, once the user has tried; a refusal goes with the first change. */
  readonly faults: Partial<Record<Field, PlainMessageKey>> = $derived.by(() => {
    if (!this.#tried) return {};
    const found = Object.entries(findNewMemberFaults(this.#member)).map(([field, code]) => [
      field,
      `companyUsers.errors.${code}`
    ]);
    const refused = this.#currentRefusal;
    return { ...(refused?.field && { [refused.field]: refused.text }), ...Object.fromEntries(found) };
  });
  /**
   * Comparing the whole form as text means that no field has to clear the refusal itself; typing
   * the old values again brings it back.
   */
  readonly #currentRefusal = $derived(
    this.#refusal?.of === JSON.stringify(this.form) ? this.#refusal : undefined
  );
  /** The first one; without a field it stands for the whole form. */
  readonly fault = $derived.by(() => {
    // A refusal without a field is not among the faults, so its text is taken here, under an empty
    // field name.
    const [field, text] = Object.entries(this.faults)[0] ?? ['', this.#currentRefusal?.text];
    return text && { field, text: translate(text) };
  });

  constructor(people: People) {
    this.#people = people;
  }

  open = () => {
    this.form = { ...empty };
    this.#tried = false;
    this.#refusal = undefined;
    // A new operation for each opening, but the same one for every try until then, so that a
    // repeated save goes out as the same deed and not as a second person.
    this.#operation = new Operation();
    // Comes after the reset, as the form it reads should be the empty one.
    this.#changes.start();
    this.isOpen = true;
  };

  isChanged = () => this.isOpen && this.#changes.exist();
  mayClose = () => !this.isSaving && this.#changes.mayBeLost();

  save = async () => {
    this.#tried = true;
    if (this.isSaving || Object.keys(findNewMemberFaults(this.#member)).length > 0) return;
    this.isSaving = true;
    const { username, email, password, existingUser, roleId } = this.#member;
    const body = {
      existing_user: existingUser,
      username: username.trim(),
      ...(!existingUser && { email: email.trim(), password }),
      role_id: roleId,
      page_origin: getPublicInviteBase()
    };
    try {
      const { invited, email_status: status } = await whileSaving(
        this.#operation.send(body, (sent, operation_id) =>
          apiClient.call(addCompanyUser, { body: { ...sent, operation_id } })
        )
      );
      if (status === 'unknown') reportError('access.invitedUnsure');
      else reportSuccess(invited ? 'access.invited' : 'access.added');
    } catch (error) {
      const { code, field } = readAddUserFailure(error);
      // An earlier try went through before the form was changed, so the user is told that instead
      // of a refusal.
      const wasAdded = codeOf(error) === 'OPERATION_CONFLICT';
      const text = isSafelyRepeated(error)
        ? 'errors.repeatIsSafe'
        : wasAdded
          ? 'errors.doneBeforeChanges'
          : (mailFailures[codeOf(error) as keyof typeof mailFailures] ??
            (`companyUsers.errors.${code}` as const));
      this.#refusal = { field, text, of: JSON.stringify(this.form) };
      return;
    } finally {
      // Runs after the return above as well: a refused form stays open and can be sent again.
      this.isSaving = false;
    }
    this.isOpen = false;
    // The person is added by now, so a failed reload is reported by itself and doesn't turn into a
    // refusal.
    await this.#people.changed().catch(reportFailure);
  };
}
