import type { PlainMessageKey } from './failures.ts';
import { FormChanges } from './leave-guard.ts';
import { RecordWriter, type RecordCalls } from './record-writer.ts';
import { reportSuccess } from './toasts.svelte.ts';

type StoredRecord = { id: string; version: number };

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

  readonly #calls: RecordCalls<Sent, Item>;
  #writer: RecordWriter<Sent, Item>;
  readonly #changes = new FormChanges(() => this.written());

  constructor(form: Form, calls: RecordCalls<Sent, Item>) {
    this.form = $state(form);
    this.#calls = calls;
    this.#writer = new RecordWriter(calls);
  }

  protected open(form: Form, record?: Item) {
    this.form = form;
    this.editing = record;
    this.#writer = new RecordWriter(this.#calls, record);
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
      const stored = await this.#writer.write(record);
      reportSuccess(success);
      this.close();
      return stored;
    } finally {
      this.isSaving = false;
    }
  }
}
