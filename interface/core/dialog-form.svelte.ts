import {
  codeOf,
  failureReason,
  refusedField,
  reportFailure,
  type FailureTexts,
  type PlainMessageKey
} from './failures.ts';
import { translate } from './language.svelte.ts';
import { FormChanges } from './leave-guard.ts';
import { Operation } from './operation.ts';

type Fault<Field> = { field: Field; text: PlainMessageKey };
type Declaration<Form> = {
  /** The first thing that has to be mended before anything is sent. */
  findFault?: (form: Form) => Fault<keyof Form> | undefined;
  /** With this id the service does it once, however often it is asked. A record that is written answers itself. */
  send: (form: Form, operationId: string) => Promise<unknown>;
  failures?: FailureTexts;
  /** In place of `failures`, where a refusal has more to say. */
  explain?: (error: unknown) => string;
  /** Once it is done: says so, and loads again what has changed. */
  done: (form: Form) => unknown;
};

/** What a form has that writes a record; one that is new has no id yet. */
type RecordForm = { id: string; version?: number };

/**
 * A form in a dialog by which something is done. What the service refuses stands at its field. A form with an id and a
 * version writes a record, over nobody's head.
 */
export class DialogForm<Form extends object> {
  isOpen = $state(false);
  isSaving = $state(false);
  form = $state() as Form;
  /** Without a field it stands for the whole form. */
  fault = $state.raw<{ field: string; text: string }>();

  readonly #declaration: Declaration<Form>;
  readonly #changes = new FormChanges(() => this.form);
  #operation = new Operation<Form>();
  /** What the fields held when they were looked at last. */
  #refused?: Form;

  constructor(empty: Form, declaration: Declaration<Form>) {
    this.form = empty;
    this.#declaration = declaration;
  }

  open = (form: Form) => {
    this.form = { ...form };
    this.#refused = { ...this.form };
    this.fault = undefined;
    this.#operation = new Operation();
    this.#changes.start();
    this.isOpen = true;
  };

  /** Stands until the user has changed what was wrong. */
  faultOf = (field: keyof Form & string) =>
    this.fault?.field === field && Object.is(this.form[field], this.#refused?.[field])
      ? this.fault.text
      : undefined;
  isChanged = () => this.isOpen && this.#changes.exist();
  mayClose = () => !this.isSaving && this.#changes.mayBeLost();
  leave = async () => {
    if (await this.mayClose()) this.isOpen = false;
  };

  save = async () => {
    if (this.isSaving) return;
    const { findFault, failures, explain, done } = this.#declaration;
    const form = $state.snapshot(this.form) as Form;
    this.#refused = { ...this.form };
    const fault = findFault?.(form);
    this.fault = fault && { field: String(fault.field), text: translate(fault.text) };
    if (fault) return;
    this.isSaving = true;
    try {
      await this.#send(form);
    } catch (error) {
      this.fault = {
        field: refusedField(error) ?? '',
        text:
          explain?.(error) ??
          failureReason(error, { VERSION_CONFLICT: 'errors.recordChangedMeanwhile', ...failures })
      };
      // The user has heard of it: his next try counts.
      if (codeOf(error) === 'VERSION_CONFLICT') Object.assign(this.form, { version: undefined });
      return;
    } finally {
      this.isSaving = false;
    }
    this.isOpen = false;
    try {
      await done(form);
    } catch (error) {
      // It is done, whether or not the lists can be loaded again.
      reportFailure(error);
    }
  };

  #send(form: Form): Promise<unknown> {
    return this.#operation.send(
      form,
      this.#declaration.send,
      'id' in form
        ? (stored) => {
            const { id, version } = stored as RecordForm;
            Object.assign(this.form, { id, version });
            return this.#send({ ...form, id, version });
          }
        : undefined
    );
  }
}
