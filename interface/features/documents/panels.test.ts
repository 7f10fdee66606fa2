/*
 * Exercises opening, merging, minimising and closing of document panels against the one shared
 * store, and the creation of single panels apart from it. Records go in through the store's open,
 * and the tests read back its tabs, its active id and the layer it lies above. Viewers are stood
 * in for by bare handles that only answer whether they hold edits. The prompts about edits pass
 * through the shared confirm and saving state, so those tests start a close, wait for the question
 * and answer it before they await the result.
 */
import { afterEach, expect, test } from 'vitest';
import { layers } from '#components/layers.svelte.ts';
import { confirmState } from '#core/confirm.svelte.ts';
import { whileSaving } from '#core/savings.svelte.ts';
import { createDocumentPanel, type DocumentPanelOptions } from './panel.ts';
import { documentPanels, panelLayer } from './panels.svelte.ts';

// Clearing asks nothing about edits, so a panel that still holds some can't carry over into the
// next test.
afterEach(() => documentPanels.clear());

/**
 * Opening shows the panel synchronously, so the active id is that of the record just asked for,
 * even where an earlier panel was found again.
 */
function open(id: string, type: Parameters<typeof documentPanels.open>[1] = 'sales_invoice') {
  documentPanels.open({ id }, type);
  return documentPanels._activeId!;
}
const shownRecords = () => documentPanels.tabs.map(({ item }) => item.id);

test('a record that is open already is found again as it was left', () => {
  const first = open('f1');
  documentPanels.updateTab(first, { item: { id: 'f1', status: 'sent', links: [1] } });
  open('f2');
  // Both invoice types share a family, so the key is invoice:f1 each time. The new status wins in
  // the merge, while links, absent from the new record, survive.
  documentPanels.open({ id: 'f1', status: 'storno' }, 'purchase_invoice');
  expect(documentPanels._activeId).toBe(first);
  expect(documentPanels.item).toEqual({ id: 'f1', status: 'storno', links: [1] });

  // New documents have a null key, which matches nothing, so two equal calls add two panels.
  documentPanels.open({}, 'document', { isNewDocument: true });
  documentPanels.open({}, 'document', { isNewDocument: true });
  expect(documentPanels.tabs).toHaveLength(4);

  documentPanels.open({ viewer_id: 'v1' });
  documentPanels.open({ viewer_id: 'v1' });
  expect(documentPanels.tabs).toHaveLength(5);
});

test('a changed record reaches its own family only', () => {
  open('7', 'sales_invoice');
  open('7', 'drive');
  // The default type, document, is of the same family as drive but not of the invoice with the
  // same id.
  documentPanels.updateItem({ id: '7', name: 'Novo ime.pdf', allow_mask: 15 });
  documentPanels.updateItem({ id: '7', name: 'Novije ime.pdf' });
  expect(documentPanels.tabs.map(({ item }) => item)).toEqual([
    { id: '7' },
    { id: '7', name: 'Novije ime.pdf', allow_mask: 15 }
  ]);
  expect(documentPanels.active?.title).toBe('Novije ime.pdf');
});

test('what was only looked at goes with the last panel, what holds edits waits in the bar', async () => {
  const edited = open('f1');
  documentPanels.attachViewer(edited, { hasUnsavedEdits: () => true });
  // Of 19 records, the last is shown, five stay aside and f1 stays for its edits, which makes 7.
  // Opens within one millisecond tie in lastActiveAt, so the count is certain but not which five
  // remain.
  for (let number = 2; number < 20; number += 1) open(`f${number}`);
  expect(shownRecords()).toHaveLength(7);

  await documentPanels.close(documentPanels._activeId!);
  expect(documentPanels.minimized.map(({ item }) => item.id)).toEqual(['f1']);
  expect(shownRecords()).toEqual(['f1']);
});

test.each([
  ['closing one panel', (id: string) => documentPanels.close(id)],
  ['closing all', () => documentPanels.closeAll()],
  ['leaving the company', () => documentPanels.leaveCompany()]
])('%s asks about unsaved edits', async (_deed, leave) => {
  const id = open('f1');
  documentPanels.attachViewer(id, { hasUnsavedEdits: () => true });
  // Closing all walks only minimised panels, so the panel has to be minimised before each attempt.
  documentPanels.minimize(id);

  const kept = leave(id);
  await expect.poll(() => confirmState.open).toBe(true);
  // The user sees what he is asked about.
  expect(documentPanels._activeId).toBe(id);
  await confirmState.decline();
  expect(await kept).toBe(false);
  expect(shownRecords()).toEqual(['f1']);

  documentPanels.minimize(id);
  const discarded = leave(id);
  await expect.poll(() => confirmState.open).toBe(true);
  await confirmState.confirm();
  expect(await discarded).toBe(true);
  expect(shownRecords()).toEqual([]);
});

test('whoever closes a panel while it sends is asked nothing, and stays where that fails', async () => {
  const id = open('f1');
  let isEdited = true;
  documentPanels.attachViewer(id, { hasUnsavedEdits: () => isEdited });
  void whileSaving(Promise.resolve(false), { besidePages: true });
  expect(await documentPanels.close(id)).toBe(false);

  const deed = Promise.resolve(true);
  // The flag falls once the save is done, and closing reads it again after waiting for savings, so
  // no question comes up.
  void whileSaving(deed, { besidePages: true }).then(() => (isEdited = false));
  expect(await documentPanels.close(id)).toBe(true);
  expect(confirmState.open).toBe(false);
});

test.each<[string, DocumentPanelOptions, Partial<Parameters<typeof createDocumentPanel>[0]>, object]>([
  ['opens beside the page', {}, {}, { fullscreen: false, canShare: true, readOnly: false }],
  [
    'an internal act stays as its opener wants it',
    { readOnly: true, canShare: false, fullscreen: false },
    {},
    { fullscreen: false, fullscreenExplicitlyDisabled: true, readOnly: true, canShare: false }
  ],
  [
    'two documents need the window',
    { compareWith: { id: 'b' } },
    {},
    { fullscreen: true, dedupKey: 'file:a:file:b' }
  ],
  [
    'an office document asks for its editor',
    {},
    { item: { name: 'Plate.xlsx' } },
    { officeFullscreenRequested: true }
  ],
  [
    'but not on a phone',
    {},
    { item: { name: 'Plate.xlsx' }, viewportWidth: 400 },
    { officeFullscreenRequested: false }
  ],
  [
    'nor to be read only',
    { readOnly: true, fullscreen: true },
    { item: { name: 'Plate.xlsx' } },
    { officeFullscreenRequested: false, fullscreen: false }
  ]
])('%s', (_promise, options, given, expected) => {
  // A row's values replace the defaults whole: an item given there has no id unless it names one.
  const panel = createDocumentPanel({
    item: { id: 'a' },
    runtimePlatform: 'web',
    viewportWidth: 1440,
    ...given,
    options
  });
  expect(panel).toMatchObject(expected);
});

test('an own file and a received document are two, whatever their ids', () => {
  documentPanels.open({ id: '7', name: 'Naš.pdf' });
  documentPanels.open({ id: '7', name: 'Njihov.pdf', received_share_id: 's1' });
  // Without a share id this record's source is file, while the received one's is received-file.
  documentPanels.updateItem({ id: '7', name: 'Preimenovan.pdf' });
  expect(documentPanels.tabs.map(({ item }) => item.name)).toEqual(['Preimenovan.pdf', 'Njihov.pdf']);
});

test('minimising the shown document brings back the one below', () => {
  const first = open('f1');
  const second = open('f2');
  documentPanels.minimize(second);
  expect(documentPanels._activeId).toBe(first);
  expect(documentPanels.minimized.map(({ id }) => id)).toEqual([second]);
});

test('a document opened from a dialog lies above it until the dialog is gone', () => {
  open('f1');
  expect(documentPanels.dialog).toBeUndefined();
  const dialog = Symbol('dialog');
  const { remove } = layers.add(dialog);
  open('f2');
  expect(documentPanels.dialog).toBe(dialog);
  // With the panels' own layer on top, the next open takes over the dialog of the panel still
  // active, here that of f2.
  const panels = layers.add(panelLayer);
  // Its links lead to others in the same place.
  open('f3');
  expect(documentPanels.dialog).toBe(dialog);
  remove();
  expect(documentPanels.dialog).toBeUndefined();
  // Layers are shared too and clearing the panels doesn't remove them.
  panels.remove();
});
