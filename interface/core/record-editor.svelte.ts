import { isAxiosError } from 'axios';
import type { PlainMessageKey } from './failures.ts';
import { stableStringify } from './format.ts';
import { FormChanges } from './leave-guard.ts';
import { Operation } from './operation.ts';
import { reportSuccess } from './toasts.svelte.ts';

type StoredRecord = { id: string; version: number };
type Calls<Sent, Item> = {
  create: (record: Sent & { operation_id: string }) => Promise<Item>;
  update: (id: string, record: Sent & { version?: number }) => Promise<Item>;
};

/**
 * The form in which a record is written, new or not. It becomes one record, however often the user tries,
 * and over nobody's head. `Sent` is what the service gets of the form.
 */
export class RecordEditor<Form extends object, Item extends StoredRecord, Sent extends object = Form> {
  isOpen = $state(false);
  /** None for a record that is new. */
  editing = $state.raw<Item>();
  form: Form;
  isSaving = $state(false);

  readonly #calls: Calls<Sent, Item>;
  /** None once the user has heard that somebody else changed the record: his next save counts. */
  #seenVersion: number | undefined;
  #operation = new Operation<Sent>();
  readonly #changes = new FormChanges(() => this.written());

  constructor(form: Form, calls: Calls<Sent, Item>) {
    this.form = $state(form);
    this.#calls = calls;
  }

  protected open(form: Form, record?: Item) {
    this.form = form;
    this.editing = record;
    this.#seenVersion = record?.version;
    this.#operation = new Operation();
    this.#changes.start();
    this.isOpen = true;
  }

  close() {
    this.isOpen = false;
    this.editing = undefined;
  }

  /** All that the user would lose. */
  protected written(): unknown {
    return this.form;
  }

  isChanged = () => this.isOpen && this.#changes.exist();
  mayClose = () => !this.isSaving && this.#changes.mayBeLost();
  leave = async () => {
    if (await this.mayClose()) this.close();
  };

  /** Closes the form once the record is safe. */
  protected async store(record: Sent, success: PlainMessageKey) {
    this.isSaving = true;
    try {
      const stored = await (this.editing ? this.#update(this.editing.id, record) : this.#create(record));
      reportSuccess(success);
      this.close();
      return stored;
    } finally {
      this.isSaving = false;
    }
  }

  async #create(record: Sent) {
    const { id: operation_id, unanswered } = this.#operation;
    const created = await this.#operation.send(record, () => this.#calls.create({ ...record, operation_id }));
    // The earlier try was stored after all. What was typed since must arrive too.
    return unanswered && !holds(created, record) ? this.#calls.update(created.id, record) : created;
  }

  async #update(id: string, record: Sent) {
    try {
      return await this.#calls.update(id, { ...record, version: this.#seenVersion });
    } catch (error) {
      if (isAxiosError(error) && error.response?.status === 409) this.#seenVersion = undefined;
      throw error;
    }
  }
}

const holds = (stored: object, sent: object) =>
  stableStringify({ ...stored, ...sent }) === stableStringify(stored);
