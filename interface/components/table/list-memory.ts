import { navigating } from '$app/state';
import { companyStore } from '#core/company-store.svelte.ts';
import { signedInUser } from '#core/tokens.svelte.ts';

const keyOf = (name: string) =>
  ['list', signedInUser(), companyStore.id, name, location.search].filter(Boolean).join(':');

/**
 * How the user left a list in this window: whoever comes back to it finds it so. An address that asks something of the
 * list is followed anew, unless the browser's Back or a reload leads there.
 */
export function recallList(name: string): unknown {
  const asksAnew = location.search !== '' && ['link', 'goto'].includes(navigating.type ?? '');
  if (asksAnew) return undefined;
  try {
    return JSON.parse(sessionStorage.getItem(keyOf(name)) ?? 'null') ?? undefined;
  } catch {
    // Storage may be forbidden: the list then starts as it is built.
    return undefined;
  }
}

export function rememberList(name: string, state: unknown) {
  try {
    sessionStorage.setItem(keyOf(name), JSON.stringify(state));
  } catch {}
}
