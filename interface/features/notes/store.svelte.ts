import { listNotes, type Note } from '#contract/notes.ts';
import { foldLetters } from '#domain/search-text.ts';
import { companyStore } from '#core/company-store.svelte.ts';
import { reportFailure } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { createRequestScope, requestScopeKey } from '#core/request-scope.ts';

/** The notes of the active company, for the board and the side panel alike. */
class NotesStore {
  #loaded = $state.raw<{ companyId: string | null; notes: Note[] }>({ companyId: null, notes: [] });
  failed = $state(false);

  /** Nothing of this company is known yet. */
  readonly loading = $derived(!this.failed && this.#loaded.companyId !== companyStore.id);
  readonly notes = $derived(this.#loaded.companyId === companyStore.id ? this.#loaded.notes : []);

  readonly #requests = createRequestScope(requestScopeKey);

  load = async () => {
    const companyId = companyStore.id;
    if (!companyId) return;
    const { signal, isCurrent } = this.#requests.begin();
    this.failed = false;
    try {
      const notes = await apiClient.call(listNotes, { params: { companyId }, signal });
      if (isCurrent()) this.#loaded = { companyId, notes };
    } catch (error) {
      if (!isCurrent()) return;
      // Notes that are already shown stay; without any, the page itself says what happened.
      if (this.#loaded.companyId === companyId) reportFailure(error);
      else this.failed = true;
    }
  };
}

export const notesStore = new NotesStore();

/** Notes that hold every word of the search, in title, text or author. */
export function searchNotes(notes: Note[], search: string) {
  const words = foldLetters(search).split(/\s+/).filter(Boolean);
  if (words.length === 0) return notes;
  return notes.filter(({ title, text, author_name }) => {
    const content = foldLetters(`${title} ${text} ${author_name}`);
    return words.every((word) => content.includes(word));
  });
}
