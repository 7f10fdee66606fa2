import { beforeEach, expect, test } from 'vitest';
import type { ContextFiles, HandedOverItem } from '#contract/bridge.ts';
import { toastStore } from '#core/toasts.svelte.ts';
import { platformProvider } from '#platform/provider.ts';
import { toDraft } from './drafts.ts';
import { mediaTypeOf } from './file-types.ts';
import { IntakeRun } from './run.svelte.ts';
import { contextFilesIntakeStore as store } from './store.svelte.ts';

test.each([
  ['report.final.pdf', 'report.final', 'application/pdf'],
  ['README', 'README', 'application/pdf'],
  ['archive.', 'archive.', 'application/octet-stream'],
  ['slika.JPG', 'slika', 'image/jpeg']
])('%s is archived as "%s", of type %s', (fileName, name, type) => {
  expect(toDraft(new File([], fileName))).toMatchObject({ name, originalName: fileName });
  expect(mediaTypeOf(fileName)).toBe(type);
});

const item = (name: string): HandedOverItem => ({ id: name, name });
let answers: ((read: ContextFiles) => void)[];

beforeEach(() => {
  store.reset();
  toastStore.shown = [];
  answers = [];
  Object.assign(platformProvider.handedOver, {
    readContextFiles: () => new Promise((resolve) => answers.push(resolve))
  });
});

const found = (name: string) => ({
  name,
  path: name,
  buffer: new Uint8Array(2),
  size: 2,
  modified: 1_000_000
});

test('only the answer for what was handed over last fills the dialog', async () => {
  store.setPaths([item('a.pdf')]);
  const first = store.read();
  store.setPaths([item('a.pdf'), item('b.pdf')]);
  const second = store.read();
  // One of them was handed over twice.
  answers[1]!({ results: [found('a.pdf'), found('b.pdf'), found('a.pdf')], skipped: [] });
  await second;
  answers[0]!({ results: [found('a.pdf')], skipped: [] });
  await first;
  expect(store.files.map(({ file }) => file.type)).toEqual(['application/pdf', 'application/pdf']);
  // By this the question about equal names says which one is newer.
  expect(store.files[0]!.file.lastModified).toBe(1_000_000);
  expect(store.loading).toBe(false);
});

test('where nothing can be taken in, the dialog closes and says why', async () => {
  store.setPaths([item('a')]);
  const reading = store.read();
  answers[0]!({ results: [], skipped: [{ name: 'a', path: 'a', reason: 'SYMLINK' }] });
  await reading;
  expect(store.open).toBe(false);
  expect(toastStore.shown).toHaveLength(1);
});

test('a file that fails is named and holds up no other', async () => {
  const run = new IntakeRun();
  const failed = await run.start(['a', 'b', 'c'], String, async (name) => {
    if (name === 'b') throw new Error('refused');
  });
  expect(failed).toEqual(['b']);
  expect(run.results).toMatchObject({ success: 2, failed: 1, errors: [{ name: 'b' }] });
  expect(run.progress.current).toBe(3);
});
