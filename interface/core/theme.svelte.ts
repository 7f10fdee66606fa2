export const themes = ['system', 'light', 'dark'] as const;
export type ThemePreference = (typeof themes)[number];

const storageKey = 'theme';
const systemIsDark = globalThis.matchMedia?.('(prefers-color-scheme: dark)');

class ThemeStore {
  preference = $state<ThemePreference>(storedPreference());
  /** What is shown now, whoever has decided it. */
  isDark = $state(globalThis.document?.documentElement.dataset.theme === 'dark');

  choose(preference: ThemePreference) {
    this.preference = preference;
    try {
      localStorage.setItem(storageKey, preference);
    } catch {}
    markPage(preference);
  }
}

export const themeStore = new ThemeStore();

/** The page changes with the system for whoever left the choice to it. */
export function followSystemTheme() {
  systemIsDark?.addEventListener('change', () => markPage(themeStore.preference));
}

/** Applies a theme to the open page; without one nothing happens. */
export function applyTheme(preference: ThemePreference | null | undefined) {
  if (preference) themeStore.choose(preference);
}

/** The same marks that the page's first script sets before anything is drawn. */
function markPage(preference: ThemePreference) {
  const isDark = preference === 'dark' || (preference === 'system' && systemIsDark.matches);
  themeStore.isDark = isDark;
  const root = document.documentElement;
  root.classList.toggle('dark', isDark);
  root.dataset.theme = isDark ? 'dark' : 'light';
  root.style.colorScheme = root.dataset.theme;
}

function storedPreference(): ThemePreference {
  try {
    const stored = localStorage.getItem(storageKey);
    return themes.find((theme) => theme === stored) ?? 'system';
  } catch {
    return 'system';
  }
}
