import { expect, test, vi } from 'vitest';

await vi.hoisted(async () => {
  const { memoryStorage } = await import('#platform/storage.double.ts');
  Object.assign(globalThis, { sessionStorage: memoryStorage(), localStorage: memoryStorage() });
});

import { apiClient } from '#core/http.ts';
import { writePersistedKey } from '#platform/persisted-keys.ts';
import { SellableEditor } from './editor.svelte.ts';
import { Catalogue } from './store.svelte.ts';

test('a new article has the company’s currency, also when that is known later than its form', async () => {
  writePersistedKey('company_id', 'c1');
  vi.spyOn(apiClient, 'call').mockResolvedValue({ default_currency: 'EUR' });
  const editor = new SellableEditor(new Catalogue());
  const opening = editor.openNew();
  expect(editor).toMatchObject({ isOpen: true, form: { currency: 'RSD' } });
  await opening;
  expect(editor.form.currency).toBe('EUR');
  expect(editor.isChanged()).toBe(false);
});
