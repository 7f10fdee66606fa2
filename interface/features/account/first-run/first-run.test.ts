import { expect, test, vi } from 'vitest';
import { changePreferences, getPreferences, type AccountPreferences } from '#contract/user.ts';
import { useAnswers } from '#core/answers.double.ts';
import { applyTheme, themeStore } from '#core/theme.svelte.ts';
import { signedInUser, tokenStore } from '#core/tokens.svelte.ts';
import { memoryStorage } from '#platform/storage.double.ts';
import { firstRun } from './first-run.svelte.ts';

vi.stubGlobal('localStorage', memoryStorage());
const root = { classList: { toggle: () => {} }, dataset: {}, style: {} };
vi.stubGlobal('document', { documentElement: root });

const { answerTo } = useAnswers();

async function signIn(user: string) {
  tokenStore.access = `.${btoa(JSON.stringify({ user_id: user }))}.`;
  await firstRun.check(new AbortController().signal);
}

test('who shares a browser changes nobody else’s theme, but his own wherever he is', async () => {
  const account = (theme: 'light' | 'dark'): AccountPreferences => ({
    language: 'sr',
    layout_mode: 'business',
    theme,
    navigation: null,
    setup_completed: true
  });
  const accounts: Record<string, AccountPreferences> = { vera: account('light'), ivan: account('dark') };
  answerTo(getPreferences, () => accounts[signedInUser()]);
  answerTo(
    changePreferences,
    ({ body }) => (accounts[signedInUser()] = { ...accounts[signedInUser()]!, ...body })
  );

  for (const user of ['vera', 'ivan', 'vera']) await signIn(user);
  expect(accounts.vera!.theme).toBe('light');
  expect(themeStore.preference).toBe('light');

  applyTheme('dark');
  await signIn('vera');
  expect(accounts.vera!.theme).toBe('dark');

  localStorage.removeItem('velmora:first-run-last-user');
  applyTheme('light');
  await signIn('vera');
  expect(accounts.vera!.theme, 'where an earlier version has noted nobody').toBe('light');
});
