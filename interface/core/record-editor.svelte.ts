import { reportFailedDeed, type PlainMessageKey } from './failures.ts';
import { FormChanges } from './leave-guard.ts';
import { listsFollow } from './lists-follow.ts';
import { OwnChanges, type FieldLabels } from './own-changes.ts';
import { RecordWriter, type RecordCalls } from './record-writer.ts';
import { createRequestScope, requestScopeKey } from './request-scope.ts';
import { whileSaving } from './savings.svelte.ts';
import { LastFailures, reportSuccess } from './toasts.svelte.ts';

type StoredRecord = { id: string; version: number; is_cut?: boolean };

/** How a record comes into its form, also when somebody else has changed it meanwhile. */
type Declaration<Form, Item> = {
  formOf: (record: Item) => Form;
  /** The record as it stands now. */
  read: (id: string) => Promise<Item | undefined>;
  labels: FieldLabels<Form>;
};

/** A form in a panel beside the company's pages holds up nobody who goes to another one. */
export type Place = { besidePages?: boolean };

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

  readonly #place: Place;
  readonly #calls: RecordCalls<Sent, Item>;
  readonly #declaration: Declaration<Form, Item>;
  #writer: RecordWriter<Sent, Item>;
  readonly #changes = new FormChanges(() => this.written());
  readonly #own: OwnChanges<Form, Item>;
  readonly #openings = createRequestScope(requestScopeKey);
  readonly #failures = new LastFailures();

  constructor(
    form: Form,
    calls: RecordCalls<Sent, Item>,
    declaration: Declaration<Form, Item>,
    place: Place = {}
  ) {
    this.form = $state(form);
    this.#place = place;
    this.#calls = calls;
    this.#declaration = declaration;
    this.#own = new OwnChanges<Form, Item>({
      ...declaration,
      written: () => $state.snapshot(this.form) as Form,
      fill: (next) => (this.form = next),
      started: (record) => {
        this.#changes.start();
        if (this.editing) this.editing = record;
      }
    });
    this.#writer = new RecordWriter(calls, undefined, this.#own);
  }

  protected open(form: Form, record?: Item) {
    // What was still on its way would come over what the user writes now.
    this.#openings.invalidate();
    this.form = form;
    this.editing = record;
    this.#writer = new RecordWriter(this.#calls, record, this.#own);
    this.#changes.start();
    this.#own.start();
    this.isOpen = true;
  }

  protected openRecord(record: Item) {
    if (record.is_cut) void this.#openWhole(record.id);
    else this.open(this.#declaration.formOf(record), record);
  }

  /** Its list has left out long texts: saved without them, they would be gone. */
  async #openWhole(id: string) {
    const { isCurrent } = this.#openings.begin();
    try {
      const record = await this.#declaration.read(id);
      if (record && isCurrent()) this.open(this.#declaration.formOf(record), record);
    } catch (error) {
      if (isCurrent()) reportFailedDeed('errors.loadingData', error);
    }
  }

  close() {
    this.isOpen = false;
    this.editing = undefined;
  }

  /** What was last said against the open record. */
  protected get failure() {
    return this.#failures.of(this.editing);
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

  /** Closes the form once the record is safe, and `follow` has loaded the lists that show it. */
  protected async store(record: Sent, success: PlainMessageKey, follow?: () => Promise<unknown>) {
    this.isSaving = true;
    this.failure.takeBack();
    try {
      const stored = await whileSaving(this.#writer.write(record), this.#place);
      reportSuccess(success);
      this.#changes.start();
      if (follow) await listsFollow(follow());
      this.close();
      return stored;
    } finally {
      this.isSaving = false;
    }
  }
}
