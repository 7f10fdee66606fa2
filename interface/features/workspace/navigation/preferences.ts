import type { NavigationPrefs } from '#contract/user.ts';
import { preferences } from '#core/preferences.svelte.ts';
import { applySavedOrder, type NavItem } from './model.ts';

/** The user's own order and choice of entries. */
export const navigationPrefs = (): NavigationPrefs => preferences.current?.navigation ?? {};

export const resetNavigation = () => preferences.change({ navigation: null });

/** Moves an entry one place up or down within its section. */
export function moveEntry(
  prefs: NavigationPrefs,
  section: NavItem,
  key: string,
  by: -1 | 1
): NavigationPrefs {
  const keys = applySavedOrder(section.items ?? [], prefs.itemOrder?.[section.key]).map((entry) => entry.key);
  const from = keys.indexOf(key);
  const to = from + by;
  if (from < 0 || to < 0 || to >= keys.length) return prefs;
  keys.splice(to, 0, ...keys.splice(from, 1));
  return { ...prefs, itemOrder: { ...prefs.itemOrder, [section.key]: keys } };
}

export function toggleEntry(prefs: NavigationPrefs, key: string): NavigationPrefs {
  const hidden = prefs.hidden ?? [];
  return {
    ...prefs,
    hidden: hidden.includes(key) ? hidden.filter((other) => other !== key) : [...hidden, key]
  };
}
