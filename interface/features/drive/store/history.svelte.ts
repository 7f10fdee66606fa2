import type { DriveGuardResult } from './records.ts';

type Direction = 'undo' | 'redo';

/** A change that can be taken back. */
export type HistoryEntry = {
  label: string;
  undo: () => Promise<unknown>;
  redo: () => Promise<unknown>;
  /** Says whether the change can still be taken back or made again. */
  check?: (direction: Direction) => DriveGuardResult | null;
};

export type HistoryResult =
  | { ok: true; entry: HistoryEntry }
  | { ok: false; busy?: true; empty?: true; error?: unknown }
  | DriveGuardResult;

const most = 50;

/** The user's last changes, newest last. What was undone can be done again until he changes something else. */
export class DriveHistory {
  #undone = $state.raw<HistoryEntry[]>([]);
  #done = $state.raw<HistoryEntry[]>([]);
  busy = $state(false);

  readonly state = $derived({
    undoCount: this.#done.length,
    redoCount: this.#undone.length,
    undoLabel: this.#done.at(-1)?.label ?? '',
    redoLabel: this.#undone.at(-1)?.label ?? '',
    busy: this.busy
  });

  record(entry: HistoryEntry) {
    this.#done = [...this.#done, entry].slice(-most);
    this.#undone = [];
  }

  /** The newest change, or the one that the user points at. One step at a time. */
  async step(direction: Direction, wanted?: HistoryEntry): Promise<HistoryResult> {
    if (this.busy) return { ok: false, busy: true };
    const stack = direction === 'undo' ? this.#done : this.#undone;
    const entry = wanted ? stack.find((known) => known === wanted) : stack.at(-1);
    if (!entry) return { ok: false, empty: true };
    const refusal = entry.check?.(direction);
    if (refusal) return refusal;
    this.busy = true;
    try {
      await entry[direction]();
      const without = (entries: HistoryEntry[]) => entries.filter((other) => other !== entry);
      this.#done = direction === 'undo' ? without(this.#done) : [...this.#done, entry];
      this.#undone = direction === 'undo' ? [...this.#undone, entry] : without(this.#undone);
      return { ok: true, entry };
    } catch (error) {
      return { ok: false, error };
    } finally {
      this.busy = false;
    }
  }
}
