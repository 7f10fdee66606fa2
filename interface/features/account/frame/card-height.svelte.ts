import type { Attachment } from 'svelte/attachments';
import { cubicOut } from 'svelte/easing';
import { prefersReducedMotion, Tween } from 'svelte/motion';

/** Lets a card grow and shrink smoothly while its views take turns; a resized window is followed at once. */
export class CardHeight {
  readonly #tween = new Tween<number | undefined>(undefined, { duration: 260, easing: cubicOut });
  #view?: Element;
  #lastWidth = 0;
  #lastHeight = 0;

  get current() {
    return this.#tween.current;
  }

  /** Attached to the root element of each view. */
  readonly animateCardHeight: Attachment = (view) => {
    this.#view = view;
    const measure = () => this.#measure(view);
    const observer = new ResizeObserver(measure);
    observer.observe(view);
    const frame = requestAnimationFrame(measure);
    return () => {
      cancelAnimationFrame(frame);
      observer.disconnect();
      if (this.#view === view) this.#view = undefined;
    };
  };

  #measure(view: Element) {
    if (this.#view !== view) return;
    const { width, height: exactHeight } = view.getBoundingClientRect();
    const isResized = Math.abs(width - this.#lastWidth) > 1;
    const height = Math.ceil(exactHeight);
    this.#lastWidth = width;
    if (height <= 0 || height === this.#lastHeight) return;
    const isFirst = this.#lastHeight === 0;
    this.#lastHeight = height;
    const isInstant = isFirst || isResized || prefersReducedMotion.current;
    void this.#tween.set(height, isInstant ? { duration: 0 } : undefined);
  }
}
