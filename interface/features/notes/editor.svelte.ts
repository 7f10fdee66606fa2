import { isAxiosError } from 'axios';
import { createNote, deleteNote, updateNote, type Note, type NoteForm } from '#contract/notes.ts';
import { Action } from '#core/action.svelte.ts';
import { coreApi } from '#core/core-api.ts';
import { reportFailure, type FailureTexts } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { FormChanges } from '#core/leave-guard.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { notesStore } from './store.svelte.ts';

const noteFailures = { VERSION_CONFLICT: 'notes.changedMeanwhile' } satisfies FailureTexts;
const emptyForm: NoteForm = { title: '', text: '', color: 'blue' };

/** The form in which a note is written, new or not. */
export class NoteEditor {
  isOpen = $state(false);
  editing = $state.raw<Note>();
  form = $state({ ...emptyForm });
  saving = $state(false);

  readonly canSave = $derived(Boolean(this.form.title.trim()));

  /** Tells the service that a repeated save is the same note. */
  #operationId = '';
  readonly #changes = new FormChanges(() => this.form);
  /** None once the user has heard that somebody else changed the note: his next save counts. */
  #seenVersion: number | undefined;

  openNew() {
    this.editing = undefined;
    this.form = { ...emptyForm };
    this.#operationId = crypto.randomUUID();
    this.#open();
  }

  openNote(note: Note) {
    const { title, text, color } = note;
    this.editing = note;
    this.form = { title, text, color };
    this.#seenVersion = note.version;
    this.#open();
  }

  #open() {
    this.#changes.start();
    this.isOpen = true;
  }

  isChanged = () => this.isOpen && this.#changes.exist();
  mayClose = () => !this.saving && this.#changes.mayBeLost();

  leave = async () => {
    if (await this.mayClose()) this.close();
  };

  close() {
    this.isOpen = false;
    this.editing = undefined;
  }

  async save() {
    const companyId = coreApi.getCompanyID();
    if (this.saving || !this.canSave || !companyId) return;
    this.saving = true;
    const form = { ...this.form, title: this.form.title.trim() };
    try {
      if (this.editing) await update(companyId, this.editing.id, form, this.#seenVersion);
      else await this.#create(companyId, form);
      reportSuccess(this.editing ? 'notes.updated' : 'notes.created');
      this.close();
      await notesStore.load();
    } catch (error) {
      if (isAxiosError(error) && error.response?.status === 409) this.#seenVersion = undefined;
      reportFailure(error, noteFailures);
    } finally {
      this.saving = false;
    }
  }

  async #create(companyId: string, form: NoteForm) {
    const body = { ...form, operation_id: this.#operationId };
    const note = await apiClient.call(createNote, { params: { companyId }, body });
    // An earlier try may have been saved although its answer was lost. What was typed since must arrive too.
    const isSame = note.title === form.title && note.text === form.text && note.color === form.color;
    if (!isSame) await update(companyId, note.id, form);
  }
}

async function update(companyId: string, noteId: string, form: NoteForm, version?: number) {
  await apiClient.call(updateNote, { params: { companyId, noteId }, body: { ...form, version } });
}

export const deleteNoteAction = new Action<Note>({
  label: 'common.delete',
  icon: 'lucide:trash-2',
  question: ({ title }) => ({
    title: translate('notes.deleteQuestion', { values: { title } }),
    danger: true
  }),
  success: 'notes.deleted',
  run: ({ id }) =>
    apiClient.call(deleteNote, { params: { companyId: coreApi.getCompanyID() ?? '', noteId: id } }),
  refreshes: notesStore.load
});
