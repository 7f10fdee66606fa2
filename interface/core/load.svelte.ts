import { getAbortSignal, untrack } from 'svelte';
import { drawn } from './drawn.ts';
import { reportFailedDeed, reportFailure, type FailureTexts, type PlainMessageKey } from './failures.ts';

/**
 * Loads what a component shows, and again whenever the value of `of` changes. Nothing else is watched.
 * `work` passes the signal to its requests: those of an earlier value end, and their answers are dropped.
 * A failure is reported by the text of what wasn't loaded, or by a table of texts for its codes. What it answers
 * says whether that happened, and loads again.
 */
export function load<Value>(
  of: () => Value,
  work: (value: Value, signal: AbortSignal) => Promise<unknown>,
  failure?: PlainMessageKey | FailureTexts
) {
  let attempt = $state(0);
  let hasFailed = $state(false);
  $effect(() => {
    void attempt;
    const value = of();
    const signal = getAbortSignal();
    hasFailed = false;
    untrack(() => work(value, signal)).catch((error: unknown) => {
      if (signal.aborted) return;
      hasFailed = true;
      if (typeof failure === 'string') reportFailedDeed(failure, error);
      else reportFailure(error, failure);
    });
  });
  return {
    get hasFailed() {
      return hasFailed;
    },
    again: () => void (attempt += 1)
  };
}

/** Like `load`, for what only completes a page: it is asked for once the page itself is drawn. */
export const loadWhenDrawn: typeof load = (of, work, failure) =>
  load(
    of,
    async (value, signal) => {
      await drawn();
      if (!signal.aborted) await work(value, signal);
    },
    failure
  );
