import { goto } from '$app/navigation';
import { page } from '$app/state';
import type { FailureTexts } from './failures.ts';
import { load } from './load.svelte.ts';

type Follow = (asked: URLSearchParams, signal: AbortSignal) => Promise<unknown>;

/**
 * Does what the page's address asks for. What `deeds` names is done once, and then leaves the address: a reload doesn't
 * repeat it, and the same link works again.
 */
export function followAddress(deeds: string[], follow: Follow, failures?: FailureTexts) {
  /** What remains of an address that was followed; it asks for nothing new. */
  let rest: string | undefined;
  load(
    () => page.url.search,
    async (search, signal) => {
      const isRest = search === rest;
      rest = undefined;
      if (isRest) return;
      try {
        await follow(new URLSearchParams(search), signal);
      } finally {
        const kept = without(deeds, search);
        if (!signal.aborted && kept !== search) {
          rest = kept;
          await goto(page.url.pathname + kept, { replace: true, reset: false });
        }
      }
    },
    failures
  );
}

/** Messages lead to a record by its list's address. */
export const openFromAddress = (name: string, open: (id: string, signal: AbortSignal) => Promise<unknown>) =>
  followAddress([name], async (asked, signal) => {
    const id = asked.get(name)?.trim();
    if (id) await open(id, signal);
  });

function without(deeds: string[], search: string) {
  const asked = new URLSearchParams(search);
  if (!deeds.some((name) => asked.has(name))) return search;
  for (const name of deeds) asked.delete(name);
  return asked.size > 0 ? `?${asked}` : '';
}
