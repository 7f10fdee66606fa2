import { beforeEach, expect, test, vi } from 'vitest';
import { memoryStorage } from './storage.double.ts';

async function startPage({ desktop = false } = {}) {
  vi.resetModules();
  vi.stubGlobal('__VELMORA_CONFIG__', { isDesktop: desktop });
  return import('./persisted-keys.ts');
}

beforeEach(() => {
  vi.stubGlobal('localStorage', memoryStorage());
  vi.stubGlobal('sessionStorage', memoryStorage());
});

test('a tab keeps its own company, a new tab starts with that of the tab in use', async () => {
  const page = await startPage();
  page.writePersistedKey('company_id', 'a');
  const firstTab = sessionStorage;
  vi.stubGlobal('sessionStorage', memoryStorage());
  expect(page.readPersistedKey('company_id')).toBe('a');
  page.writePersistedKey('company_id', 'b');
  vi.stubGlobal('sessionStorage', firstTab);
  expect(page.readPersistedKey('company_id')).toBe('a');
  page.passOnToNewTabs();
  vi.stubGlobal('sessionStorage', memoryStorage());
  expect(page.readPersistedKey('company_id')).toBe('a');
});

test('a value of an earlier version moves to the default, which wins where both exist', async () => {
  const page = await startPage();
  localStorage.setItem('company_id', 'old');
  expect(page.readPersistedKey('company_id')).toBe('old');
  expect(localStorage.getItem('company_id')).toBeNull();
  expect(sessionStorage.getItem('company_id')).toBe('old');

  sessionStorage.removeItem('company_id');
  localStorage.setItem('company_id', 'older');
  expect(page.readPersistedKey('company_id')).toBe('old');
});

test.each([{ desktop: false }, { desktop: true }])('null removes a value for good (%o)', async (host) => {
  const page = await startPage(host);
  page.writePersistedKey('region', 'eu');
  page.writePersistedKey('region', null);
  expect(page.readPersistedKey('region')).toBeNull();
  expect(page.persistedKeyGeneration()).toBe(2);
});

test('forgetting keeps the default unless it is to go too', async () => {
  const page = await startPage();
  page.writePersistedKey('company_id', 'a');
  page.forgetPersistedKey('company_id');
  expect(page.readPersistedKey('company_id')).toBe('a');
  page.forgetPersistedKey('company_id', { forgetDefault: true });
  expect(page.readPersistedKey('company_id')).toBeNull();
});

test('the generation rises only for another company, region or user', async () => {
  const page = await startPage();
  page.writePersistedKey('company_id', 7);
  page.writePersistedKey('company_id', '7');
  page.writePersistedKey('permissions', '{}');
  expect(page.persistedKeyGeneration()).toBe(1);
});

test('forbidden storage reads as nothing and never throws', async () => {
  const page = await startPage();
  vi.stubGlobal('localStorage', undefined);
  vi.stubGlobal('sessionStorage', undefined);
  page.writePersistedKey('user', '{}');
  expect(page.readPersistedKey('user')).toBeNull();
});
