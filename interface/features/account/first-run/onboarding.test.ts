import { expect, test, vi } from 'vitest';
import type { AccountPreferences } from '#contract/user.ts';
import { syncOnboardingPreferences } from './onboarding.ts';

const localSelection = { language: 'de', layoutMode: 'documents', theme: 'dark' } as const;
const fresh: AccountPreferences = {
  language: null,
  layout_mode: null,
  theme: null,
  navigation: null,
  setup_completed: false
};
const done = { ...fresh, setup_completed: true };
const failure = new Error('down');

test.each([
  ['a new account', false, fresh, { shouldShowWizard: true, remoteCompleted: false }],
  ['a known account on a new device', false, done, { shouldShowWizard: false, remoteCompleted: true }],
  [
    'a completion that only the device knows',
    true,
    fresh,
    { shouldShowWizard: false, remoteCompleted: true }
  ],
  ['an account that can not be loaded', false, failure, { shouldShowWizard: false, loadSucceeded: false }]
])('%s', async (_case, locallyCompleted, stored, expected) => {
  const patchPreferences = vi.fn(async (changes: Partial<AccountPreferences>) => ({ ...fresh, ...changes }));
  const loadPreferences = async () => {
    if (stored instanceof Error) throw stored;
    return stored;
  };
  const result = await syncOnboardingPreferences({
    locallyCompleted,
    localSelection,
    loadPreferences,
    patchPreferences
  });
  expect(result).toMatchObject(expected);
  expect(patchPreferences).toHaveBeenCalledTimes(locallyCompleted ? 1 : 0);
});

test('a completion that can not be written back shows no wizard either', async () => {
  const result = await syncOnboardingPreferences({
    locallyCompleted: true,
    localSelection,
    loadPreferences: async () => fresh,
    patchPreferences: () => Promise.reject(failure)
  });
  expect(result).toMatchObject({ shouldShowWizard: false, error: failure, loadSucceeded: true });
});
