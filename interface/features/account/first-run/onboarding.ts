import type { AccountPreferences } from '#contract/user.ts';
import type { LanguageCode } from '#core/language.svelte.ts';
import type { ThemePreference } from '#core/theme.svelte.ts';
import type { WorkspaceMode } from '#core/workspace-mode.svelte.ts';

export type OnboardingSelection = {
  language: LanguageCode;
  layoutMode: WorkspaceMode;
  theme: ThemePreference;
};

type PatchPreferences = (changes: Partial<AccountPreferences>) => Promise<AccountPreferences>;
type SyncOptions = {
  /** This device remembers that the user has been through the setup. */
  locallyCompleted: boolean;
  localSelection: OnboardingSelection;
  loadPreferences: () => Promise<AccountPreferences>;
  patchPreferences: PatchPreferences;
};
type SyncResult = {
  shouldShowWizard: boolean;
  preferences: AccountPreferences | null;
  remoteCompleted: boolean;
  error?: unknown;
  /** False when the error came from loading, not from writing back. */
  loadSucceeded: boolean;
};

/** Learns what the account holds, and writes back a completion that only this device knows of. Never fails. */
export async function syncOnboardingPreferences({
  locallyCompleted,
  localSelection,
  loadPreferences,
  patchPreferences
}: SyncOptions): Promise<SyncResult> {
  let preferences: AccountPreferences | null = null;
  try {
    preferences = await loadPreferences();
    if (!preferences.setup_completed && locallyCompleted) {
      preferences = await saveOnboardingSelection({ selection: localSelection, patchPreferences });
    }
    const remoteCompleted = preferences.setup_completed;
    return { shouldShowWizard: !remoteCompleted, preferences, remoteCompleted, loadSucceeded: true };
  } catch (error) {
    // Not knowing is no reason to ask somebody a second time.
    return {
      shouldShowWizard: false,
      preferences,
      remoteCompleted: false,
      error,
      loadSucceeded: preferences !== null
    };
  }
}

export function saveOnboardingSelection({
  selection: { language, layoutMode, theme },
  patchPreferences
}: {
  selection: OnboardingSelection;
  patchPreferences: PatchPreferences;
}) {
  return patchPreferences({ language, layout_mode: layoutMode, theme, setup_completed: true });
}
