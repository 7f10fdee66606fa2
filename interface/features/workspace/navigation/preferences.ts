import type { NavigationPrefs } from '#contract/user.ts';
import { preferences } from '#core/preferences.svelte.ts';
import { applySavedOrder, type NavItem } from './model.ts';

/** These pages open from every page's head or from the settings, too: they wait until somebody wants them. */
const usual: NavigationPrefs = { hidden: ['calendar', 'notes', 'invoice-style', 'numbering'] };

/** The user's own order and choice of entries; once he has arranged them, only what he hides is hidden. */
export const navigationPrefs = (): NavigationPrefs => preferences.current?.navigation ?? usual;

/** Moves an entry of a section to the place of another one; entries that don't show here may lie between them. */
export function moveEntry(
  prefs: NavigationPrefs,
  section: NavItem,
  key: string,
  placeOf: string
): NavigationPrefs {
  const entries = applySavedOrder(section.items ?? [], prefs.itemOrder?.[section.key]);
  return { ...prefs, itemOrder: { ...prefs.itemOrder, [section.key]: movedKeys(entries, key, placeOf) } };
}

export function moveSection(
  prefs: NavigationPrefs,
  sections: NavItem[],
  key: string,
  placeOf: string
): NavigationPrefs {
  return { ...prefs, sectionOrder: movedKeys(applySavedOrder(sections, prefs.sectionOrder), key, placeOf) };
}

function movedKeys(entries: NavItem[], key: string, placeOf: string) {
  const keys = entries.map((entry) => entry.key);
  const to = keys.indexOf(placeOf);
  keys.splice(to, 0, ...keys.splice(keys.indexOf(key), 1));
  return keys;
}

export function toggleEntry(prefs: NavigationPrefs, key: string): NavigationPrefs {
  const hidden = prefs.hidden ?? [];
  return {
    ...prefs,
    hidden: hidden.includes(key) ? hidden.filter((other) => other !== key) : [...hidden, key]
  };
}
