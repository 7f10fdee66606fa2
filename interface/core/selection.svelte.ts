export type ItemId = string | number;

type Step<Id extends ItemId> = {
  /** All ids in the order in which the user sees them. */
  orderedIds: Id[];
  selectedIds: Id[];
  targetId?: Id | null;
  anchorId?: Id | null;
  /** Ctrl or Cmd is held. */
  additive?: boolean;
  /** Shift is held. */
  range?: boolean;
};

/** What is selected after a click or key on an item, and from where the next range begins. */
export function selectWithAnchor<Id extends ItemId>({
  orderedIds,
  selectedIds,
  targetId = null,
  anchorId = null,
  additive = false,
  range = false
}: Step<Id>): { selectedIds: Id[]; anchorId: Id | null } {
  if (targetId === null) return { selectedIds, anchorId: selectedIds.length > 0 ? anchorId : null };
  if (!range) {
    if (!additive) return { selectedIds: [targetId], anchorId: targetId };
    const target = String(targetId);
    const others = selectedIds.filter((id) => String(id) !== target);
    const wasSelected = others.length < selectedIds.length;
    return { selectedIds: wasSelected ? others : [...selectedIds, targetId], anchorId: targetId };
  }
  const places = orderedIds.map(String);
  const from = anchorId === null ? -1 : places.indexOf(String(anchorId));
  const to = places.indexOf(String(targetId));
  const hasBothEnds = from >= 0 && to >= 0;
  const reached = hasBothEnds ? orderedIds.slice(Math.min(from, to), Math.max(from, to) + 1) : [targetId];
  return {
    selectedIds: additive ? joinIds(selectedIds, reached) : reached,
    anchorId: hasBothEnds ? anchorId : targetId
  };
}

/** The first ids, and those of the others that they lack. */
export function joinIds<Id extends ItemId>(ids: Id[], others: Id[]) {
  const known = new Set(ids.map(String));
  return [...ids, ...others.filter((id) => !known.has(String(id)))];
}

/** What a deed is done to: some items, or all that a search finds but those that were taken out. */
export type Chosen<Id extends ItemId, Query> =
  { ids: Id[]; query?: undefined } | { query: Query; exceptIds: Id[] };

/**
 * What the user has selected in a list, whichever way the list is drawn: as a table, cards or a grid. Ids of other
 * pages stay in it. An id and its decimal text are the same.
 */
export class Selection<Id extends ItemId = string, Query = unknown> {
  /** The selected ids; of a whole search those that don't belong. */
  #marked = $state.raw<Id[]>([]);
  #found = $state.raw<{ query: Query; total: number }>();
  readonly #keys = $derived(new Set(this.#marked.map(String)));
  /** Where a range begins. */
  anchorId = $state.raw<Id | null>(null);
  /** The item that has the keyboard focus, or had it last. */
  activeId = $state.raw<Id | null>(null);

  constructor(accepts?: (id: Id) => boolean) {
    if (accepts) this.accepts = accepts;
  }

  /** Whether an item can be selected; the others stay out, however many are asked for. */
  accepts(_id: Id) {
    return true;
  }

  readonly count = $derived(this.#found ? this.#found.total - this.#marked.length : this.#marked.length);

  /** In the order in which they were selected; none while a whole search is. */
  get ids() {
    return this.#found ? [] : this.#marked;
  }

  get chosen(): Chosen<Id, Query> {
    return this.#found ? { query: this.#found.query, exceptIds: this.#marked } : { ids: this.#marked };
  }

  /** Whether all is selected that a search finds, also what no page has shown. */
  get isWholeSearch() {
    return this.#found !== undefined;
  }

  has(id: Id) {
    return this.#keys.has(String(id)) !== this.isWholeSearch;
  }

  /** How much of these is selected. */
  partOf(ids: Id[]): 'all' | 'some' | 'none' {
    // Read once: of ten thousand ids each look at a reactive value would be felt.
    const keys = this.#keys;
    const isWholeSearch = this.isWholeSearch;
    const open = ids.filter((id) => this.accepts(id));
    const count = open.reduce((sum, id) => sum + Number(keys.has(String(id)) !== isWholeSearch), 0);
    if (count === 0) return 'none';
    return count === open.length ? 'all' : 'some';
  }

  set(ids: Id[], anchorId: Id | null = ids[0] ?? null) {
    this.#found = undefined;
    this.#marked = ids.filter((id) => this.accepts(id));
    this.anchorId = anchorId;
  }

  clear() {
    this.set([]);
  }

  /** Answers a click or key on an item. `orderedIds` are those that the user sees, in their order. */
  select(id: Id, orderedIds: Id[], { additive = false, range = false } = {}) {
    if (this.isWholeSearch && additive && !range) return this.toggle(id);
    const next = selectWithAnchor({
      orderedIds,
      selectedIds: this.ids,
      targetId: id,
      anchorId: this.anchorId,
      additive,
      range
    });
    this.set(next.selectedIds, next.anchorId);
  }

  toggle(id: Id) {
    if (!this.accepts(id)) return;
    const next = selectWithAnchor({
      orderedIds: [],
      selectedIds: this.#marked,
      targetId: id,
      additive: true
    });
    this.#marked = next.selectedIds;
    this.anchorId = id;
  }

  /** Ticks these, or unticks them when all of them are ticked; what is ticked elsewhere stays. */
  toggleAll(ids: Id[]) {
    const wantsMarks = (this.partOf(ids) === 'all') === this.isWholeSearch;
    const keys = new Set(ids.map(String));
    this.#marked = wantsMarks
      ? joinIds(
          this.#marked,
          ids.filter((id) => this.accepts(id))
        )
      : this.#marked.filter((id) => !keys.has(String(id)));
  }

  /** Selects all that the service finds, without asking it for their ids. */
  selectSearch(query: Query, total: number) {
    this.#marked = [];
    this.#found = { query, total };
    this.anchorId = null;
  }

  /** What is gone must not take part in what the user does with the rest. */
  keepOnly(ids: Id[]) {
    const keys = new Set(ids.map(String));
    if (this.#marked.every((id) => keys.has(String(id)))) return;
    this.#marked = this.#marked.filter((id) => keys.has(String(id)));
    if (this.anchorId !== null && !keys.has(String(this.anchorId))) this.anchorId = null;
  }
}
