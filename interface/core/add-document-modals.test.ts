import { get } from 'svelte/store';
import { beforeEach, expect, test } from 'vitest';
import { addDocumentModalStore as store } from './add-document-modals.ts';

const file = new File(['x'], 'ugovor.pdf');
const opened = () =>
  Object.entries(get(store))
    .filter(([, value]) => value)
    .map(([name]) => name);

beforeEach(() => store.reset());

test('one dialog is open at a time, and a file belongs to the wizard alone', () => {
  store.openFiscalModal();
  store.openArchiveWithFile(file);
  expect(opened()).toEqual(['archiveModal', 'preloadedFile']);
  store.clearPreloadedFile();
  expect(opened()).toEqual(['archiveModal']);
  store.openArchiveWithFile(file);
  store.closeSyncModal();
  expect(opened()).toEqual(['archiveModal']);
  store.openBiznisoftModal();
  expect(opened()).toEqual(['biznisoftModal']);
});
