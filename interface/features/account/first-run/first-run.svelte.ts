import { reportFailedDeed } from '#core/failures.ts';
import { language } from '#core/language.svelte.ts';
import { preferences } from '#core/preferences.svelte.ts';
import { applyTheme, themeStore } from '#core/theme.svelte.ts';
import { signedInUser } from '#core/tokens.svelte.ts';
import { workspaceModeStore } from '#core/workspace-mode.svelte.ts';
import {
  saveOnboardingSelection,
  syncOnboardingPreferences,
  type OnboardingSelection
} from './onboarding.ts';

/** The setup that every account goes through once, and the wishes that it leaves with the account. */
class FirstRun {
  /** The wizard waits for this user. */
  isDue = $state(false);
  saving = $state(false);

  /** Loads the account's wishes and applies them here; then `isDue` says whether to show the wizard. */
  async check(signal: AbortSignal) {
    const userId = signedInUser();
    const mark = userId ? readMark(userId) : null;
    // After somebody else was here, the device shows what he had chosen.
    const isAfterOther = (readLastUser() ?? userId) !== userId;
    const localSelection = mark && isAfterOther ? mark : currentSelection();
    const changes = mark && changedHere(mark, localSelection);
    const result = await syncOnboardingPreferences({
      locallyCompleted: mark !== null,
      localSelection,
      // What was changed on this device since the last time is newer than what the account holds.
      loadPreferences: () => (changes ? change(changes) : fetchPreferences(signal)),
      patchPreferences: change
    });
    if (signal.aborted) return;
    this.isDue = Boolean(userId) && result.shouldShowWizard;
    await applyPreferences();
    if (result.loadSucceeded) writeLastUser(userId);
    if (result.remoteCompleted && userId) writeMark(userId);
    if (result.error) {
      const step = result.loadSucceeded ? 'backfill' : 'load';
      console.warn(`Failed to ${step} account onboarding preferences:`, result.error);
    }
  }

  /** Answers whether the selection was saved; otherwise the user has heard why, and the wizard stays. */
  async complete(selection: OnboardingSelection) {
    if (this.saving) return false;
    this.saving = true;
    try {
      await saveOnboardingSelection({ selection, patchPreferences: change });
      await applyPreferences();
      const userId = signedInUser();
      if (userId) writeMark(userId);
      this.isDue = false;
      return true;
    } catch (error) {
      reportFailedDeed('errors.saving', error);
      return false;
    } finally {
      this.saving = false;
    }
  }
}

export const firstRun = new FirstRun();

export const currentSelection = (): OnboardingSelection => ({
  language: language.code,
  layoutMode: workspaceModeStore.current,
  theme: themeStore.preference
});

async function fetchPreferences(signal: AbortSignal) {
  await preferences.load(signal);
  return preferences.current!;
}

async function change(changes: Parameters<typeof preferences.change>[0]) {
  await preferences.change(changes);
  return preferences.current!;
}

async function applyPreferences() {
  const wishes = preferences.current;
  if (wishes?.language) await language.choose(wishes.language);
  applyTheme(wishes?.theme);
}

/** Language and theme are chosen on the device; the layout is always the account's own. */
function changedHere(before: OnboardingSelection, now: OnboardingSelection) {
  const changes = {
    ...(before.language !== now.language && { language: now.language }),
    ...(before.theme !== now.theme && { theme: now.theme })
  };
  return Object.keys(changes).length > 0 ? changes : null;
}

const markKey = (userId: string) => `velmora:first-run:${userId}`;

/** The mark of a completed setup: what this device and the account last agreed on. */
function readMark(userId: string) {
  try {
    return JSON.parse(localStorage.getItem(markKey(userId)) ?? 'null') as OnboardingSelection | null;
  } catch {
    return null;
  }
}

function writeMark(userId: string) {
  try {
    localStorage.setItem(markKey(userId), JSON.stringify(currentSelection()));
  } catch {}
}

const lastUserKey = 'velmora:first-run-last-user';

/** Whose wishes this device took over last. */
function readLastUser() {
  try {
    return localStorage.getItem(lastUserKey);
  } catch {
    return null;
  }
}

function writeLastUser(userId: string) {
  try {
    localStorage.setItem(lastUserKey, userId);
  } catch {}
}
