import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { downloadDriveNode, openEditSession, saveNodeContent } from '#contract/drive-files.ts';
import { useAnswers } from '#core/answers.double.ts';
import { refused } from '#core/refused-request.double.ts';
import { documentPanels } from '../panels.svelte.ts';
import type { DocumentRecord } from '../record.ts';
import { editors } from './editors.ts';
import { PreviewStore } from './store.svelte.ts';

const service = useAnswers();
const item = { id: '7', isDir: false, name: 'Ugovor.docx', size_bytes: 9, allow_mask: 3 };
const node = (record: DocumentRecord) => ({ ...record, workspace: { id: '1' } });

function openPanel(record: DocumentRecord = item, options = {}) {
  documentPanels.open(record, 'drive', options);
  const id = documentPanels._activeId!;
  const panel = () => documentPanels.tabs.find((tab) => tab.id === id)!;
  return { panel, preview: new PreviewStore(() => ({ ...panel(), isOpen: panel() !== undefined })) };
}

/** The content of now may be another one than the list that opened the panel knows of. */
beforeEach(() => {
  vi.spyOn(console, 'error').mockImplementation(() => {});
  editors.word = { load: async () => ({}) as never };
  service.answerTo(
    downloadDriveNode,
    ({ query }) => new Blob([`revizija ${query?.expected_revision ?? 'poslednja'}`])
  );
  service.answerTo(openEditSession, () => ({ content_revision: '5', node: node(item) }));
  service.answerTo(saveNodeContent, () => ({ content_revision: '6', node: node(item) }));
});
afterEach(() => {
  delete editors.word;
  documentPanels.clear();
  service.reset();
});

const { signal } = new AbortController();

test('an editor opens by itself once the panel fills the window, on the content of its session', async () => {
  const { preview, panel } = openPanel();
  await preview.open(signal);
  expect(preview.modes).toEqual(['word']);
  await Promise.all([preview.edit('word'), preview.edit('word')]);
  expect(service.callsOf(openEditSession)).toHaveLength(1);
  expect(panel().fullscreen).toBe(true);
  expect(await preview.editing!.file.text()).toBe('revizija 5');

  const resolve = vi.fn();
  await preview.save({ buffer: new Uint8Array([1]), resolve });
  expect(resolve).toHaveBeenCalledOnce();
  expect(service.callsOf(saveNodeContent)).toMatchObject([{ body: { expected_revision: '5' } }]);
  expect(preview.editing, 'the editor stays as it is').toBeDefined();
  preview.leaveEditor();
  expect(panel().fullscreen).toBe(false);
  expect(preview.content!.file.size).toBe(1);
});

test.each([
  [{ ...item, allow_mask: 1 }, {}],
  [{ ...item, is_generated: true }, {}],
  [item, { readOnly: true }],
  [{ ...item, isDir: undefined, received_share_id: 's' }, {}]
])('%j with %j is only read', async (record, options) => {
  const { preview } = openPanel(record, options);
  await preview.open(signal);
  expect(preview.modes).toEqual([]);
});

test('a second save waits for the first, and a conflict reaches the editor with its code', async () => {
  const { preview } = openPanel();
  await preview.open(signal);
  await preview.edit('word');
  const { promise, resolve: answer } = Promise.withResolvers<void>();
  service.answerTo(saveNodeContent, async () => {
    await promise;
    throw refused(409, { code: 'REVISION_CONFLICT' });
  });
  const [first, second] = [vi.fn(), vi.fn()];
  const buffer = new Uint8Array([1]);
  const saving = preview.save({ buffer, reject: first });
  await preview.save({ buffer, reject: second });
  expect(second.mock.lastCall).toMatchObject([{ message: 'A Word document save is already in progress.' }]);
  answer();
  await saving;
  expect(first.mock.lastCall).toMatchObject([{ code: 'REVISION_CONFLICT' }]);
});

test('what arrives after the panel has another record is dropped', async () => {
  const { preview, panel } = openPanel();
  const { promise, resolve: answer } = Promise.withResolvers<Blob>();
  service.answerTo(downloadDriveNode, () => promise);
  const opening = preview.open(signal);
  documentPanels.updateTab(panel().id, { item: { ...item, id: '8' } });
  answer(new Blob(['stari']));
  await opening;
  expect(preview.content).toBeUndefined();
});

test('a value is shown in the version in which it was read, and in the newest where that is gone', async () => {
  const assuranceContentTarget = { content_version_id: '2' };
  const { preview } = openPanel({ ...item, content_revision: '5' }, { assuranceContentTarget });
  await preview.open(signal);
  expect(await preview.content!.file.text()).toBe('revizija 2');
  expect(preview.content).toMatchObject({ isOlder: true, revision: '2' });

  service.answerTo(downloadDriveNode, ({ query }) => {
    if (query?.expected_revision) throw refused(409, { code: 'REVISION_CONFLICT' });
    return new Blob(['revizija poslednja']);
  });
  await preview.open(signal);
  expect(await preview.content!.file.text()).toBe('revizija poslednja');
  expect(preview.content!.isOlder).toBeUndefined();
});

test('a document that is asked about first doesn’t wait for the one that was loading before it', async () => {
  const { preview } = openPanel();
  service.answerTo(downloadDriveNode, () => new Promise<never>(() => {}));
  const earlier = new AbortController();
  void preview.open(earlier.signal);
  earlier.abort();
  documentPanels.replaceActive({ ...item, id: '8', size_bytes: 1e9 }, 'drive');
  await preview.open(signal);
  expect([preview.decision!.action, preview.isLoading]).toEqual(['confirm', false]);
});
