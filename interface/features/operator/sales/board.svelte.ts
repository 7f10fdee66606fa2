/*
 * Shows a sales board and carries out changes to it. A move alters columns at once and then passes
 * through #store, which sends it and counts it as under way. load holds back while that count is
 * above zero, and #isAskedFor remembers the wish until the last move is answered. Deletions go
 * through Action, with load as the refresh, or the way back to the list when the board itself is
 * deleted.
 */
import { goto } from '$app/navigation';
import {
  deleteBoard,
  deleteCard,
  deleteColumn,
  getBoard,
  moveCard,
  moveColumn,
  type KanbanCard,
  type KanbanColumn
} from '#contract/admin-boards.ts';
import { Action } from '#core/action.svelte.ts';
import { failureText, reportFailure } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { createRequestScope } from '#core/request-scope.ts';

const deletion = { label: 'common.delete', icon: 'lucide:trash-2', success: 'success.deleted' } as const;
const ask = (...what: string[]) => ({
  title: translate('confirm.deleteTitle'),
  message: [...what, translate('common.warningIrreversible')].join(' - '),
  danger: true
});
const countCards = (columns: KanbanColumn[]) =>
  translate('admin.kanban.cardCount', {
    values: { count: columns.reduce((sum, { cards }) => sum + cards.length, 0) }
  });

/** A sales board. What is moved stands at its new place at once, and goes back where the service refuses. */
export class SalesBoard {
  readonly id: string;
  name = $state('');
  /**
   * Raw state: moves must replace the arrays, as changes inside them would not show.
   */
  columns = $state.raw<KanbanColumn[]>();
  /** Why the first load failed. Later the board stays as it was shown. */
  failure = $state<string>();
  readonly #requests = createRequestScope();
  /** Moves that the service hasn't answered yet. */
  #moving = 0;
  #isAskedFor = false;

  constructor(id: string) {
    this.id = id;
  }

  /** While something is moved, an answer may not know of it: the board is loaded once that is stored. */
  load = async () => {
    this.#isAskedFor = true;
    if (this.#moving > 0) return;
    const { signal, isCurrent } = this.#requests.begin();
    this.failure = undefined;
    try {
      const { name, columns } = await apiClient.call(getBoard, { params: { boardId: this.id }, signal });
      // An answer dropped here leaves #isAskedFor set, so a move that overtook this load brings
      // about another one when it ends.
      if (!isCurrent()) return;
      this.name = name;
      this.columns = columns;
    } catch (error) {
      if (!isCurrent()) return;
      if (this.columns) reportFailure(error);
      else this.failure = failureText(error);
    }
    this.#isAskedFor = false;
  };

  leave = () => this.#requests.dispose();

  /** Without a card to stand before, it goes to the end. */
  moveCard = async (card: KanbanCard, columnId: string, beforeId: string | null = null) => {
    // Before itself means no move; without this check the card, filtered out below, would land at
    // the end.
    if (!this.columns || beforeId === card.id) return;
    // The card is taken out of all columns first, so that a move within one column leaves no
    // double.
    this.columns = this.columns.map((column) => {
      const cards = column.cards.filter(({ id }) => id !== card.id);
      return { ...column, cards: column.id === columnId ? insert(cards, card, beforeId) : cards };
    });
    await this.#store(() =>
      apiClient.call(moveCard, {
        params: { boardId: this.id, cardId: card.id },
        body: { column_id: columnId, before_id: beforeId }
      })
    );
  };

  moveColumn = async (column: KanbanColumn, steps: -1 | 1) => {
    const others = this.columns!.filter(({ id }) => id !== column.id);
    // With A, B, C, D, moving B by 1 reads index 2 of A, C, D and puts it before D: A, C, B, D.
    // Past the last place there is no id, and null means the end. column has to be the very object
    // in columns, since indexOf compares by identity.
    const before = others[this.columns!.indexOf(column) + steps]?.id ?? null;
    this.columns = insert(others, column, before);
    await this.#store(() =>
      apiClient.call(moveColumn, {
        params: { boardId: this.id, columnId: column.id },
        body: { before_id: before }
      })
    );
  };

  readonly remove = new Action({
    ...deletion,
    question: () => ask(this.name, countCards(this.columns ?? [])),
    run: () => apiClient.call(deleteBoard, { params: { boardId: this.id } }),
    refreshes: () => goto('/admin/kanban')
  });
  readonly removeColumn = new Action<KanbanColumn>({
    ...deletion,
    question: (column) => ask(column.name, countCards([column])),
    run: ({ id }) => apiClient.call(deleteColumn, { params: { boardId: this.id, columnId: id } }),
    refreshes: this.load
  });
  readonly removeCard = new Action<KanbanCard>({
    ...deletion,
    question: ({ title }) => ask(title),
    run: ({ id }) => apiClient.call(deleteCard, { params: { boardId: this.id, cardId: id } }),
    refreshes: this.load
  });

  async #store(send: () => Promise<unknown>) {
    // Gives up a load under way, whose answer might lack this move.
    this.#requests.invalidate();
    this.#moving += 1;
    try {
      await send();
    } catch (error) {
      reportFailure(error);
      // Nothing is undone by hand: a refused move goes back by loading the stored order.
      this.#isAskedFor = true;
    }
    this.#moving -= 1;
    // With two moves open, the first to end is turned back in load, and the last one loads.
    if (this.#isAskedFor) await this.load();
  }
}

function insert<Item extends { id: string }>(items: Item[], item: Item, beforeId: string | null) {
  // An id that is null or not found gives -1, hence the end. toSpliced returns a new array, which
  // raw state needs.
  const place = items.findIndex(({ id }) => id === beforeId);
  return items.toSpliced(place < 0 ? items.length : place, 0, item);
}
