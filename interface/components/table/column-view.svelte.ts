import { on } from 'svelte/events';

type Stored = { hidden: string[]; widths: Record<string, string> };

const leastColumnWidth = 64;

/** How the user arranged the columns of a table: which are hidden, and how wide the others are. */
export class ColumnView {
  hidden = $state.raw<string[]>([]);
  /** Only of columns that were resized; the others keep the width they start with. */
  widths = $state.raw<Record<string, string>>({});
  resizing = $state<string>();

  readonly #storageKey?: string;
  readonly #hiddenByDefault: string[];
  #stopResizing?: () => void;

  constructor(tableId: string | undefined, hiddenByDefault: string[]) {
    this.#storageKey = tableId && `table_${tableId}`;
    this.#hiddenByDefault = hiddenByDefault;
    const stored = this.#read();
    this.hidden = stored?.hidden ?? hiddenByDefault;
    this.widths = stored?.widths ?? {};
  }

  toggle(column: string) {
    this.hidden = this.hidden.includes(column)
      ? this.hidden.filter((other) => other !== column)
      : [...this.hidden, column];
    this.#store();
  }

  showAll() {
    this.hidden = [];
    this.#store();
  }

  get isArranged() {
    const isHidden = [...this.hidden].sort().join() !== [...this.#hiddenByDefault].sort().join();
    return isHidden || Object.keys(this.widths).length > 0;
  }

  startOver() {
    this.hidden = this.#hiddenByDefault;
    this.widths = {};
    this.#store();
  }

  /** The user takes hold of the line behind a column's head. */
  startResize(event: PointerEvent, column: string, startsWith?: string) {
    event.preventDefault();
    event.stopPropagation();
    const cell = (event.currentTarget as Element).closest('th');
    const startX = event.clientX;
    const startWidth = startingWidth(cell?.getBoundingClientRect().width, this.widths[column] ?? startsWith);
    const release = this.#holdOthers(cell, column);

    this.resizing = column;
    document.body.classList.add('resizing');
    const stops = [
      on(document, 'pointermove', ({ clientX }) => this.#resize(column, startWidth + clientX - startX)),
      on(document, 'pointerup', () => this.stopResize()),
      on(document, 'pointercancel', () => this.stopResize())
    ];
    this.#stopResizing = () => {
      for (const stop of stops) stop();
      release();
    };
  }

  stopResize() {
    if (!this.resizing) return;
    this.#stopResizing?.();
    this.resizing = undefined;
    document.body.classList.remove('resizing');
    this.#store();
  }

  /** Makes a column wider or narrower by some pixels, for those who work without a pointer. */
  resizeBy(cell: HTMLTableCellElement, column: string, change: number) {
    const release = this.#holdOthers(cell, column);
    this.#resize(column, cell.getBoundingClientRect().width + change);
    release();
    this.#store();
  }

  #resize(column: string, width: number) {
    this.widths = { ...this.widths, [column]: `${Math.max(leastColumnWidth, Math.round(width))}px` };
  }

  /**
   * While a column is resized, the others keep their drawn width but one, which takes or gives what is needed.
   * Once it is released they have their own widths again, so that the table still fits into other windows.
   */
  #holdOthers(cell: HTMLTableCellElement | null, column: string) {
    const heads = [...(cell?.parentElement?.querySelectorAll<HTMLElement>('th[data-column]') ?? [])];
    const others = heads.filter((head) => head !== cell);
    const behind = others.slice(heads.findIndex((head) => head === cell));
    const yielding = behind.find(isFlexible) ?? others.at(-1);
    const rest = others.some(isFlexible) ? {} : asRest(yielding);

    const before = this.widths;
    const held = Object.fromEntries(heads.map((head) => [nameOf(head), drawnWidth(head)]));
    this.widths = { ...before, ...held, ...asRest(yielding) };
    return () => {
      const width = this.widths[column];
      const isResized = width !== undefined && width !== held[column];
      this.widths = isResized ? { ...before, ...rest, [column]: width } : before;
    };
  }

  #read() {
    if (!this.#storageKey) return;
    try {
      const stored = JSON.parse(localStorage.getItem(this.#storageKey) ?? 'null') as Partial<Stored> | null;
      if (Array.isArray(stored?.hidden) && stored.widths) return stored as Stored;
    } catch {
      // Storage may be forbidden, or hold what another version wrote: the table starts as it is built.
    }
  }

  #store() {
    if (!this.#storageKey) return;
    const view: Stored = { hidden: this.hidden, widths: this.widths };
    try {
      localStorage.setItem(this.#storageKey, JSON.stringify(view));
    } catch {
      // The arrangement then lasts as long as the page.
    }
  }
}

const nameOf = (head: HTMLElement) => head.dataset.column ?? '';
const drawnWidth = (head: HTMLElement) => `${Math.round(head.getBoundingClientRect().width)}px`;
const isFlexible = (head: HTMLElement) => !head.style.width.endsWith('px');
const asRest = (head: HTMLElement | undefined) => (head ? { [nameOf(head)]: 'auto' } : {});

/** In pixels. A head that isn't drawn, as in a closed panel, starts from its set width. */
function startingWidth(drawn: number | undefined, set: string | undefined) {
  if (drawn) return drawn;
  const width = Number.parseFloat(set ?? '');
  return Number.isFinite(width) ? width : 150;
}
