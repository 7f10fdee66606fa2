/*
 * Checks how the edit counter behaves when saving, typing and closing overlap. Each test plays the
 * host through the `onsave` callback, which resolves or rejects the save itself, and the
 * confirmation dialog is replaced so that its answers and calls can be controlled.
 */
import { expect, test, vi } from 'vitest';
import type { EditorSaveRequest } from './preview/editors.ts';
import { Edits } from './edits.svelte.ts';

/**
 * Vitest moves vi.mock above the imports, so the function that its factory uses has to be hoisted
 * as well.
 */
const confirmDialog = vi.hoisted(() => vi.fn<() => Promise<boolean>>());
vi.mock('#core/confirm.svelte.ts', () => ({ confirmDialog }));

const write = () => Promise.resolve(new Uint8Array([1]));

test('what is typed during a save is still unsaved, and a failed save can be repeated', async () => {
  const edits = new Edits();
  edits.add();
  // The count was taken before this callback runs. The save stores 1 while the edit here makes it
  // 2, so one change stays unsaved.
  await edits.save(write, 'Ugovor.docx', ({ resolve }) => {
    edits.add();
    resolve!();
  });
  expect(edits.isUnsaved).toBe(true);

  const failing = edits.save(write, 'Ugovor.docx', ({ reject }) => reject!(new Error('offline')));
  await expect(failing).rejects.toThrow('offline');
  expect([edits.saving, edits.isOutdated]).toEqual(['failed', false]);

  await edits.save(write, 'Ugovor.docx', ({ resolve }) => resolve!());
  expect([edits.saving, edits.isUnsaved]).toEqual([undefined, false]);
});

test('who saves again while a save runs has all that he typed stored', async () => {
  const edits = new Edits();
  edits.add();
  const stored: number[] = [];
  await edits.save(write, 'Ugovor.docx', ({ resolve }) => {
    // push returns the new length, so only the first round types and asks again. The wish makes
    // the running save go round once more, hence two stored versions.
    if (stored.push(1) === 1) {
      edits.add();
      edits.noteWish();
    }
    resolve!();
  });
  expect([stored.length, edits.isUnsaved]).toEqual([2, false]);
});

test('after a conflict the editor is outdated, and who has a copy may close it', async () => {
  const edits = new Edits();
  const refuse = ({ reject }: EditorSaveRequest) =>
    reject!(Object.assign(new Error('moved'), { code: 'REVISION_CONFLICT' }));
  edits.add();
  await expect(edits.save(write, 'Ugovor.docx', refuse)).rejects.toThrow('moved');
  expect(edits.isOutdated).toBe(true);
  // A copy counts only because the save has failed. It marks the current count as given up, so
  // closing needs no question although the edits are still unsaved.
  edits.noteCopy();
  expect(await edits.mayClose()).toBe(true);
  expect(confirmDialog).not.toHaveBeenCalled();
});

test('who saves and closes at once is not asked', async () => {
  const edits = new Edits();
  edits.add();
  // The 20 ms are far below the wait that closing allows a running save, so by the time it looks,
  // everything is stored.
  const saved = edits.save(write, 'Ugovor.docx', ({ resolve }) => void setTimeout(resolve!, 20));
  expect(await edits.mayClose()).toBe(true);
  await saved;
  expect(confirmDialog).not.toHaveBeenCalled();
});

test('closing asks once for each state of the document', async () => {
  const edits = new Edits();
  expect(await edits.mayClose()).toBe(true);
  edits.add();

  confirmDialog.mockResolvedValueOnce(false);
  // Both calls share one open question, so one mocked answer serves the two.
  expect(await Promise.all([edits.mayClose(), edits.mayClose()])).toEqual([false, false]);
  expect(confirmDialog).toHaveBeenCalledTimes(1);

  // An edit made while the dialog is open makes the count 2, but the user agreed to lose only what
  // stood at 1. The agreement is void.
  confirmDialog.mockImplementationOnce(async () => {
    edits.add();
    return true;
  });
  expect(await edits.mayClose()).toBe(false);

  // One answer is enough for two calls: the first agreement is remembered for count 2. That makes
  // three dialogs in all.
  confirmDialog.mockResolvedValueOnce(true);
  expect([await edits.mayClose(), await edits.mayClose()]).toEqual([true, true]);
  expect(confirmDialog).toHaveBeenCalledTimes(3);
});
