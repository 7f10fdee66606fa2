import { codeOf, failureReason, refusedField, type FailureTexts, type PlainMessageKey } from './failures.ts';
import { translate } from './language.svelte.ts';
import { FormChanges } from './leave-guard.ts';
import { listsFollow } from './lists-follow.ts';
import { Operation } from './operation.ts';
import { conflictText, OwnChanges, type FieldLabels } from './own-changes.ts';
import { whileSaving } from './savings.svelte.ts';

type Fault<Field> = { field: Field; text: PlainMessageKey };
type Declaration<Form> = {
  /** The first thing that has to be mended before anything is sent. */
  findFault?: (form: Form) => Fault<keyof Form> | undefined;
  /** With this id the service does it once, however often it is asked. A record that is written answers itself. */
  send: (form: Form, operationId: string) => Promise<unknown>;
  failures?: FailureTexts;
  /** In place of `failures`, where a refusal has more to say. */
  explain?: (error: unknown) => string;
  /** Once it is done: says so, and loads again what has changed. The dialog goes after that. */
  done?: (form: Form) => unknown;
  /** For a form with a version: how the record stands now, once somebody else has changed it. */
  record?: { read: (form: Form) => Promise<Form | undefined>; labels: FieldLabels<Form> };
};

/** What a form has that writes a record; one that is new has no id yet. */
type RecordForm = { id: string; version?: number };

/** For comparing it: lists, and records within the form, are changed in place. */
const contentOf = (value: unknown) =>
  typeof value === 'object' && !(value instanceof Blob) ? JSON.stringify(value) : value;
const contentsOf = (form: object) =>
  Object.fromEntries(Object.entries(form).map(([field, value]) => [field, contentOf(value)]));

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
  #refused: Record<string, unknown> = {};
  readonly #own: OwnChanges<Form, Form>;

  constructor(empty: Form, declaration: Declaration<Form>) {
    this.form = empty;
    this.#declaration = declaration;
    this.#own = new OwnChanges({
      read: async () => declaration.record?.read($state.snapshot(this.form) as Form),
      formOf: (latest) => latest,
      labels: declaration.record?.labels ?? {},
      written: () => $state.snapshot(this.form) as Form,
      fill: (form) => (this.form = { ...form }),
      started: () => this.#changes.start()
    });
  }

  open = (form: Form) => {
    this.form = { ...form };
    this.#refused = contentsOf(this.form);
    this.fault = undefined;
    this.#operation = new Operation();
    this.#changes.start();
    this.#own.start();
    this.isSaving = false;
    this.isOpen = true;
  };

  /** Stands until the user has changed what was wrong. */
  faultOf = (field: keyof Form & string) =>
    this.fault?.field === field && Object.is(contentOf(this.form[field]), this.#refused[field])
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
    this.#refused = contentsOf(this.form);
    const fault = findFault?.(form);
    this.fault = fault && { field: String(fault.field), text: translate(fault.text) };
    if (fault) return;
    this.isSaving = true;
    const operation = this.#operation;
    try {
      await whileSaving(this.#send(form));
    } catch (error) {
      // The user hears of it, and his next try counts, over what somebody else has stored.
      if (codeOf(error) === 'VERSION_CONFLICT') await this.#own.catchUp('', error);
      this.fault = {
        field: refusedField(error) ?? '',
        text:
          conflictText(error) ??
          explain?.(error) ??
          failureReason(error, { VERSION_CONFLICT: 'errors.recordChangedMeanwhile', ...failures })
      };
      this.isSaving = false;
      return;
    }
    this.#changes.start();
    const lists = done?.(form);
    if (lists instanceof Promise) await listsFollow(lists);
    // The next record may stand in it by now.
    if (this.#operation !== operation) return;
    this.isSaving = false;
    this.isOpen = false;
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
