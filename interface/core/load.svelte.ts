import { getAbortSignal, tick, untrack } from 'svelte';
import { drawn } from './drawn.ts';
import { reportFailedDeed, reportFailure, type FailureTexts, type PlainMessageKey } from './failures.ts';

/** Grows with each note in a page that says what couldn't be loaded. */
let saidInPages = 0;
export const sayInPage = () => void (saidInPages += 1);

/**
 * Loads what a component shows, and again whenever the value of `of` changes. Nothing else is watched.
 * `work` passes the signal to its requests: those of an earlier value end, and their answers are dropped.
 * What it answers says whether that goes on or failed, and loads again. A page that then shows a `FailedNote` has said it; otherwise,
 * and with `toast` in any case, a toast tells the text of what wasn't loaded, or that for the failure's code.
 */
export function load<Value>(
  of: () => Value,
  work: (value: Value, signal: AbortSignal) => Promise<unknown>,
  failure?: PlainMessageKey | FailureTexts,
  { toast = false } = {}
) {
  let attempt = $state(0);
  let hasFailed = $state(false);
  let isLoading = $state(true);
  let ended = Promise.withResolvers<void>();
  $effect(() => {
    void attempt;
    const value = of();
    const signal = getAbortSignal();
    hasFailed = false;
    isLoading = true;
    const fail = async (error: unknown) => {
      if (signal.aborted) return;
      const saidBefore = saidInPages;
      hasFailed = true;
      await tick();
      if (saidInPages > saidBefore && !toast) return;
      if (typeof failure === 'string') reportFailedDeed(failure, error);
      else reportFailure(error, failure);
    };
    void untrack(() => work(value, signal))
      .catch(fail)
      .finally(() => {
        if (signal.aborted) return;
        isLoading = false;
        ended.resolve();
        ended = Promise.withResolvers();
      });
  });
  return {
    get hasFailed() {
      return hasFailed;
    },
    get isLoading() {
      return isLoading;
    },
    /** For a dialog that waits for its list, the answer comes with the end of this load. */
    again: () => {
      attempt += 1;
      return ended.promise;
    }
  };
}

/** Like `load`, for what only completes a page: it is asked for once the page itself is drawn. */
export const loadWhenDrawn: typeof load = (of, work, failure, options) =>
  load(
    of,
    async (value, signal) => {
      await drawn();
      if (!signal.aborted) await work(value, signal);
    },
    failure,
    options
  );
