import { codeOf } from './failures.ts';
import { Operation } from './operation.ts';

type Known = { id: string; version?: number };
export type RecordCalls<Sent, Stored> = {
  create: (record: Sent & { operation_id: string }) => Promise<Stored>;
  update: (id: string, record: Sent & { version?: number; operation_id: string }) => Promise<Stored>;
};

/** Of `OwnChanges`: what the record's form does about the changes of others. */
type Own = {
  catchUp: (id: string, error: unknown) => Promise<Known | undefined>;
  start?: () => void;
};
/** For a form that sees to them by itself. */
const none: Own = { catchUp: () => Promise.resolve(undefined) };

/** Writes one record, new or not: it stays one, however often the user tries, and nobody else's change is lost. */
export class RecordWriter<Sent extends object, Stored extends Partial<Known>> {
  /** None while the record is new. */
  #known: Known | undefined;
  readonly #calls: RecordCalls<Sent, Stored>;
  readonly #own: Own;
  readonly #operation = new Operation<Sent>();

  constructor(calls: RecordCalls<Sent, Stored>, known?: Known, own = none) {
    this.#calls = calls;
    this.#own = own;
    this.#known = known;
  }

  get known() {
    return this.#known;
  }

  async write(record: Sent): Promise<Stored> {
    const { create, update } = this.#calls;
    const known = this.#known;
    try {
      const stored = await this.#operation.send(
        record,
        (sent, operation_id) =>
          known
            ? update(known.id, { ...sent, version: known.version, operation_id })
            : create({ ...sent, operation_id }),
        (earlier) => {
          this.#keep(earlier);
          return this.write(record);
        }
      );
      this.#keep(stored);
      this.#own.start?.();
      return stored;
    } catch (error) {
      await this.heed(error);
      throw error;
    }
  }

  /**
   * Once the user hears that somebody else has changed the record, his next try counts, over what the form holds by
   * then. As long as that can't be read, nothing is written over it.
   */
  async heed(error: unknown) {
    if (codeOf(error) !== 'VERSION_CONFLICT' || !this.#known) return;
    const latest = await this.#own.catchUp(this.#known.id, error).catch(() => undefined);
    if (latest) this.#known = { id: latest.id, version: latest.version };
  }

  /** Without an id nothing was stored. */
  #keep({ id, version }: Stored) {
    if (id) this.#known = { id, version };
  }
}
