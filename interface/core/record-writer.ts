import { codeOf } from './failures.ts';
import { Operation } from './operation.ts';

type Known = { id: string; version?: number };
export type RecordCalls<Sent, Stored> = {
  create: (record: Sent & { operation_id: string }) => Promise<Stored>;
  update: (id: string, record: Sent & { version?: number; operation_id: string }) => Promise<Stored>;
};

/** Writes one record, new or not: it stays one, however often the user tries, and nobody else's change is lost. */
export class RecordWriter<Sent extends object, Stored extends Partial<Known>> {
  /** None while the record is new. */
  #known: Known | undefined;
  readonly #calls: RecordCalls<Sent, Stored>;
  readonly #operation = new Operation<Sent>();

  constructor(calls: RecordCalls<Sent, Stored>, known?: Known) {
    this.#calls = calls;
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
      return stored;
    } catch (error) {
      this.heed(error);
      throw error;
    }
  }

  /** Once the user hears that somebody else has changed the record, his next try counts. */
  heed(error: unknown) {
    if (codeOf(error) === 'VERSION_CONFLICT' && this.#known) this.#known = { id: this.#known.id };
  }

  /** Without an id nothing was stored. */
  #keep({ id, version }: Stored) {
    if (id) this.#known = { id, version };
  }
}
