/*
 * Runs the queue of documents whose type somebody has to confirm: by row, for all the ticked ones,
 * or in a dialog that moves from one document to the next. The items belong to the caller and are
 * read through a function; search, pages and ticks are derived from them. Nothing is taken out of
 * the list here: after a review #archived unticks the documents and calls the caller's function,
 * which has to renew the items.
 */
import { reviewDocuments, suggestReviewType, type ArchiveReviewItem } from '#contract/archive-review.ts';
import { foldLetters } from '#domain/search-text.ts';
import { Action } from '#core/action.svelte.ts';
import { DialogForm } from '#core/dialog-form.svelte.ts';
import { codeOf } from '#core/failures.ts';
import { apiClient } from '#core/http.ts';
import { translate } from '#core/language.svelte.ts';
import { Selection } from '#core/selection.svelte.ts';
import { reportError, reportSuccess } from '#core/toasts.svelte.ts';
import { archiveFailures } from '../failures.ts';
import { classificationBadge } from './classification.ts';

const perPage = 12;

/**
 * Badge and detail count too, so a document is found by the words of its badge. The search is
 * folded in the same way.
 */
const searchTextOf = (item: ArchiveReviewItem) => {
  const { badge = '', detail = '' } = classificationBadge(item) ?? {};
  return foldLetters([item.name, item.original_name, badge, detail].join(' '));
};

/**
 * The type must be there: ready keeps only items that have one, and classify starts confirm only
 * for those.
 */
const confirmedType = ({ id, type_id, date, name }: ArchiveReviewItem) => ({
  id,
  type_id: type_id!,
  date,
  name
});

/** Documents that wait until somebody confirms their type. */
export class ReviewQueue {
  search = $state('');
  /**
   * The page asked for, which may lie past the end; page below is held within the count.
   */
  #page = $state(1);
  readonly selection = new Selection<string>();
  readonly #items: () => ArchiveReviewItem[];
  readonly #reviewed: () => unknown;

  constructor(items: () => ArchiveReviewItem[], reviewed: () => unknown) {
    this.#items = items;
    this.#reviewed = reviewed;
  }

  readonly found = $derived.by(() => {
    const wanted = foldLetters(this.search.trim());
    return this.#items().filter((item) => searchTextOf(item).includes(wanted));
  });
  /**
   * An empty result still has one page. 25 found make 3 pages, of which the last starts at 24 and
   * shows one; if only 12 remain, page 3 becomes page 1.
   */
  readonly pageCount = $derived(Math.max(1, Math.ceil(this.found.length / perPage)));
  /** Others may have emptied the last page. */
  readonly page = $derived(Math.min(this.#page, this.pageCount));
  readonly first = $derived((this.page - 1) * perPage);
  readonly shown = $derived(this.found.slice(this.first, this.first + perPage));
  /** Of the ticked ones those whose type can be confirmed as it stands. */
  readonly ready = $derived.by(() =>
    this.#items().filter((item) => this.selection.has(item.id) && item.type_id && !item.is_reading)
  );

  open = (page: number) => (this.#page = page);
  narrow = (search: string) => {
    this.search = search;
    this.#page = 1;
  };

  readonly #archived = async (ids: string[], { goesOn = false } = {}) => {
    // The next document says it too, and a toast would lie over its button.
    if (!goesOn) {
      reportSuccess(translate('archive.reviewed', { values: { count: ids.length } }));
    }
    // Ticks of other documents stay, also those set while the request ran.
    this.selection.set(this.selection.ids.filter((id) => !ids.includes(id)));
    await this.#reviewed();
  };

  readonly #confirm = async (documents: ReturnType<typeof confirmedType>[]) => {
    try {
      await apiClient.call(reviewDocuments, { body: { documents } });
    } catch (error) {
      // What a colleague has reviewed leaves the list, or it would hold up the others again.
      if (codeOf(error) === 'ALREADY_REVIEWED') await this.#reviewed();
      // Thrown on, or the callers would go on as if the documents were archived.
      throw error;
    }
  };

  /** Archives a document under the type that stands in its row. */
  readonly confirm = new Action<ArchiveReviewItem>({
    label: 'archive.reviewDocumentsAction',
    icon: 'lucide:wand-sparkles',
    run: (item) => this.#confirm([confirmedType(item)]),
    failures: archiveFailures,
    refreshes: ({ id }) => this.#archived([id])
  });

  readonly confirmTicked = new Action({
    label: 'archive.reviewDocumentsAction',
    icon: 'lucide:wand-sparkles',
    run: async () => {
      // Fixed before the request, since ready may change while it runs; the ids unticked
      // afterwards must be those that were sent.
      const documents = this.ready.map(confirmedType);
      await this.#confirm(documents);
      await this.#archived(documents.map(({ id }) => id));
    },
    failures: archiveFailures
  });

  /** Looks at a document once more, for which nothing was found. */
  readonly suggest = new Action<ArchiveReviewItem>({
    label: 'archive.reviewDocumentsAction',
    icon: 'lucide:wand-sparkles',
    run: async ({ id }) => {
      const { type_id: typeId } = await apiClient.call(suggestReviewType, { params: { documentId: id } });
      // Finding no type is reported but not thrown, so it doesn't count as a failed request.
      if (!typeId) reportError('archive.typeNotFound');
    },
    failures: archiveFailures,
    refreshes: () => this.#reviewed()
  });

  classify = (item: ArchiveReviewItem) =>
    item.type_id ? this.confirm.start(item) : this.suggest.start(item);

  /** The document under review, and those behind it. */
  readonly #behind = (id: string) => {
    // Goes round the list: for the second of four it gives the third, the fourth and the first. An
    // id that isn't found has place -1, which gives the whole list from its start.
    const place = this.found.findIndex((item) => item.id === id);
    return [...this.found.slice(place + 1), ...this.found.slice(0, Math.max(0, place))].filter(
      (item) => !item.is_reading
    );
  };
  readonly editing = new DialogForm(
    { id: '', name: '', date: '', type_id: '' },
    {
      findFault: ({ name, date, type_id: typeId }) => {
        if (!name.trim()) return { field: 'name', text: 'forms.requiredField' };
        if (!date) return { field: 'date', text: 'forms.requiredField' };
        return typeId ? undefined : { field: 'type_id', text: 'forms.requiredField' };
      },
      send: async ({ id, name, date, type_id }, operation_id) => {
        const documents = [{ id, name, date, type_id }];
        await apiClient.call(reviewDocuments, { body: { documents, operation_id } });
        return { id };
      },
      failures: archiveFailures,
      done: ({ id }) => {
        // Looked up before #archived renews the items, while this document still has its place
        // among them.
        const [next] = this.#behind(id);
        if (next) this.review(next);
        return this.#archived([id], { goesOn: Boolean(next) });
      }
    }
  );
  /**
   * Undefined once the document has left the items.
   */
  readonly reviewed = $derived.by(() => this.#items().find(({ id }) => id === this.editing.form.id));
  readonly left = $derived(this.#behind(this.editing.form.id).length);

  /**
   * A missing type becomes "", which findFault refuses until one is chosen.
   */
  review = ({ id, name, date, type_id: typeId }: ArchiveReviewItem) =>
    this.editing.open({ id, name, date, type_id: typeId ?? '' });

  skip = async () => {
    const [next] = this.#behind(this.editing.form.id);
    // With no other document nothing happens, and if mayClose says no, the present one stays open.
    if (next && (await this.editing.mayClose())) this.review(next);
  };
}
