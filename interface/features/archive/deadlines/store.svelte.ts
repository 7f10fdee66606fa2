/*
 * Keeps the list of deadlines for the chosen filter and the deeds that change one. The filter is
 * remembered under "deadlines" and read anew on each load, so a change of filter must be set
 * before the list is loaded. Moving a deadline to another state or saving its reminders ends with
 * the list being loaded again.
 */
import {
  listDeadlines,
  setDeadlineReminders,
  setDeadlineState,
  type DeadlineState,
  type DocumentDeadline
} from '#contract/deadlines.ts';
import { GrowingList } from '#components/table/growing-list.svelte.ts';
import { recallList, rememberList } from '#components/table/list-memory.ts';
import { Action } from '#core/action.svelte.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import type { PlainMessageKey } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { reportSuccess } from '#core/toasts.svelte.ts';

const none: DocumentDeadline['reminders'] = [];

export type Filter = 'all' | DeadlineState;

/** The dates that the company's documents set. */
export class Deadlines {
  filter = $state((recallList('deadlines') as Filter | undefined) ?? 'open');
  readonly list = new GrowingList<DocumentDeadline>({
    load: async (from, signal) => {
      // For "all" the spread adds nothing, so the query names no state at all.
      const { deadlines, next } = await apiClient.call(listDeadlines, {
        query: { ...(this.filter !== 'all' && { state: this.filter }), from },
        signal
      });
      return { rows: deadlines, next };
    }
  });

  choose = (filter: Filter) => {
    this.filter = filter;
    rememberList('deadlines', filter);
    return this.list.load();
  };

  /**
   * Must stand above the three actions: class fields are set in order, and they call it while the
   * object is being built.
   */
  #moving = (state: DeadlineState, label: PlainMessageKey, icon: `lucide:${string}`) =>
    new Action<DocumentDeadline>({
      label,
      icon,
      run: ({ id }) => apiClient.call(setDeadlineState, { params: { deadlineId: id }, body: { state } }),
      success: 'success.updated',
      // The whole list is loaded, because a deadline that has changed its state may no longer fit
      // the filter.
      refreshes: () => this.list.load()
    });
  readonly complete = this.#moving('completed', 'features.deadlines.complete', 'lucide:check');
  readonly dismiss = this.#moving('dismissed', 'features.deadlines.dismiss', 'lucide:x');
  readonly reopen = this.#moving('open', 'features.deadlines.reopen', 'lucide:rotate-ccw');

  readonly reminding = new DialogForm(
    { id: '', title: '', reminders: none, known: none },
    {
      send: ({ id, reminders, known }) =>
        apiClient.call(setDeadlineReminders, { params: { deadlineId: id }, body: { reminders, known } }),
      done: () => {
        reportSuccess('success.updated');
        return this.list.load();
      }
    }
  );
}
