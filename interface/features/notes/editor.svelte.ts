import { createNote, deleteNote, listNotes, updateNote, type Note, type NoteForm } from '#contract/notes.ts';
import { Action } from '#core/action.svelte.ts';
import { coreApi } from '#core/core-api.ts';
import { reportFailure, type FailureTexts } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { RecordEditor, type Place } from '#core/record-editor.svelte.ts';
import { notesStore } from './store.svelte.ts';

const noteFailures = { VERSION_CONFLICT: 'errors.recordChangedMeanwhile' } satisfies FailureTexts;
const emptyForm: NoteForm = { title: '', text: '', color: 'blue' };
const formOf = ({ title, text, color }: Note): NoteForm => ({ title, text, color });

/** The form in which a note is written, new or not. */
export class NoteEditor extends RecordEditor<NoteForm, Note> {
  readonly canSave = $derived(Boolean(this.form.title.trim()));

  constructor(place?: Place) {
    super(
      emptyForm,
      {
        create: (body) => apiClient.call(createNote, { body }),
        update: (noteId, body) => apiClient.call(updateNote, { params: { noteId }, body })
      },
      {
        formOf,
        read: async (id) => (await apiClient.call(listNotes)).find((note) => note.id === id),
        labels: { title: 'notes.noteTitle', text: 'notes.text', color: 'colors.label' }
      },
      place
    );
  }

  openNew() {
    this.open({ ...emptyForm });
  }

  openNote(note: Note) {
    this.openRecord(note);
  }

  async save() {
    if (this.isSaving || !this.canSave || !coreApi.getCompanyID()) return;
    const note = { ...this.form, title: this.form.title.trim() };
    try {
      await this.store(note, this.editing ? 'notes.updated' : 'notes.created', notesStore.load);
    } catch (error) {
      this.failure.keep(reportFailure(error, noteFailures));
    }
  }
}

export const deleteNoteAction = new Action<Note>({
  label: 'common.delete',
  icon: 'lucide:trash-2',
  question: ({ title }) => ({
    title: translate('notes.deleteQuestion', { values: { title } }),
    danger: true
  }),
  success: 'notes.deleted',
  run: ({ id }) => apiClient.call(deleteNote, { params: { noteId: id } }),
  refreshes: notesStore.load
});
