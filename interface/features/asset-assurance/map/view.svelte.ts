/*
 * Holds the centre and zoom of the map and changes them for dragging, zooming and moving to a
 * target. Direct changes go through #set, which also stops a running animation; goTo animates by
 * writing current itself, frame by frame. Centres are in flat map units, where the world is 1
 * wide, and pointer distances in pixels are divided by the scale.
 */
import { cubicOut } from 'svelte/easing';
import { prefersReducedMotion } from 'svelte/motion';
import { fit, scaleOf, type Bounds, type FlatSpot, type Size, type View } from './projection.ts';

export const closest = 18;
const moveTime = 240;

/** What part of the world the window shows. */
export class MapView {
  size = $state.raw<Size>({ width: 0, height: 0 });
  readonly isSized = $derived(this.size.width > 0 && this.size.height > 0);
  current = $state.raw<View>({ center: { x: 0.5, y: 0.5 }, zoom: 4 });
  /** The user looks at something: what is placed later must not take it from him. */
  isMoved = false;
  /**
   * Number of the latest change; an animation runs on only while it still holds this number.
   */
  #move = 0;

  pan(right: number, down: number) {
    // Dragging right brings the west into sight, so the centre moves against the drag.
    const { center, zoom } = this.current;
    const scale = scaleOf(zoom);
    this.#set({ center: { x: center.x - right / scale, y: center.y - down / scale }, zoom });
  }

  /** The place under the pointer stays there. */
  zoomBy(steps: number, { left = this.size.width / 2, top = this.size.height / 2 } = {}) {
    const { center, zoom } = this.current;
    const next = Math.max(1, Math.min(closest, zoom + steps));
    const [before, after] = [scaleOf(zoom), scaleOf(next)];
    const way = { x: left - this.size.width / 2, y: top - this.size.height / 2 };
    // The place under the pointer is the centre plus way divided by the scale, before and after.
    // With the pointer 256 pixels right of the middle, going from zoom 1 to 2 turns 0.5 into 0.25,
    // so the centre moves right by 0.25.
    this.#set({
      center: {
        x: center.x + way.x / before - way.x / after,
        y: center.y + way.y / before - way.y / after
      },
      zoom: next
    });
  }

  /**
   * A range of a single place has no extent and would give an endless zoom; nearest holds it at
   * 13.
   */
  showAll(bounds: Bounds, { nearest = 13, margin = 72, animated = false } = {}) {
    if (!this.isSized) return;
    const view = fit(bounds, this.size, { closest: nearest, margin });
    if (animated) this.goTo(view);
    else this.#set(view);
  }

  goTo(target: { center: FlatSpot; zoom?: number }) {
    const from = this.current;
    const to = { center: target.center, zoom: target.zoom ?? from.zoom };
    const time = prefersReducedMotion.current ? 0 : moveTime;
    const start = performance.now();
    const move = (this.#move += 1);
    const step = () => {
      // Whatever the user does meanwhile goes first.
      if (move !== this.#move) return;
      const done = time === 0 ? 1 : Math.min(1, (performance.now() - start) / time);
      const part = cubicOut(done);
      // Not through #set, which would raise #move and end the animation after its first step.
      this.current = {
        center: {
          x: from.center.x + (to.center.x - from.center.x) * part,
          y: from.center.y + (to.center.y - from.center.y) * part
        },
        zoom: from.zoom + (to.zoom - from.zoom) * part
      };
      if (done < 1) requestAnimationFrame(step);
    };
    // The first step runs at once, so with reduced motion the target is reached before goTo
    // returns.
    step();
  }

  #set({ center, zoom }: View) {
    this.#move += 1;
    // Only y is held within the map; x may run past its edges because toWindow picks the nearest
    // of the repeated worlds.
    this.current = { center: { x: center.x, y: Math.max(0, Math.min(1, center.y)) }, zoom };
  }
}
