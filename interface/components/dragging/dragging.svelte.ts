import type { Attachment } from 'svelte/attachments';
import { on } from 'svelte/events';
import { translate } from '#core/language.svelte.ts';

type Source<Load> = {
  /** What is dragged when it starts here; nothing when it can't be moved. */
  take: () => Load | undefined;
  /** What a program outside the page gets. */
  text?: (load: Load) => string;
  /** For a handle: Enter or Space picks up, the arrow keys choose the place. */
  byKey?: boolean;
};

type Target<Load> = {
  /** Names the place in `over`. */
  place: unknown;
  canTake?: (load: Load) => boolean;
  ondrop: (load: Load) => void;
  /** Files from outside the page, which is asked for them before its first `await`. */
  onfiles?: (files: DataTransfer) => void;
};

/**
 * Things that can be dragged from one place of the page to another, or carried there by key:
 *
 *     const moving = new Dragging<string[]>('application/x-velmora-nodes');
 *     <li {@attach moving.from({ take: () => selection.ids })}>
 *     <li {@attach moving.onto({ place: folder.id, ondrop: (ids) => move(ids, folder) })}>
 *
 * Of places that lie within each other the innermost takes what is dropped.
 */
export class Dragging<Load> {
  /** What is on its way. */
  load = $state.raw<Load>();
  /** The place that would take it, were it dropped now. */
  over = $state.raw<unknown>();
  readonly #type: string;
  readonly #targets = new Map<HTMLElement, Target<Load>>();

  constructor(type: string) {
    this.#type = type;
  }

  from(source: Source<Load>): Attachment<HTMLElement> {
    return (element) => {
      // A handle moves what it belongs to, and needs no attribute of its own where a link or picture has it.
      element.draggable = true;
      const stops = [
        on(element, 'dragstart', (event) => this.#start(event, source)),
        on(element, 'dragend', () => this.#end()),
        on(element, 'keydown', (event) => source.byKey && this.#pickUp(event, element, source))
      ];
      return () => {
        for (const stop of stops) stop();
      };
    };
  }

  onto(target: Target<Load>): Attachment<HTMLElement> {
    return (element) => {
      this.#targets.set(element, target);
      const stops = [
        on(element, 'dragover', (event) => this.#hover(event, target)),
        on(element, 'dragleave', (event) => {
          if (this.over === target.place && !element.contains(event.relatedTarget as Node | null))
            this.over = undefined;
        }),
        on(element, 'drop', (event) => this.#drop(event, target))
      ];
      return () => {
        this.#targets.delete(element);
        for (const stop of stops) stop();
      };
    };
  }

  #start(event: DragEvent, { take, text }: Source<Load>) {
    const { dataTransfer } = event;
    // What lies within has its own thing to drag.
    if (event.defaultPrevented || !dataTransfer || this.load !== undefined) return;
    const load = take();
    if (load === undefined) return event.preventDefault();
    event.stopPropagation();
    dataTransfer.effectAllowed = 'move';
    dataTransfer.setData(this.#type, JSON.stringify(load));
    if (text) dataTransfer.setData('text/plain', text(load));
    this.load = load;
  }

  #end() {
    this.load = undefined;
    this.over = undefined;
  }

  #hover(event: DragEvent, target: Target<Load>) {
    if (event.defaultPrevented || !event.dataTransfer) return;
    const hasFiles = this.#bringsFiles(event) && target.onfiles;
    const fits = this.load !== undefined && (target.canTake?.(this.load) ?? true);
    if (!hasFiles && !fits) return;
    event.preventDefault();
    event.dataTransfer.dropEffect = hasFiles ? 'copy' : 'move';
    this.over = target.place;
  }

  #drop(event: DragEvent, target: Target<Load>) {
    const { load } = this;
    if (event.defaultPrevented || !event.dataTransfer) return;
    if (this.#bringsFiles(event) && target.onfiles) {
      event.preventDefault();
      this.#end();
      target.onfiles(event.dataTransfer);
    } else if (load !== undefined && (target.canTake?.(load) ?? true)) {
      event.preventDefault();
      this.#end();
      target.ondrop(load);
    }
  }

  #bringsFiles({ dataTransfer }: DragEvent) {
    return this.load === undefined && Boolean(dataTransfer?.types.includes('Files'));
  }

  /** Places take the focus one after the other, so that each is read aloud with its own name. */
  #pickUp(event: KeyboardEvent, handle: HTMLElement, source: Source<Load>) {
    if (event.target !== handle || !['Enter', ' '].includes(event.key)) return;
    event.preventDefault();
    const load = source.take();
    if (load === undefined) return;
    const places = [...this.#targets]
      .filter(([, { canTake }]) => canTake?.(load) ?? true)
      .sort(([a], [b]) => (a.compareDocumentPosition(b) & Node.DOCUMENT_POSITION_FOLLOWING ? -1 : 1));
    if (places.length === 0) return;
    this.load = load;
    let current = 0;
    const restore = places.map(([element]) => {
      const tabindex = element.getAttribute('tabindex');
      if (tabindex === null) element.tabIndex = -1;
      element.setAttribute('aria-description', translate('dragging.byKey'));
      return () => {
        if (tabindex === null) element.removeAttribute('tabindex');
        element.removeAttribute('aria-description');
      };
    });

    const show = (index: number) => {
      current = (index + places.length) % places.length;
      const [element, { place }] = places[current]!;
      this.over = place;
      element.focus();
    };
    const finish = () => {
      for (const stop of stops) stop();
      for (const undo of restore) undo();
      this.#end();
      handle.focus();
    };
    const answers: Record<string, () => void> = {
      ArrowUp: () => show(current - 1),
      ArrowLeft: () => show(current - 1),
      ArrowDown: () => show(current + 1),
      ArrowRight: () => show(current + 1),
      Enter: () => {
        finish();
        places[current]![1].ondrop(load);
      },
      Escape: finish
    };
    answers[' '] = answers.Enter!;
    // Before the places themselves hear of the keys, whose meaning is another one now.
    const stops = [
      on(
        window,
        'keydown',
        (next) => {
          next.preventDefault();
          next.stopPropagation();
          answers[next.key]?.();
        },
        { capture: true }
      ),
      on(window, 'pointerdown', finish, { capture: true })
    ];
    show(0);
  }
}
