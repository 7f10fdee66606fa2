/*
 * Holds one archive book, its paged entries and the actions on them. The book and the disposal
 * records come from load, while the entries and their sums come from the server list, so most
 * changes reload both. Synchronising, deleting and assigning go through ask, which also refreshes
 * the page when the service answers that something is gone or in conflict. The selection is
 * cleared after these three, as it may name entries that no longer exist or have changed.
 */
import {
  assignDisposal,
  deleteBookEntries,
  entryColumns,
  getArchiveBook,
  getBookEntry,
  listBookEntries,
  listDisposals,
  unlockYear,
  type ArchiveBook,
  type ArchiveBookEntry,
  type Zapisnik
} from '#contract/archive-books.ts';
import { Action } from '#core/action.svelte.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import { reportFailure, statusOf } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';
import { ServerList } from '#components/table/server-list.svelte.ts';
import { archiveFailures } from '../failures.ts';
import { exportBook } from './export-book.ts';
import { synchronise } from './synchronise.ts';

export type Shown = 'all' | 'mending' | 'paper' | 'electronic';

/** By these an entry is known that has another id. */
const sameMaterial = ['sadrzaj', 'godina_nastanka', 'elektronski', 'izvor', 'lokacija', 'skladiste'] as const;

/** One year's archive book with its entries. */
export class OpenBook {
  readonly id: string;
  /** Missing until the first answer. */
  book = $state.raw<ArchiveBook>();
  records = $state.raw<Zapisnik[]>([]);
  /**
   * Replaced with each loaded page of entries, not by load.
   */
  sums = $state.raw({ paper: 0, documents: 0 });
  readonly entries: ServerList<ArchiveBookEntry, { show: Shown }>;
  /**
   * Follows from the date of submission alone, so it changes when the book is loaded again.
   */
  readonly isLocked = $derived(Boolean(this.book?.submitted_at));
  /** Of a hundred entries, how many can be handed over as they are; never 100 while one can't, or a document lacks. */
  readonly readiness = $derived.by(() => {
    const { entry_count: count = 0, blockers = 0, unlisted = 0 } = this.book ?? {};
    // Rounded down, so 199 ready entries of 200 give 99 and not 100. An empty book counts as 0,
    // which also avoids dividing by zero.
    const share = count === 0 ? 0 : Math.floor((100 * (count - blockers)) / count);
    return unlisted > 0 ? Math.min(share, 99) : share;
  });

  constructor(id: string, show: Shown) {
    this.id = id;
    this.entries = new ServerList({
      name: `archive-book-${id}`,
      noFilters: { show: 'all' as Shown },
      sorts: entryColumns,
      start: { sort: { column: 'redni_broj', direction: 'asc' } },
      // Whatever the answer holds besides the rows and the total is taken as the sums.
      load: async ({ page, perPage, search, sort, filters }, signal) => {
        const { items, total, ...sums } = await apiClient.call(listBookEntries, {
          params: { bookId: id },
          query: {
            page,
            per_page: perPage,
            search,
            show: filters.show,
            sort: entryColumns.find((column) => column === sort?.column),
            direction: sort?.direction
          },
          signal
        });
        this.sums = sums;
        return { rows: items, total };
      },
      failures: archiveFailures
    });
    // The filter handed in applies only where the list has not recalled a state of its own.
    if (!this.entries.isRecalled) this.entries.filters = { show };
  }

  load = async (signal?: AbortSignal) => {
    // Both are awaited before either is stored, so if one fails the page keeps its former book and
    // records together.
    const [book, records] = await Promise.all([
      apiClient.call(getArchiveBook, { params: { bookId: this.id }, signal }),
      apiClient.call(listDisposals, { signal })
    ]);
    this.book = book;
    this.records = records;
  };

  find = (entryId: string, signal: AbortSignal) =>
    apiClient.call(getBookEntry, { params: { entryId }, signal });

  /** The entry after a synchronisation. Of one that was deleted before, a new one may list the documents. */
  findAgain = async (entry: ArchiveBookEntry) => {
    try {
      return await apiClient.call(getBookEntry, { params: { entryId: entry.id } });
    } catch (error) {
      // Only a missing entry leads on to the search; any other failure goes to the caller.
      if (statusOf(error) !== 404) throw error;
    }
    // Searches the whole book by the first 200 characters of the content and looks through at most
    // 100 hits.
    const { items } = await apiClient.call(listBookEntries, {
      params: { bookId: this.id },
      query: { page: 1, per_page: 100, search: entry.sadrzaj.slice(0, 200), show: 'all' }
    });
    // The search is loose, so all six fields must agree; without such an entry the result is
    // undefined.
    return items.find((other) => sameMaterial.every((key) => other[key] === entry[key]));
  };

  reload = () => Promise.all([this.load(), this.entries.load()]);

  /** Where somebody else has changed or closed the book meanwhile, the page shows how it stands now. */
  ask = async <Result>(work: Promise<Result>) => {
    try {
      return await work;
    } catch (error) {
      if ([404, 409].includes(statusOf(error) ?? 0)) {
        // Not awaited: the caller gets the original error at once, and a failing reload is
        // reported by itself.
        this.reload().catch(reportFailure);
      }
      // Thrown on, so that the action or dialog that asked still learns of the failure.
      throw error;
    }
  };

  readonly sync = new Action<void>({
    label: 'archive.sync',
    icon: 'lucide:refresh-cw',
    run: () => this.ask(synchronise(this.id)),
    success: 'success.synced',
    failed: 'errors.syncError',
    failures: archiveFailures,
    refreshes: () => {
      // Entries may have been replaced under new ids, and the selection would still hold the old
      // ones.
      this.entries.selection.clear();
      return this.reload();
    }
  });

  readonly export = new Action<void>({
    label: 'archive.excel',
    icon: 'lucide:table',
    // Relies on load having answered before the export is started.
    run: () => exportBook(this.book!)
  });

  readonly delete = new Action<string[]>({
    label: 'common.delete',
    icon: 'lucide:trash-2',
    question: ({ length }) => ({
      title: translate('confirm.deleteTitle'),
      message: translate('archive.deleteEntries', { values: { count: length } }),
      tone: 'danger'
    }),
    run: (ids) => this.ask(apiClient.call(deleteBookEntries, { body: { ids } })),
    success: 'success.deleted',
    failures: archiveFailures,
    refreshes: () => {
      this.entries.selection.clear();
      return this.reload();
    }
  });

  readonly assigning = new DialogForm(
    { ids: [] as string[], zapisnik_id: '' },
    {
      // An empty choice is sent as null, not as an empty id.
      send: ({ ids, zapisnik_id: recordId }) =>
        this.ask(apiClient.call(assignDisposal, { body: { ids, zapisnik_id: recordId || null } })),
      failures: archiveFailures,
      done: () => {
        reportSuccess('success.updated');
        this.entries.selection.clear();
        return this.reload();
      }
    }
  );

  readonly unlocking = new DialogForm(
    { reason: '' },
    {
      findFault: ({ reason }) =>
        reason.trim() ? undefined : { field: 'reason', text: 'archive.unlockReasonRequired' },
      // Goes to the service without ask, so a conflict is shown in the dialog but doesn't reload
      // the page.
      send: ({ reason }) =>
        apiClient.call(unlockYear, {
          params: { year: String(this.book?.year) },
          body: { reason: reason.trim() }
        }),
      failures: archiveFailures,
      done: () => {
        reportSuccess('archive.yearUnlocked');
        // Loads the book and the records; the entries stay as they are shown.
        return this.load();
      }
    }
  );
}
