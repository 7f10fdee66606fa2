import { on } from 'svelte/events';
import { joinIds, type ItemId, type Selection } from '#core/selection.svelte.ts';
import type { Rect } from './tile-layout.ts';

type Options<Id extends ItemId> = {
  selection: () => Selection<Id>;
  /** What lies within a rectangle of the scrolled content, drawn or not, in the order in which it is shown. */
  find: (area: Rect) => Id[];
  /** What has a use of its own for a press, besides controls: the items themselves. */
  items: string;
  onstart?: () => void;
};

/** A smaller movement is a click with an unsteady hand. */
const threshold = 5;
const edgeZone = 48;
const mostScrolled = 24;

/** Selects items by drawing a rectangle around them: `{@attach marquee.around}` on what scrolls them. */
export class Marquee<Id extends ItemId> {
  /** The rectangle within the scrolled content, while it is drawn. */
  area = $state.raw<Rect>();
  readonly #options: Options<Id>;

  constructor(options: Options<Id>) {
    this.#options = options;
  }

  around = (scroller: HTMLElement) =>
    on(scroller, 'pointerdown', (press) => {
      const isFree =
        press.button === 0 &&
        press.pointerType === 'mouse' &&
        !press.defaultPrevented &&
        !(press.target as Element).closest(`${this.#options.items}, a, button, input, label, [role=dialog]`);
      if (isFree && !isOnScrollbar(scroller, press)) this.#begin(scroller, press);
    });

  #begin(scroller: HTMLElement, press: PointerEvent) {
    const selection = this.#options.selection();
    const isAdditive = press.ctrlKey || press.metaKey;
    const before = { ids: isAdditive ? selection.ids : [], anchorId: isAdditive ? selection.anchorId : null };
    const start = pointWithin(scroller, press);
    let last: PointerEvent = press;
    let hits: Id[] | undefined;
    let frame = 0;

    const draw = () => {
      const point = pointWithin(scroller, last);
      this.area = {
        left: Math.min(start.x, point.x),
        top: Math.min(start.y, point.y),
        width: Math.abs(point.x - start.x),
        height: Math.abs(point.y - start.y)
      };
      const found = this.#options.find(this.area);
      if (hits && found.length === hits.length && found.every((id, index) => id === hits?.[index])) return;
      hits = found;
      selection.set(joinIds(before.ids, found), before.anchorId ?? found[0] ?? null);
    };

    /** Near an edge the content moves on, the faster the deeper the pointer lies there. */
    const scroll = () => {
      const { top, bottom } = scroller.getBoundingClientRect();
      const depth =
        Math.max(0, last.clientY - (bottom - edgeZone)) - Math.max(0, top + edgeZone - last.clientY);
      const step = Math.max(-1, Math.min(1, depth / edgeZone)) * mostScrolled;
      const scrolled = scroller.scrollTop;
      if (step !== 0) scroller.scrollTop += step;
      if (scroller.scrollTop !== scrolled) draw();
      frame = requestAnimationFrame(scroll);
    };

    const move = (event: PointerEvent) => {
      last = event;
      const distance = Math.max(
        Math.abs(event.clientX - press.clientX),
        Math.abs(event.clientY - press.clientY)
      );
      if (!this.area) {
        if (distance < threshold) return;
        scroller.setPointerCapture(press.pointerId);
        this.#options.onstart?.();
        frame = requestAnimationFrame(scroll);
      }
      draw();
    };

    const stops = [
      on(window, 'pointermove', move),
      ...(['pointerup', 'pointercancel', 'blur'] as const).map((name) => on(window, name, () => end())),
      // Where rows hold text or can be dragged, the browser would begin that instead.
      on(document, 'selectstart', (event) => event.preventDefault()),
      on(window, 'dragstart', (event) => event.preventDefault(), { capture: true })
    ];
    const end = () => {
      cancelAnimationFrame(frame);
      this.area = undefined;
      for (const stop of stops) stop();
    };
  }
}

/** A place of the scrolled content; a pointer outside counts as at the edge. */
function pointWithin(scroller: HTMLElement, { clientX, clientY }: PointerEvent) {
  const { left, top } = scroller.getBoundingClientRect();
  return {
    x: Math.min(Math.max(clientX - left, 0), scroller.clientWidth) + scroller.scrollLeft,
    y: Math.min(Math.max(clientY - top, 0), scroller.clientHeight) + scroller.scrollTop
  };
}

const isOnScrollbar = (scroller: HTMLElement, { clientX }: PointerEvent) =>
  clientX > scroller.getBoundingClientRect().left + scroller.clientWidth;
