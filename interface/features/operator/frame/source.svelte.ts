import { getAbortSignal, onMount, tick, untrack } from 'svelte';
import { failureText, isCancelled } from '#core/failures.ts';
import { lookAgain } from '#core/look-again.ts';

/**
 * What one part of a page shows, from a request of its own: `const feed = source(() => period, (days, signal) => …)`.
 * It asks again whenever the value of `of` changes, and drops answers that come too late. A failure stands in the part
 * itself, so that nobody takes it for "nothing", and leaves all others alone.
 */
export function source<Of, Value>(
  of: () => Of,
  ask: (of: Of, signal: AbortSignal) => Promise<Value>,
  { everySeconds }: { everySeconds?: number } = {}
) {
  let value = $state.raw<Value>();
  let failure = $state<string>();
  let isLoading = $state(true);
  let attempt = $state(0);
  let shownFor: Of | undefined;
  let request: Promise<void> | undefined;

  $effect(() => {
    void attempt;
    const wanted = of();
    const signal = getAbortSignal();
    untrack(() => {
      // Asked anew for the same, the old answer stays until the next one is here.
      if (wanted !== shownFor) value = failure = undefined;
      shownFor = wanted;
      isLoading = true;
      request = load(wanted, signal);
    });
  });

  async function load(wanted: Of, signal: AbortSignal) {
    try {
      const answer = await ask(wanted, signal);
      if (signal.aborted) return;
      value = answer;
      failure = undefined;
    } catch (error) {
      if (signal.aborted || isCancelled(error)) return;
      value = undefined;
      failure = failureText(error);
    }
    isLoading = false;
  }

  /** Answers once the new value is here. */
  const again = async () => {
    attempt += 1;
    await tick();
    await request;
  };
  if (everySeconds)
    onMount(() =>
      lookAgain(async () => {
        // Nobody needs to know what no one sees.
        if (document.visibilityState !== 'visible') return;
        await request;
        await again();
      }, everySeconds * 1000)
    );

  return {
    get value() {
      return value;
    },
    get failure() {
      return failure;
    },
    /** Also while an older answer is still shown. */
    get isLoading() {
      return isLoading;
    },
    again
  };
}

export type Source<Value> = Omit<ReturnType<typeof source<unknown, Value>>, 'value'> & {
  readonly value: Value | undefined;
};
