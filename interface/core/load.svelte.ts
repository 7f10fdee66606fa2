import { getAbortSignal, untrack } from 'svelte';
import { reportFailedDeed, reportFailure, type FailureTexts, type PlainMessageKey } from './failures.ts';

/**
 * Loads what a component shows, and again whenever the value of `of` changes. Nothing else is watched.
 * `work` passes the signal to its requests: those of an earlier value end, and their answers are dropped.
 * A failure is reported by the text of what wasn't loaded, or by a table of texts for its codes.
 */
export function load<Value>(
  of: () => Value,
  work: (value: Value, signal: AbortSignal) => Promise<unknown>,
  failure?: PlainMessageKey | FailureTexts
) {
  $effect(() => {
    const value = of();
    const signal = getAbortSignal();
    untrack(() => work(value, signal)).catch((error: unknown) => {
      if (signal.aborted) return;
      if (typeof failure === 'string') reportFailedDeed(failure, error);
      else reportFailure(error, failure);
    });
  });
}
