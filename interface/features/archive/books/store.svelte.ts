/*
 * Holds the company's archive books and what can be done with them, from creating one to handing
 * over its transcript. The lists read by load and loadWaiting are the shared state; the focused
 * year, its next step and the free years derive from them. Deeds that change a book reload the
 * list or adjust it, so the derived values follow. bookForm works on the same store, and both it
 * and the download synchronise a book with the archived documents.
 */
import {
  createArchiveBook,
  deleteArchiveBook,
  firstBookYear,
  getArchiveBook,
  keepTranscript,
  listArchiveBooks,
  listTranscriptIssues,
  submitTranscript,
  updateArchiveBook,
  type ArchiveBook,
  type TranscriptFixItem
} from '#contract/archive-books.ts';
import { listReviewDocuments } from '#contract/archive-review.ts';
import type { Answer } from '#contract/endpoint.ts';
import { Action } from '#core/action.svelte.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import { docTypesStore } from '#core/document-types.ts';
import { reportFailedDeed } from '#core/failures.ts';
import { localDay } from '#core/format.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { navigateTo } from '#core/navigation.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { readPersistedKey } from '#platform/persisted-keys.ts';
import { archiveAddresses } from '../addresses.ts';
import { archiveFailures } from '../failures.ts';
import { synchronise } from './synchronise.ts';
import { exportTranscript } from './transcript.ts';
import { nextStepOf, yearInFocus } from './next-step.ts';

/**
 * As the dialog holds it: the year is text, and an empty id means a book not yet created.
 */
export type BookForm = { id: string; version?: number; name: string; year: string; types: string[] };

export const thisYear = () => Number(localDay().slice(0, 4));

/** The company's archive books, one for each year. */
export class ArchiveBooks {
  /** Missing until the first answer. */
  books = $state.raw<ArchiveBook[]>();
  /** Documents whose type somebody must confirm. */
  waiting = $state.raw<Answer<typeof listReviewDocuments>>();
  /** What is wrong with a year's entries, while the list of it is open. */
  fixes = $state.raw<{ year: number; items: TranscriptFixItem[] }>();

  /**
   * Until the books are loaded this is the current year, as for a company without books.
   */
  readonly focusYear = $derived(yearInFocus(this.books ?? [], thisYear()));
  readonly focusBook = $derived(this.books?.find(({ year }) => year === this.focusYear));
  /**
   * Stays 'checking' until loadWaiting has its first answer, because the total is undefined till
   * then.
   */
  readonly nextStep = $derived(
    nextStepOf(this.focusBook, {
      currentYear: thisYear(),
      awaitingReview: this.waiting?.total
    })
  );
  /** From the first book on, also those without one; the newest first. */
  readonly years = $derived.by(() => {
    const years = (this.books ?? []).map(({ year }) => year);
    // The current year is in both lists, so they are never empty and Math.min and Math.max stay
    // finite. With books of 2023 and 2025 in the year 2026, the range is 2023 to 2026 and the
    // result 2026, 2025, 2024, 2023.
    const [first, last] = [Math.min(thisYear(), ...years), Math.max(thisYear(), ...years)];
    return Array.from({ length: last - first + 1 }, (_, index) => last - index);
  });
  /**
   * Years that can still get a book, from the current one back to firstBookYear.
   */
  readonly freeYears = $derived(
    Array.from({ length: thisYear() - firstBookYear + 1 }, (_, index) => thisYear() - index).filter(
      (year) => !this.books?.some((book) => book.year === year)
    )
  );

  load = async (signal?: AbortSignal) => {
    // The state is raw, so the page notices a new array but not a change inside the old one. If
    // the call fails, the former list stays.
    this.books = await apiClient.call(listArchiveBooks, { signal });
  };
  loadWaiting = async (signal?: AbortSignal) => {
    this.waiting = await apiClient.call(listReviewDocuments, { signal });
  };

  readonly showFixes = new Action<ArchiveBook>({
    label: 'archive.fixEntriesAction',
    icon: 'lucide:arrow-right',
    run: async ({ id, year }) => {
      const items = await apiClient.call(listTranscriptIssues, { params: { bookId: id } });
      // Set after the answer, so the year and its items change together and a failed call leaves
      // the former list in place.
      this.fixes = { year, items };
    },
    failures: archiveFailures
  });

  readonly delete = new Action<ArchiveBook>({
    label: 'common.delete',
    icon: 'lucide:trash-2',
    question: ({ year }) => ({
      title: translate('confirm.deleteTitle'),
      message: `${translate('confirm.deleteMessage')} (${translate('archive.bookOf', { values: { year } })})`,
      tone: 'danger'
    }),
    run: ({ id }) => apiClient.call(deleteArchiveBook, { params: { bookId: id } }),
    success: 'success.deleted',
    failures: archiveFailures,
    // Takes the book out of the list at hand without asking the server again. The filter makes a
    // new array, which raw state needs to be noticed.
    refreshes: ({ id }) => (this.books = this.books?.filter((book) => book.id !== id))
  });

  readonly download = new Action<ArchiveBook>({
    label: 'prepis.download',
    icon: 'lucide:download',
    run: async ({ id }) => {
      const params = { bookId: id };
      // What was archived since belongs into it, too.
      await synchronise(id);
      // Read after synchronising, since the book passed in may have older blockers and an older
      // state.
      const book = await apiClient.call(getArchiveBook, { params });
      if (book.blockers > 0) {
        // The list is reloaded first, so that the page shows the new blockers by the time the
        // failure is reported.
        await this.load();
        throw Object.assign(new Error('The book has new entries to mend'), { code: 'NOT_READY' });
      }
      // What changes while it is written makes it an old one.
      await exportTranscript(book);
      // Runs after the export has succeeded, so a failed one isn't recorded as kept. The state is
      // the one read before writing.
      await apiClient.call(keepTranscript, { params, body: { state: book.state } });
    },
    failures: archiveFailures,
    refreshes: () => this.load()
  });

  readonly submit = new Action<ArchiveBook>({
    label: 'prepis.submit',
    icon: 'lucide:lock',
    question: ({ year }) => ({
      title: translate('archive.markSubmittedNext'),
      message: translate('prepis.submitQuestion', { values: { year } })
    }),
    run: async ({ year }) => {
      try {
        // Addressed by the year, not by the book's id.
        await apiClient.call(submitTranscript, { params: { year: String(year) } });
      } catch (error) {
        // Somebody may have changed the book, or handed it over.
        await this.load();
        // Thrown again so that the action still counts as failed and its success message isn't
        // shown.
        throw error;
      }
    },
    success: 'prepis.submitted',
    failures: archiveFailures,
    refreshes: () => this.load()
  });
}

/** A book takes all types that the company has, unless somebody leaves some out. */
export async function newBook(year: number): Promise<BookForm> {
  const groups = await docTypesStore.get();
  if (!groups) throw new Error('The document types could not be loaded');
  // The types come in groups; the form needs one flat list of their ids.
  const types = [...groups.values()].flat();
  return { id: '', name: '', year: String(year), types: types.map(({ id }) => id) };
}

/**
 * The server keeps the types as JSON text: '["t1"]' becomes ['t1'], and ids that are numbers
 * become strings. The form's send writes the list back as JSON.
 */
export const formOf = ({ id, version, name, year, document_types: types }: ArchiveBook): BookForm => ({
  id,
  version,
  name,
  year: String(year),
  types: (JSON.parse(types) as unknown[]).map(String)
});

export function bookForm(books: ArchiveBooks) {
  // The form's own id stays empty for a new book, so send leaves the created one here for done to
  // open.
  let createdId = '';
  return new DialogForm<BookForm>(
    { id: '', name: '', year: '', types: [] },
    {
      findFault: ({ id, name, year, types }) => {
        // A new book may lack a name, because send makes one from the year.
        if (id && !name.trim()) return { field: 'name', text: 'forms.requiredField' };
        // Written as a negation so that NaN is refused as well: 'abc' isn't at least
        // firstBookYear, and neither is an empty year, which becomes 0.
        if (!(Number(year) >= firstBookYear)) return { field: 'year', text: 'forms.requiredField' };
        return types.length === 0 ? { field: 'types', text: 'forms.requiredField' } : undefined;
      },
      send: async ({ id, version, name, year, types }, operation_id) => {
        const body = {
          // The name of a legal register is Serbian in every language.
          name: id ? name : `Arhivska knjiga ${year}`,
          year: Number(year),
          document_types: JSON.stringify(types),
          company_id: readPersistedKey('company_id') ?? '',
          operation_id
        };
        if (id)
          return apiClient.call(updateArchiveBook, { params: { bookId: id }, body: { ...body, version } });
        const created = await apiClient.call(createArchiveBook, { body }).catch(async (error: unknown) => {
          // A colleague may have begun the same year.
          await books.load();
          // The reload is for the list behind the dialog; the save itself still has to fail.
          throw error;
        });
        createdId = created.id;
        // The dialog stays until the book is filled. Closed sooner, it would leave a list without the new book behind.
        await synchronise(createdId).catch((error: unknown) => reportFailedDeed('errors.syncError', error));
        return created;
      },
      failures: archiveFailures,
      done: async ({ id }) => {
        // The form's id: an edited book refreshes the list, a new one is opened on its own page.
        if (id) {
          reportSuccess('success.updated');
          return books.load();
        }
        await navigateTo(archiveAddresses.book(createdId));
      },
      record: {
        read: async ({ id: bookId }) => formOf(await apiClient.call(getArchiveBook, { params: { bookId } })),
        labels: { name: 'common.name', year: 'archive.yearColumn', types: 'archive.documentTypes' }
      }
    }
  );
}
