import { beforeEach, expect, test, vi } from 'vitest';
import { createNote, listNotes, updateNote, type Note } from '#contract/notes.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { coreApi } from '#core/core-api.ts';
import { refused } from '#core/refused-request.double.ts';
import { useAnswers } from '#core/answers.double.ts';
import { toastStore } from '#core/toasts.svelte.ts';
import { NoteEditor } from './editor.svelte.ts';
import { notesStore, searchNotes } from './store.svelte.ts';

const { answerTo, callsOf, loseNextAnswer, reset } = useAnswers();

const note = (id: string, changes: Partial<Note> = {}): Note => ({
  id,
  title: 'Ključ',
  text: 'Kod portira',
  color: 'blue',
  author_name: 'Nikola Đukić',
  created_at: '2025-05-28T10:00:00.000Z',
  updated_at: '2025-05-28T10:00:00.000Z',
  version: 1,
  ...changes
});

beforeEach(() => {
  vi.spyOn(coreApi, 'getCompanyID').mockReturnValue('c1');
  vi.spyOn(console, 'error').mockReturnValue();
  companyStore.id = 'c1';
  reset();
  answerTo(listNotes, () => [note('a')]);
  toastStore.shown = [];
});

test.each([
  ['kljuc', ['a']],
  ['DJUKIC portira', ['a', 'b']],
  ['ključ toner', []],
  ['  ', ['a', 'b']]
])('a search for "%s" finds %j', (search, found) => {
  const notes = [note('a'), note('b', { title: 'Kapija' })];
  expect(searchNotes(notes, search).map(({ id }) => id)).toEqual(found);
});

test('notes of another company are never shown, nor taken for an empty board', async () => {
  await notesStore.load();
  expect(notesStore.notes).toHaveLength(1);
  companyStore.id = 'c2';
  expect([notesStore.notes, notesStore.loading]).toEqual([[], true]);
  answerTo(listNotes, () => Promise.reject(refused(503)));
  await notesStore.load();
  expect([notesStore.failed, notesStore.loading]).toEqual([true, false]);
});

test('a save whose answer was lost is repeated as the same note, with what was typed since', async () => {
  const editor = new NoteEditor();
  editor.openNew();
  editor.form.title = 'Ključ';
  answerTo(createNote, () => note('a', { text: '' }));
  answerTo(updateNote, () => note('a'));
  loseNextAnswer();
  await editor.save();
  expect([editor.isOpen, editor.form.title]).toEqual([true, 'Ključ']);

  editor.form.text = 'Kod Nikole';
  await editor.save();
  const bodies = callsOf(createNote).map(({ body }) => body);
  expect(new Set(bodies.map(({ operation_id }) => operation_id)).size).toBe(1);
  expect(callsOf(updateNote)).toMatchObject([{ params: { noteId: 'a' }, body: { text: 'Kod Nikole' } }]);
  expect(editor.isOpen).toBe(false);
  expect(toastStore.shown).toMatchObject([{ message: 'notes.created' }]);
});
