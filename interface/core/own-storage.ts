import { SvelteMap } from 'svelte/reactivity';
import { companyStore } from './company-store.svelte.ts';
import { signedInUser } from './tokens.svelte.ts';

const prefix = 'velmora:own:';
/** Written by earlier versions, for every user and company alike. */
const formerKeys = ['favorite_partners', 'recent_partners'];

/** What this page has written: storage may be full or forbidden. */
const written = new SvelteMap<string, unknown>();

const keyOf = (name: string) => `${prefix}${signedInUser()}:${companyStore.id}:${name}`;

/** What this device remembers for the user in the active company, until he signs out. */
export function readOwn(name: string): unknown {
  const key = keyOf(name);
  if (written.has(key)) return written.get(key);
  try {
    return JSON.parse(localStorage.getItem(key) ?? 'null');
  } catch {
    return null;
  }
}

export function writeOwn(name: string, value: unknown) {
  written.set(keyOf(name), value);
  try {
    localStorage.setItem(keyOf(name), JSON.stringify(value));
  } catch {}
}

export function forgetOwn() {
  written.clear();
  try {
    for (const key of Object.keys(localStorage))
      if (key.startsWith(prefix) || formerKeys.includes(key)) localStorage.removeItem(key);
  } catch {}
}
