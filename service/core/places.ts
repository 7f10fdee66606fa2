import { AsyncLocalStorage } from 'node:async_hooks';

/** In whose line heavy work waits. All lines of one company, and all of those who have none, have the same `holder`. */
export type Line = {
  line: string;
  holder: string;
  /** Says when nobody waits for the answer any more. */
  gone?: AbortSignal;
};

const current = new AsyncLocalStorage<Line>();

/** Whatever `work` does that needs a place, however deep below, waits in this line. */
export const inLineOf = <Result>(line: Line, work: () => Result) => current.run(line, work);

/** From here on the work counts for this company, as that of visitors does for whoever has sent them their link. */
export function workFor(companyId: string) {
  const line = current.getStore();
  if (line) line.holder = companyId;
}

type Waiting = { holders: Set<string>; begin: () => void };

/**
 * So many pieces of heavy work run at once. Those who wait take turns, and no holder ever has all places, nor has
 * anybody by holding some for each of his companies: whoever asks for much, or for what takes long, holds up himself alone.
 */
export class Places {
  readonly #count: number;
  #free: number;
  /** The first has waited longest. */
  readonly #lines = new Map<string, Set<Waiting>>();
  readonly #held = new Map<string, number>();

  constructor(count: number) {
    this.#count = count;
    this.#free = count;
  }

  async take<Result>(work: (gone?: AbortSignal) => Promise<Result>): Promise<Result> {
    const { line, holder, gone }: Line = current.getStore() ?? { line: '', holder: '' };
    const holders = new Set([holder, line]);
    await new Promise<void>((begin) => {
      const name = `${holder} ${line}`;
      this.#lines.set(name, (this.#lines.get(name) ?? new Set()).add({ holders, begin }));
      this.#giveOut();
    });
    try {
      return await work(gone);
    } finally {
      this.#hold(holders, -1);
      this.#giveOut();
    }
  }

  #giveOut() {
    // A line that was served stands at the end again, and comes once more while places are left.
    for (const [name, waiting] of this.#lines) {
      if (this.#free === 0) return;
      const [first] = waiting;
      if (!first || [...first.holders].some((holder) => this.#hasEnough(holder))) continue;
      waiting.delete(first);
      this.#lines.delete(name);
      if (waiting.size > 0) this.#lines.set(name, waiting);
      this.#hold(first.holders, 1);
      first.begin();
    }
  }

  #heldBy = (holder: string) => this.#held.get(holder) ?? 0;
  #hasEnough = (holder: string) => this.#heldBy(holder) >= Math.max(1, this.#count - 1);

  #hold(holders: Set<string>, more: 1 | -1) {
    this.#free -= more;
    for (const holder of holders) {
      const held = this.#heldBy(holder) + more;
      if (held > 0) this.#held.set(holder, held);
      else this.#held.delete(holder);
    }
  }
}
